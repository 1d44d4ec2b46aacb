import { expect, test } from 'vitest';
import { isSafetyCode, type SafetyCompareStatus, safetyCompareStatus } from './safetyCompareStatus';

const SAFETY_NUMBER_WITHOUT_SPACES = '123450678911111222223333344444555556666677777888889999900000';
const grouped = SAFETY_NUMBER_WITHOUT_SPACES.replace(/\d{5}/g, '$& ');

const cases: [what: string, typed: string, status: SafetyCompareStatus][] = [
  ['nothing typed yet', '', 'idle'],
  ['seven wrong digits, too few to compare', '9999999', 'idle'],
  ['a correct but incomplete number', SAFETY_NUMBER_WITHOUT_SPACES.slice(0, 59), 'idle'],
  ['a wrong digit among the first eight', '12345067 0', 'mismatch'],
  ['the whole number', SAFETY_NUMBER_WITHOUT_SPACES, 'match'],
  ['the whole number in groups and lines', ` ${grouped.slice(0, 36)}\n${grouped.slice(36)}`, 'match'],
  ['the content of the QR code', `hv-sn:v1:${SAFETY_NUMBER_WITHOUT_SPACES}`, 'match'],
  ['the content of the QR code in capitals', ` HV-SN:V1:${grouped}`, 'match'],
  ['the beginning of the content of the QR code', `hv-sn:v1:${SAFETY_NUMBER_WITHOUT_SPACES.slice(0, 20)}`, 'idle'],
  ['a wrong last digit', `${SAFETY_NUMBER_WITHOUT_SPACES.slice(0, 59)}1`, 'mismatch'],
  ['one digit too many', `${SAFETY_NUMBER_WITHOUT_SPACES}0`, 'mismatch'],
];
test.each(cases)(
  'what the user types is recognised as a right, wrong or incomplete safety number: %s',
  (_what, typed, status) => {
    expect(safetyCompareStatus(typed, SAFETY_NUMBER_WITHOUT_SPACES)).toBe(status);
  },
);

test('an unrelated QR code is not taken for a safety number, not even for a wrong one', () => {
  for (const code of [`hv-sn:v1:${SAFETY_NUMBER_WITHOUT_SPACES}`, grouped]) expect(isSafetyCode(code), code).toBe(true);
  for (const code of ['https://example.com/?code=1234567890', '1234567']) expect(isSafetyCode(code), code).toBe(false);
});

test('a typed safety number counts as neither right nor wrong while this device does not know the right one', () => {
  expect(safetyCompareStatus(SAFETY_NUMBER_WITHOUT_SPACES, '')).toBe('idle');
});
