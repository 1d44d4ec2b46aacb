import { expect, test } from 'vitest';
import { devicePackName, isAccountExport, isDevicePack, isLegacyHistoryBackup } from './DevicePackFormat';

const pack = { kind: 'device_pack', version: 1, account: {}, history: {} };
const key = { kind: 'account', ciphertext: 'x' };
const backup = { ciphertext: 'x', salt: 'y', item_count: 0 };

test.each<[what: string, file: unknown, kind: string]>([
  ['a transfer file', pack, 'pack'],
  ['a transfer file whose version is a string', { ...pack, version: '1' }, 'pack'],
  ['a transfer file of a later version is refused', { ...pack, version: 2 }, ''],
  ['a transfer file without its history is refused', { ...pack, history: null }, ''],
  ['an account key', key, 'key'],
  ['a chat history', { ...backup, did: 'x' }, 'history'],
  ['a chat history whose kind is empty', { ...backup, kind: '' }, 'history'],
  ['a chat history that claims another kind is refused', { ...backup, kind: 'other' }, ''],
  ['null is refused', null, ''],
  ['a list is refused', [pack], ''],
])('the app recognises which kind of file the user has chosen for a transfer: %s', (_what, file, kind) => {
  const kinds = { pack: isDevicePack(file), key: isAccountExport(file), history: isLegacyHistoryBackup(file) };
  expect(Object.keys(kinds).filter((name) => kinds[name as keyof typeof kinds])).toEqual(kind ? [kind] : []);
});

test('the name of a transfer file contains the short DID of its account and tells whether chats are included', () => {
  expect(devicePackName(`did:quor:${'ab'.repeat(16)}`, true)).toMatch(/^halvex-transfer-full-abababab-\d+\.json$/);
  expect(devicePackName(`did:quor:${'ab'.repeat(16)}`, false)).toMatch(/^halvex-transfer-friends-abababab-/);
});
