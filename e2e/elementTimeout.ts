/** How long tests wait for an element. Elements usually appear immediately, but a busy machine may need much longer. */
export const ELEMENT_TIMEOUT_MS = 180_000;
