/** Long, so that a busy machine does not fail a test. Elements usually appear at once. */
export const PATIENCE_MS = 180_000;
