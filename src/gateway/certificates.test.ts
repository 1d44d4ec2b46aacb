import { expect, test } from 'vitest';
import { sdpFingerprint } from './certificates';

const [ONE, OTHER] = ['a=fingerprint:sha-256 AB:CD', 'a=fingerprint:sha-256 01:23'];
const SAME = 'SHA-256: AB:CD';

test.each<[what: string, lines: string[], fingerprint: string | null]>([
  ['one line for all media', [ONE, 'm=audio', 'm=video'], SAME],
  ['the same in each medium', ['m=audio', ONE, 'm=video', ONE.toLowerCase()], SAME],
  ['none', ['m=audio'], null],
  ['another one for a medium', [ONE, 'm=audio', OTHER], null],
  ['two for one medium', ['m=audio', OTHER, ONE], null],
  ['another way to compute it', [ONE, 'a=fingerprint:sha-1 AB:CD'], null],
  // Firefox takes these, too.
  ['a blank before the name', [ONE, OTHER.replace('=', '= ')], null],
  ['no colon', [ONE, OTHER.replace('t:', 't ')], null],
])('which certificate a description names: %s', (_what, lines, fingerprint) => {
  expect(sdpFingerprint(['v=0', ...lines, ''].join('\r\n'))).toBe(fingerprint);
});
