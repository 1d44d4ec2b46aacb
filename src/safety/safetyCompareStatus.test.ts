import { expect, test } from 'vitest';
import { isSafetyCode, type SafetyCompareStatus, safetyCompareStatus } from './safetyCompareStatus';

const DIGITS = '123450678911111222223333344444555556666677777888889999900000';
const grouped = DIGITS.replace(/\d{5}/g, '$& ');

const cases: [what: string, typed: string, status: SafetyCompareStatus][] = [
  ['nothing', '', 'idle'],
  ['seven digits, though they are wrong', '9999999', 'idle'],
  ['a right beginning', DIGITS.slice(0, 59), 'idle'],
  ['a wrong digit among the first eight', '12345067 0', 'mismatch'],
  ['all digits', DIGITS, 'match'],
  ['all digits in groups and lines', ` ${grouped.slice(0, 36)}\n${grouped.slice(36)}`, 'match'],
  ['the content of the code', `hv-sn:v1:${DIGITS}`, 'match'],
  ['the same in capitals', ` HV-SN:V1:${grouped}`, 'match'],
  ['a code whose digits are cut off', `hv-sn:v1:${DIGITS.slice(0, 20)}`, 'idle'],
  ['the last digit wrong', `${DIGITS.slice(0, 59)}1`, 'mismatch'],
  ['one digit too many', `${DIGITS}0`, 'mismatch'],
];
test.each(cases)('%s', (_what, typed, status) => {
  expect(safetyCompareStatus(typed, DIGITS)).toBe(status);
});

test('other codes that are scanned are no wrong safety number', () => {
  for (const code of [`hv-sn:v1:${DIGITS}`, grouped]) expect(isSafetyCode(code), code).toBe(true);
  for (const code of ['https://example.com/?code=1234567890', '1234567']) expect(isSafetyCode(code), code).toBe(false);
});

test('without a number of our own there is nothing to compare', () => {
  expect(safetyCompareStatus(DIGITS, '')).toBe('idle');
});
