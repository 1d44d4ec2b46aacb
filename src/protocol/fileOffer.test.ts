import { expect, test } from 'vitest';
import { encodeWirePacket, type FileManifest, isValidManifest, parseWirePacket } from './fileOffer';

const FILE_CHECKSUM = `${'ab'.repeat(8)}${'0'.repeat(48)}`;
const manifest = (more: Partial<FileManifest> = {}): FileManifest => ({
  fileId: `hv_p2p_${more.fileSize ?? 65_537}_abababababababab`,
  ...{ fileName: 'film.mp4', fileSize: 65_537, mimeType: 'video/mp4', chunkSize: 65_536, totalChunks: 2 },
  ...{ fileChecksum: FILE_CHECKSUM, encryptionKeyHex: 'f'.repeat(64), senderDid: 'did:quor:a', senderNickname: 'A' },
  createdAt: 1,
  ...more,
});

test.each([
  ['a file of one chunk and a byte', {}, true],
  ['an empty file', { fileSize: 0, totalChunks: 1 }, true],
  ['a million chunks', { fileSize: 1e6 * 65_536, totalChunks: 1e6 }, true],
  ['more than a million chunks', { fileSize: 1e6 * 65_536 + 1, totalChunks: 1e6 + 1 }, false],
  ['more chunks than its size has', { totalChunks: 1e12 }, false],
  ['chunks that are too small', { chunkSize: 4_095, totalChunks: 17 }, false],
  ['chunks that are too large', { chunkSize: 1_048_577, totalChunks: 1 }, false],
  ['a size that is no whole number', { fileSize: 0.5, totalChunks: 1 }, false],
  ['the id of another file', { fileId: 'hv_p2p_65537_0000000000000000' }, false],
  ['a key that is too short', { encryptionKeyHex: 'f'.repeat(63) }, false],
])(
  'a file offer is accepted only if its size, chunks, id and key are valid: %s (accepted: $2)',
  (_what, more, isSound) => expect(isValidManifest(manifest(more))).toBe(isSound),
);

test('packets of a file transfer are read back, and invalid ones never throw', () => {
  const about = { fileId: 'hv_p2p_5_0123456789abcdef', senderDid: 'did:quor:a' };
  const request = { type: 'CHUNK_REQUEST', ...about, payload: { requestedIndices: [0, 1] } } as const;
  const text = encodeWirePacket(request, 7);
  expect(text).toBe(
    '{"version":"v1","type":"CHUNK_REQUEST","fileId":"hv_p2p_5_0123456789abcdef","senderDid":"did:quor:a","seq":7,"payload":{"requestedIndices":[0,1]}}',
  );
  expect(parseWirePacket(text)).toEqual(request);
  const say = (fields: object) => JSON.stringify({ version: 'v1', ...about, ...fields });
  expect(parseWirePacket(say({ type: 'CHUNK_REQUEST', payload: { requestedIndices: [1, '2', -1, 0.5] } }))).toEqual({
    ...request,
    payload: { requestedIndices: [1, -1] },
  });
  for (const unknown of [
    { type: 'constructor' },
    { ...request, fileId: 'constructor' },
    { type: 'CHUNK_PAYLOAD' },
    { type: 'CHUNK_REQUEST', payload: [] },
  ])
    expect(parseWirePacket(say(unknown))).toBe('unknown');
  for (const other of ['hello', '{"fileId":', say({ version: 'v2', type: 'x' }), say({ type: 1 }), ` ${text}`])
    expect(parseWirePacket(other)).toBe(null);
});
