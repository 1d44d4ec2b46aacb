import { expect, test, vi } from 'vitest';
import { fromBase64, toBase64 } from '../../foundation/bytes';
import { buildPairingUri, decryptSyncText, encryptSyncText, parsePairingUri, syncKeyFromHex } from './pairing';

const secret = 'a1'.repeat(32);
const info = { pairId: '00ff00ff00ff00ff', sessionSecret: secret, senderNickname: 'Ada L & Co', createdAt: 1_700_000 };
const link = buildPairingUri(info);

test("the new device reads all fields of the old device's pairing code", () => {
  expect(link).toBe(`halvex-sync://v1/pair?id=00ff00ff00ff00ff&sec=${secret}&nick=Ada+L+%26+Co&qid=&ts=1700000`);
  expect(parsePairingUri(`  ${link}\n`)).toEqual({ ...info, senderQuorId: undefined });
  const more = { senderQuorId: 'ada_l', certificateHash: 'c3'.repeat(32) };
  expect(parsePairingUri(buildPairingUri({ ...info, ...more }))).toMatchObject(more);
});

test.each([
  ['a link with its scheme in capitals', link.replace('halvex-sync', 'HALVEX-SYNC')],
  ['a web link', 'https://halvex.example/?id=1&sec=2'],
  ['a code without an id', link.replace('id=00ff00ff00ff00ff', 'id=')],
  ['a code whose secret is too short', link.replace(secret, secret.slice(0, 31))],
  ['an empty text', ''],
])('a text that is not a valid pairing code is refused: %s', (_what, text) => {
  expect(parsePairingUri(text)).toBeNull();
});

test('a pairing code of a later version is read, with defaults for missing fields', () => {
  vi.useFakeTimers({ now: 5_000 });
  const parse = (query: string) => parsePairingUri(`halvex-sync://v9/other?id=1&sec=${'f'.repeat(40)}&${query}`);
  expect(parse('ts=abc')).toMatchObject({ senderNickname: 'QuorUser', createdAt: 5_000 });
  expect(parse('ts=0')).toMatchObject({ createdAt: 5_000 });
  expect(parse('ts=12x')).toMatchObject({ createdAt: 12 });
  vi.useRealTimers();
});

test('a text that was encrypted for the other device opens only with the same secret, and only if it is unchanged', async () => {
  for (const text of ['', '聊天记录 📦']) {
    const [one, other] = [
      await encryptSyncText(text, secret),
      await encryptSyncText(text, `0x${secret.toUpperCase()}`),
    ];
    expect(one).not.toBe(other);
    expect(await decryptSyncText(one, secret)).toBe(text);
    expect(await decryptSyncText(other, secret)).toBe(text);
  }
  const sealed = fromBase64(await encryptSyncText('', secret))!;
  expect(sealed.length).toBe(28);
  sealed[20]! ^= 1;
  await expect(decryptSyncText(toBase64(sealed), secret)).rejects.toThrow();
  await expect(decryptSyncText(toBase64(sealed.subarray(0, 12)), secret)).rejects.toThrow('QuorSync payload truncated');
  await expect(decryptSyncText(await encryptSyncText('a', secret), 'b2'.repeat(32))).rejects.toThrow();
});

test.each([secret.slice(1), `${secret}a`, `${secret.slice(2)}zz`, 'f'.repeat(40)])(
  'the invalid encryption key %s of a pairing code is refused',
  async (hex) => {
    expect(() => syncKeyFromHex(hex)).toThrow('QuorSync requires a 256-bit hex sessionSecret');
    await expect(encryptSyncText('a', hex)).rejects.toThrow('256-bit');
  },
);
