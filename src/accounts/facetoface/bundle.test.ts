import { expect, test, vi } from 'vitest';
import { checksum32, fromBase64, sha256Hex, toBase64, utf8 } from '../../foundation/bytes';
import type { ArrivingAccount } from '../../vault/installAccount';
import { readSecret } from '../../vault/readSecret';
import { applyRestoration, assembleChunks, cutIntoChunks, SYNC_BUNDLE_CHUNK_BYTES } from './QuorSyncBundle';

const payload = (fields: object = {}) => ({ version: 'v1', identity: { quorId: 'ada_l', nickname: 'Ada' }, ...fields });
const cut = (value: unknown) => {
  const text = JSON.stringify(value);
  return { chunks: cutIntoChunks(utf8(text)), checksum: sha256Hex(text) };
};

test('an account that moves to another device is cut into chunks of equal size, even within a character, and joined again in the right order', async () => {
  const sizes = (length: number) =>
    cutIntoChunks(utf8('a'.repeat(length))).map(({ chunkBase64 }) => fromBase64(chunkBase64)!.length);
  expect(sizes(0)).toEqual([0]);
  expect(sizes(SYNC_BUNDLE_CHUNK_BYTES)).toEqual([SYNC_BUNDLE_CHUNK_BYTES]);
  expect(sizes(SYNC_BUNDLE_CHUNK_BYTES + 1)).toEqual([SYNC_BUNDLE_CHUNK_BYTES, 1]);

  const whole = payload({ text: `ab${'聊'.repeat(40_000)}` });
  const { chunks, checksum } = cut(whole);
  expect(chunks.length).toBe(3);
  const shuffled = chunks.toReversed();
  expect(await assembleChunks(shuffled, checksum)).toEqual(whole);
  expect(shuffled[0]).toBe(chunks[2]);
});

test('an account from another device is refused if one of its chunks is missing, damaged or forged', async () => {
  const { chunks, checksum } = cut(payload({ text: 'x'.repeat(SYNC_BUNDLE_CHUNK_BYTES) }));
  const [first, second] = chunks as [(typeof chunks)[0], (typeof chunks)[0]];
  const other = { ...second, chunkBase64: toBase64(fromBase64(second.chunkBase64)!.with(0, 0x79)) };
  await expect(assembleChunks([first, other], checksum)).rejects.toThrow(
    `CRC mismatch in chunk 1: expected ${second.chunkCrc}, got ${checksum32(other.chunkBase64)}`,
  );
  const forged = { ...other, chunkCrc: checksum32(other.chunkBase64) };
  await expect(assembleChunks([first, forged], checksum)).rejects.toThrow(
    `Bundle checksum mismatch: expected ${checksum}`,
  );
  await expect(assembleChunks([first], checksum)).rejects.toThrow();
  for (const wrong of [payload({ version: 'v2' }), { version: 'v1' }, null]) {
    const bundle = cut(wrong);
    await expect(assembleChunks(bundle.chunks, bundle.checksum)).rejects.toThrow('Invalid QuorSync payload structure');
  }
});

const RECOVERY_PHRASE = 'test test test test test test test test test test test junk';

test('all data of an account that arrives from another device is stored, but only friends count towards the reported number of contacts', async () => {
  const did = (digits: string) => `did:quor:${digits.repeat(16)}`;
  const group = 'did:quor:group:trip';
  const row = { id: 1, sender: 'Ben', senderDid: did('b1'), text: 'hello', time: '12:00', isSelf: false };
  const bundle = payload({
    identity: { mnemonic: RECOVERY_PHRASE, quorId: 'ada_l', nickname: 'Ada' },
    contacts: [
      { did: did('b1'), name: 'Ben' },
      { did: did('c1'), name: 'Somebody', unconfirmed: true },
      { did: group, name: 'Trip', isGroup: true },
    ],
    groups: [{ id: group, name: 'Trip', members: [did('b1')] }],
    conversations: { [did('b1')]: [row, { ...row, id: 2 }] },
    verifiedPeers: { [did('b1')]: { verifiedAt: 5, fingerprint: 'f' } },
    account: { avatarEmoji: '🦊' },
  });
  const { chunks, checksum } = cut(bundle);
  const installAccount = vi.fn(async (_account: ArrivingAccount) => ({
    did: did('a1'),
    sameDid: false,
    restoredContacts: 3,
  }));
  const arrived = await assembleChunks(chunks, checksum);
  expect(await applyRestoration({ installAccount }, arrived, 'paper boat')).toEqual({
    restoredContacts: 1,
    restoredMessages: 2,
    restoredGroups: 1,
    quorId: 'ada_l',
  });
  expect(installAccount.mock.calls[0]![0]).toMatchObject({
    secret: RECOVERY_PHRASE,
    quorId: 'ada_l',
    nickname: 'Ada',
    password: 'paper boat',
    // The new device computes the DID from the recovery phrase, and ignores the DID that the old device has sent.
    history: {
      did: (await readSecret(RECOVERY_PHRASE))!.did,
      contacts: [{ name: 'Ben' }, { unconfirmed: true }, { isGroup: true }],
      account: { avatarEmoji: '🦊' },
    },
  });
  installAccount.mockResolvedValueOnce(null as never);
  expect(await applyRestoration({ installAccount }, arrived, 'paper boat')).toBeNull();
  const keyless = cut(payload());
  const nobody = await assembleChunks(keyless.chunks);
  await expect(applyRestoration({ installAccount }, nobody, 'paper boat')).rejects.toThrow('Invalid QuorSync payload');
});
