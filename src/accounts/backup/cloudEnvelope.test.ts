import { expect, test } from 'vitest';
import { toBase64 } from '../../foundation/bytes';
import { BEA, message, T } from '../../messaging/testing/fixtures';
import { deriveCloudAuthToken } from '../../vault/cloudCopy';
import { sealWithToken } from '../../vault/testing/sealWithToken';
import {
  CLOUD_BACKUP_MAGIC,
  type CloudBackupPayload,
  decryptPayload,
  encryptPayload,
  readUpload,
  toUpload,
} from './cloudEnvelope';

test('a backup opens with the password as it was typed, and with nothing else', async () => {
  const payload: CloudBackupPayload = {
    magic: CLOUD_BACKUP_MAGIC,
    version: 1,
    did: BEA,
    timestamp: T,
    nickname: 'Bea',
    conversations: { [BEA]: [message(T, '你好 🦊')], 'did:quor:"': [] },
    contacts: [],
    groups: [],
    meta: { messageCount: 1, contactCount: 0, platform: 'test' },
  };
  const envelope = await encryptPayload(payload, ' secret ');
  expect((await encryptPayload(payload, ' secret ')).ciphertextB64).not.toBe(envelope.ciphertextB64);
  const upload = await (await toUpload(BEA, envelope)).text();
  expect(JSON.parse(upload)).toMatchObject({ did: BEA, timestamp: T, messageCount: 1 });
  const [arrived, plain] = [await readUpload(upload), await readUpload(JSON.stringify({ envelope, envelopeB64: '!' }))];
  expect(plain).toEqual(envelope);
  expect(await decryptPayload({ ...arrived, checksum: 'other' }, ' secret ')).toEqual(payload);

  const own = await sealWithToken(await deriveCloudAuthToken('bea', 'x'), 'bea', JSON.stringify(payload));
  const forged = {
    version: 1,
    saltB64: toBase64(own.salt),
    ivB64: toBase64(own.iv),
    ciphertextB64: toBase64(own.sealed),
  };
  const other = await encryptPayload({ ...payload, magic: 'other' as never }, 'x');
  const refused: [what: string, envelope: object, password: string][] = [
    ['a trimmed password', envelope, 'secret'],
    ['a changed text', { ...envelope, ciphertextB64: `AAAA${envelope.ciphertextB64.slice(4)}` }, ' secret '],
    ['no base64', { ...envelope, ivB64: '?' }, ' secret '],
    ['another version', { ...envelope, version: 2 }, ' secret '],
    ['something else inside', other, 'x'],
    ['one that the gateway sealed', forged, 'x'],
  ];
  for (const [what, sealed, password] of refused)
    expect(await decryptPayload({ ...sealed }, password), what).toBe(null);
});
