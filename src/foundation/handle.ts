/** The rule for handles, the short names such as "@alice" by which people find each other. App and gateway go by the same one. */

/** People are looked up by this rule, too, and get their accounts back by it: narrower limits would shut some of them out. */
export const MIN_HANDLE_LENGTH = 3;
export const MAX_HANDLE_LENGTH = 20;

/** The form in which a handle is registered and compared. */
export const normalizeQuorId = (text: string): string => text.trim().replace(/^@+/, '').toLowerCase();

/** What is left of a text for a handle. */
export const keepHandleLetters = (text: string): string => text.toLowerCase().replace(/[^a-z0-9_]/g, '');

export type HandleCheck = { ok: true } | { ok: false; reason: 'too_short' | 'too_long' | 'invalid_chars' };

export function checkHandle(text: string): HandleCheck {
  const handle = normalizeQuorId(text);
  if (handle.length < MIN_HANDLE_LENGTH) return { ok: false, reason: 'too_short' };
  if (handle.length > MAX_HANDLE_LENGTH) return { ok: false, reason: 'too_long' };
  return keepHandleLetters(handle) === handle ? { ok: true } : { ok: false, reason: 'invalid_chars' };
}

/** Normalised, and undefined when nobody can have it. */
export const readHandle = (value: unknown): string | undefined =>
  typeof value === 'string' && checkHandle(value).ok ? normalizeQuorId(value) : undefined;
