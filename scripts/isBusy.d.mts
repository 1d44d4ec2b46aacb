/**
 * Types the load check, which compares the one-minute average with twice the available cores.
 */
export function isBusy(): boolean;
