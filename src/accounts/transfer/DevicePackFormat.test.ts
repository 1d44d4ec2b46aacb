import { expect, test } from 'vitest';
import { devicePackName, isAccountExport, isDevicePack, isLegacyHistoryBackup } from './DevicePackFormat';

const pack = { kind: 'device_pack', version: 1, account: {}, history: {} };
const key = { kind: 'account', ciphertext: 'x' };
const backup = { ciphertext: 'x', salt: 'y', item_count: 0 };

test.each<[what: string, file: unknown, kind: string]>([
  ['a pack', pack, 'pack'],
  ['a pack whose version is a text', { ...pack, version: '1' }, 'pack'],
  ['a newer pack', { ...pack, version: 2 }, ''],
  ['a pack without its history', { ...pack, history: null }, ''],
  ['a key', key, 'key'],
  ['a history', { ...backup, did: 'x' }, 'history'],
  ['a history of no kind', { ...backup, kind: '' }, 'history'],
  ['a history that says something else', { ...backup, kind: 'other' }, ''],
  ['nothing', null, ''],
  ['a list', [pack], ''],
])('the kind of a file that the user chose for a transfer is recognised: %s', (_what, file, kind) => {
  const kinds = { pack: isDevicePack(file), key: isAccountExport(file), history: isLegacyHistoryBackup(file) };
  expect(Object.keys(kinds).filter((name) => kinds[name as keyof typeof kinds])).toEqual(kind ? [kind] : []);
});

test('the name of a transfer file contains the short DID of its account and tells whether chats are included', () => {
  expect(devicePackName(`did:quor:${'ab'.repeat(16)}`, true)).toMatch(/^halvex-transfer-full-abababab-\d+\.json$/);
  expect(devicePackName(`did:quor:${'ab'.repeat(16)}`, false)).toMatch(/^halvex-transfer-friends-abababab-/);
});
