/** The rules for handles, the short names such as "@alice" by which people find each other. The app and the gateway use the same rules. */

/**
 * Don't make the range of allowed lengths smaller. People whose handle is outside of it could not be found any more, nor restore their
 * account.
 */
export const MIN_HANDLE_LENGTH = 3;
export const MAX_HANDLE_LENGTH = 20;

/** The form in which a handle is registered and compared. */
export const normalizeQuorId = (text: string): string => text.trim().replace(/^@+/, '').toLowerCase();

/** Removes all characters that a handle cannot contain. */
export const keepHandleLetters = (text: string): string => text.toLowerCase().replace(/[^a-z0-9_]/g, '');

export type HandleCheck = { ok: true } | { ok: false; reason: 'too_short' | 'too_long' | 'invalid_chars' };

export function checkHandle(text: string): HandleCheck {
  const handle = normalizeQuorId(text);
  if (handle.length < MIN_HANDLE_LENGTH) return { ok: false, reason: 'too_short' };
  if (handle.length > MAX_HANDLE_LENGTH) return { ok: false, reason: 'too_long' };
  return keepHandleLetters(handle) === handle ? { ok: true } : { ok: false, reason: 'invalid_chars' };
}

/** Reads a handle in its normalised form. Undefined if it is not valid. */
export const readHandle = (value: unknown): string | undefined =>
  typeof value === 'string' && checkHandle(value).ok ? normalizeQuorId(value) : undefined;
