import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { stubPage } from '../device/testing/stubPage';
import { toHex } from '../foundation/bytes';
import { isMigrationPayload, parsePayload } from './AccountMigration';
import { deriveCloudAuthToken } from './cloudCopy';
import {
  buildEncryptedMigrationPayload,
  buildMigrationCode,
  decryptMigrationPayload,
  isEncryptedPayload,
} from './migrationLink';
import { sealWithToken } from './testing/sealWithToken';

const RECOVERY_PHRASE = 'test test test test test test test test test test test junk';
const PRIVATE_KEY = 'ab'.repeat(32);
const did = (n: number) => `did:quor:${String(n).padStart(32, '0')}`;

beforeEach(() => stubPage());
afterEach(() => vi.unstubAllGlobals());

test('an encrypted account link contains the account and 30 contacts, and opens only with its passphrase', async () => {
  const people = Array.from({ length: 45 }, (_, i) => ({ did: did(i), name: ` ${'n'.repeat(40)}`, remark: ' ' }));
  const link = await buildEncryptedMigrationPayload({
    mnemonic: ` ${RECOVERY_PHRASE.toUpperCase()}`,
    quorId: '@Ann ',
    contacts: [
      { did: `${did(99)}`, name: 'AI', isAi: true },
      { did: 'did:quor:group:0123456789abcdef', name: 'Club', avatarEmoji: '🎲' },
      ...people,
    ],
    passphrase: ' secret ',
  });
  expect(link).toMatch(/^halvex:\/\/migrate\?v=2&salt=[0-9a-f]{32}&iv=[0-9a-f]{24}&ct=[0-9a-f]+$/);
  expect(isEncryptedPayload(link)).toBe(true);
  expect(await parsePayload(link)).toBe(null);

  const account = await decryptMigrationPayload(link, 'secret');
  expect(account).toMatchObject({ mnemonic: RECOVERY_PHRASE, quorId: 'ann', nickname: 'ann' });
  expect(account.contacts).toHaveLength(30);
  expect(account.contacts?.slice(0, 2)).toEqual([
    { did: 'did:quor:group:0123456789abcdef', name: 'Club', avatarEmoji: '🎲' },
    { did: did(0), name: 'n'.repeat(30), avatarEmoji: '🛡️' },
  ]);

  await expect(decryptMigrationPayload(link, 'Secret')).rejects.toThrow();
  await expect(decryptMigrationPayload(link.replace('v=2', 'v=3'), 'secret')).rejects.toThrow(
    'Unsupported or malformed',
  );
  await expect(decryptMigrationPayload(link.replace('halvex://migrate', ''), 'secret')).rejects.toThrow();
  await expect(buildEncryptedMigrationPayload({ mnemonic: RECOVERY_PHRASE, passphrase: '12345 ' })).rejects.toThrow(
    '6 characters',
  );
});

test("a gateway cannot forge an account link that opens with the user's password", async () => {
  const token = await deriveCloudAuthToken('ann', 'secret');
  const { salt, iv, sealed } = await sealWithToken(
    token,
    'ann',
    JSON.stringify({ mnemonic: RECOVERY_PHRASE, nick: 'Ann' }),
  );
  const forged = `halvex://migrate?v=2&salt=${toHex(salt)}&iv=${toHex(iv)}&ct=${toHex(sealed)}`;
  await expect(decryptMigrationPayload(forged, 'secret')).rejects.toThrow('Wrong migration passphrase');
});

test('a QR code for another device contains as many friends as fit, and groups only if there is space left', async () => {
  const group = { did: 'did:quor:group:0123456789abcdef', name: 'Club', isGroup: true };
  const people = Array.from({ length: 12 }, (_, i) => ({ did: did(i), name: `ben_${i}` }));
  const account = { mnemonic: RECOVERY_PHRASE, quorId: 'ann', nickname: 'Ann', passphrase: 'secret' };
  const { link, carried, left } = await buildMigrationCode({ ...account, contacts: [group, ...people] });
  expect(link.length).toBeLessThanOrEqual(1_270);
  const { contacts = [] } = await decryptMigrationPayload(link, 'secret');
  expect([contacts.length, left]).toEqual([carried, 13 - carried]);
  expect(contacts.map(({ name }) => name).slice(0, 4)).toEqual(['ben_0', 'ben_1', 'ben_2', 'ben_3']);
  expect(await buildMigrationCode({ ...account, contacts: [group, people[0]!] })).toMatchObject({
    carried: 2,
    left: 0,
  });
});

test('an account link that was made with a private key in place of the recovery phrase is read as a private key', async () => {
  const link = await buildEncryptedMigrationPayload({
    mnemonic: `0x${PRIVATE_KEY}`,
    nickname: 'Ann',
    passphrase: 'secret',
  });
  expect(await decryptMigrationPayload(link, 'secret')).toMatchObject({
    legacyKeyHex: `0x${PRIVATE_KEY}`,
    nickname: 'Ann',
  });
});

test.each<[text: string, account: object | null]>([
  [`1) ${RECOVERY_PHRASE.toUpperCase().replaceAll(' ', ', ')}.`, { mnemonic: RECOVERY_PHRASE }],
  [` 0x${PRIVATE_KEY}`, { legacyKeyHex: `0x${PRIVATE_KEY}` }],
  [`0xquor_sec_${PRIVATE_KEY}${PRIVATE_KEY}`, { legacyKeyHex: `0xquor_sec_${PRIVATE_KEY}${PRIVATE_KEY}` }],
  [`0x${PRIVATE_KEY}ab`, null],
  ['halvex://recover?quorId=@Ann', { quorId: 'ann' }],
  ['https://halvex.example/migrate?key=ab&nick=A%20B', { legacyKeyHex: 'ab', nickname: 'A B' }],
  [
    `halvex://migrate?mnemonic=${encodeURIComponent(RECOVERY_PHRASE)}&contacts=${encodeURIComponent(
      JSON.stringify([{ did: did(1) }, { did: 7 }, null, { did: 'did:web:x' }]),
    )}`,
    { mnemonic: RECOVERY_PHRASE, contacts: [{ did: did(1), name: 'Friend', avatarEmoji: '🛡️' }] },
  ],
  [`halvex://migrate?mnemonic=a&contacts=[{"did":`, { mnemonic: 'a' }],
  ['https://elsewhere.example/migrate?key=ab', null],
  ['', null],
])('a typed or scanned text is read as an account if it contains one: %s', async (text, account) => {
  expect(await parsePayload(text)).toEqual(account);
  expect(await isMigrationPayload(text)).toBe(account !== null);
});
