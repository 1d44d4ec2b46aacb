/** Compares the safety numbers of two people, whether they were typed, pasted or scanned. */

/** The start of a QR code that contains a safety number. */
export const SAFETY_QR_PREFIX = 'hv-sn:v1:';
const MIN_DIGITS_TO_REPORT_SAFETY_NUMBER_MISMATCH = 8;

export type SafetyCompareStatus = 'idle' | 'match' | 'mismatch';

export const safetyDigitsOnly = (text: string): string => text.replace(/\D/g, '');

/** Returns only the digits of a safety number that was typed, pasted or scanned. */
export function normalizeSafetyInput(text: string): string {
  const input = text.trim();
  const hasPrefix = input.toLowerCase().startsWith(SAFETY_QR_PREFIX);
  return safetyDigitsOnly(hasPrefix ? input.slice(SAFETY_QR_PREFIX.length) : input);
}

/** Whether a scanned code is a safety number. Other codes contain digits, too, and would cause a false alarm. */
export const isSafetyCode = (text: string): boolean =>
  normalizeSafetyInput(text).length >= MIN_DIGITS_TO_REPORT_SAFETY_NUMBER_MISMATCH &&
  /^(hv-sn:v1:)?[\d\s]+$/i.test(text);

/** Compares a typed safety number with `digits`, the one on this device. A correct but incomplete text is `idle`, not a mismatch. */
export function safetyCompareStatus(text: string, digits: string): SafetyCompareStatus {
  const input = normalizeSafetyInput(text);
  if (!digits || input.length < MIN_DIGITS_TO_REPORT_SAFETY_NUMBER_MISMATCH) return 'idle';
  if (input === digits) return 'match';
  return input.length < digits.length && digits.startsWith(input) ? 'idle' : 'mismatch';
}
