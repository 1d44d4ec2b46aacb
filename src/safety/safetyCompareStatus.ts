/** The digits that two people compare: as text, in a code to be scanned, and as somebody types them. */

/** Tells a scanner what the digits are. */
export const SAFETY_QR_PREFIX = 'hv-sn:v1:';
/** Fewer typed digits say nothing yet. */
const MIN_DIGITS = 8;

export type SafetyCompareStatus = 'idle' | 'match' | 'mismatch';

export const safetyDigitsOnly = (text: string): string => text.replace(/\D/g, '');

/** The digits in what was typed, pasted or scanned. */
export function normalizeSafetyInput(text: string): string {
  const input = text.trim();
  const hasPrefix = input.toLowerCase().startsWith(SAFETY_QR_PREFIX);
  return safetyDigitsOnly(hasPrefix ? input.slice(SAFETY_QR_PREFIX.length) : input);
}

/** Any other code holds digits, too, and would look like an attack. */
export const isSafetyCode = (text: string): boolean =>
  normalizeSafetyInput(text).length >= MIN_DIGITS && /^(hv-sn:v1:)?[\d\s]+$/i.test(text);

/** `digits` are the user's own, without spaces. A right beginning is no match yet, and a wrong one never becomes one. */
export function safetyCompareStatus(text: string, digits: string): SafetyCompareStatus {
  const input = normalizeSafetyInput(text);
  if (!digits || input.length < MIN_DIGITS) return 'idle';
  if (input === digits) return 'match';
  return input.length < digits.length && digits.startsWith(input) ? 'idle' : 'mismatch';
}
