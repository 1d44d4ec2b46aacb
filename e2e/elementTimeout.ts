/** How long tests wait for an element. Elements usually appear immediately, but a busy machine may need much longer. */
export const PAGE_ELEMENT_TIMEOUT_IN_TESTS_MS = 180_000;
