/*
 * Checks that an imported file is recognised as exactly one kind or refused, and that the name of
 * a transfer file is built correctly. Each row of the table holds parsed content and the name of
 * the recogniser that should accept it, or an empty text if all three should refuse it.
 */
import { expect, test } from 'vitest';
import { devicePackName, isAccountExport, isDevicePack, isLegacyHistoryBackup } from './DevicePackFormat';

const pack = { kind: 'device_pack', version: 1, account: {}, history: {} };
const key = { kind: 'account', ciphertext: 'x' };
/**
 * An `item_count` of 0 still makes this a history, since the recogniser only asks whether the
 * field exists.
 */
const backup = { ciphertext: 'x', salt: 'y', item_count: 0 };

test.each<[what: string, file: unknown, kind: string]>([
  ['an account with its chats', pack, 'pack'],
  ['an account whose version is a string', { ...pack, version: '1' }, 'pack'],
  ['an account in a later version of the format is refused', { ...pack, version: 2 }, ''],
  ['an account without the field for its chats is refused', { ...pack, history: null }, ''],
  ['only the key of an account', key, 'key'],
  ['only a chat history', { ...backup, did: 'x' }, 'history'],
  ['a chat history whose kind is empty', { ...backup, kind: '' }, 'history'],
  ['a chat history that claims another kind is refused', { ...backup, kind: 'other' }, ''],
  ['null is refused', null, ''],
  ['a list is refused', [pack], ''],
])('the app recognises what an imported file contains: %s', (_what, file, kind) => {
  const kinds = { pack: isDevicePack(file), key: isAccountExport(file), history: isLegacyHistoryBackup(file) };
  // Comparing the whole list also catches a file that two recognisers accept: `['pack', 'key']`
  // would fail where `['pack']` is expected.
  expect(Object.keys(kinds).filter((name) => kinds[name as keyof typeof kinds])).toEqual(kind ? [kind] : []);
});

test('the name of an account transfer file contains the short DID of the account and tells whether chats are included', () => {
  expect(devicePackName(`did:quor:${'ab'.repeat(16)}`, true)).toMatch(/^halvex-transfer-full-abababab-\d+\.json$/);
  expect(devicePackName(`did:quor:${'ab'.repeat(16)}`, false)).toMatch(/^halvex-transfer-friends-abababab-/);
});
