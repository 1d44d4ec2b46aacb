/** Long, so that a busy machine does not fail a test. Elements usually appear at once. */
export const ELEMENT_TIMEOUT_MS = 180_000;
