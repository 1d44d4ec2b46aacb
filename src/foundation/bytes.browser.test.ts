import { expect, test } from 'vitest';
import { fromBase64, randomBytes, toBase64 } from './bytes';

test('base64 with the browser’s built-in functions follows the same strict rules as our own', () => {
  expect('fromBase64' in Uint8Array).toBe(true);
  for (const length of [0, 1, 2, 3, 768_016]) {
    const bytes = randomBytes(length);
    const text = toBase64(bytes);
    expect(text).toHaveLength(4 * Math.ceil(length / 3));
    expect(fromBase64(text)?.every((byte, i) => byte === bytes[i])).toBe(true);
  }
  expect(toBase64(Uint8Array.of(251, 255))).toBe('+/8=');
  const odd = ['aGk', 'aG==aGk=', 'aG k', 'aGl=', 'a-_=', 'aGk=\n\n\n\n', '    ', 'aGkx    ', '====', '=aGk'];
  expect(odd.map(fromBase64)).toEqual(odd.map(() => null));
});
