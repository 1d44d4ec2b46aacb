/*
 * Feeds small session descriptions to `sdpFingerprint`. Each table row gives the lines and the
 * expected result, which is null both when no fingerprint is found and when different ones are.
 */
import { expect, test } from 'vitest';
import { sdpFingerprint } from './certificates';

const [FINGERPRINT_LINE, OTHER_FINGERPRINT_LINE] = ['a=fingerprint:sha-256 AB:CD', 'a=fingerprint:sha-256 01:23'];
/**
 * The hash name and the value are split at the first blank and joined with a colon, then put in
 * upper case: "sha-256 AB:CD" becomes "SHA-256: AB:CD". The lower-case copy in the table therefore
 * counts as the same certificate.
 */
const EXPECTED_CERTIFICATE_FINGERPRINT = 'SHA-256: AB:CD';

test.each<[what: string, lines: string[], fingerprint: string | null]>([
  ['one certificate for all media', [FINGERPRINT_LINE, 'm=audio', 'm=video'], EXPECTED_CERTIFICATE_FINGERPRINT],
  [
    'the same certificate for each medium',
    ['m=audio', FINGERPRINT_LINE, 'm=video', FINGERPRINT_LINE.toLowerCase()],
    EXPECTED_CERTIFICATE_FINGERPRINT,
  ],
  ['no certificate', ['m=audio'], null],
  ['another certificate for one of the media', [FINGERPRINT_LINE, 'm=audio', OTHER_FINGERPRINT_LINE], null],
  ['two certificates for one of the media', ['m=audio', OTHER_FINGERPRINT_LINE, FINGERPRINT_LINE], null],
  ['a second fingerprint of another hash type', [FINGERPRINT_LINE, 'a=fingerprint:sha-1 AB:CD'], null],
  // Firefox accepts a fingerprint line even with an extra blank or without its colon. So it finds two certificates in each of the next two
  // session descriptions.
  [
    'a second certificate in a line with an extra blank',
    [FINGERPRINT_LINE, OTHER_FINGERPRINT_LINE.replace('=', '= ')],
    null,
  ],
  [
    'a second certificate in a line without a colon',
    [FINGERPRINT_LINE, OTHER_FINGERPRINT_LINE.replace('t:', 't ')],
    null,
  ],
])(
  'the certificate in a session description is read only if there is a single one: %s',
  (_what, lines, fingerprint) => {
    // Lines end with CRLF, as in real session descriptions. The captured text must stop there, or
    // equal fingerprints would differ by what follows them.
    expect(sdpFingerprint(['v=0', ...lines, ''].join('\r\n'))).toBe(fingerprint);
  },
);
