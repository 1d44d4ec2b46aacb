/*
 * Tests the scanner, the metadata and the receiver. Scanner and receiver get a clock that reads a
 * local variable, so expiry and speed depend on the assigned time and no test has to wait.
 */
import { expect, test, vi } from 'vitest';
import { createQuorBeamMetadata, createQuorBeamReceiver } from './quorBeamReceiver';
import { createQuorBeamScanner } from './quorBeamScanner';

const fileOf = (size: number, type = '') => new File([new Uint8Array(size)], 'film.mov', { type });
/**
 * One byte is enough, because the receiver counts chunks and not their real length.
 */
const chunk = (fill: number) => new Uint8Array([fill]);

test('nearby devices are listed by distance and disappear after 15 seconds without a signal', () => {
  let time = 0;
  const onPeersUpdated = vi.fn();
  const scanner = createQuorBeamScanner({ onPeersUpdated, now: () => time });
  const discover = (did: string, rssi: number) => scanner.discoverPeer({ did, name: did, rssi, isReady: true });
  // Ignored because the scan has not started, so this device is missing from the list below.
  discover('early', -50);
  scanner.startScan();
  for (const [did, rssi] of [
    ['a', -62],
    ['b', -48],
    ['c', -30],
    ['d', -70],
    ['e', -55],
  ] as const)
    discover(did, rssi);
  // At -48 dBm the formula gives 10 ** (-7 / 22), about 0.48, shown as 0.5. At -30 it rounds to
  // 0.1 and is raised to the minimum of 0.2.
  const distances = () => scanner.getPeers().map(({ did, distanceMeters }) => [did, distanceMeters]);
  expect(distances()).toEqual([
    ['c', 0.2],
    ['b', 0.5],
    ['e', 1],
    ['a', 2.1],
    ['d', 4.8],
  ]);
  time = 15_000;
  // Renews the time of this device only. At 15,001 the others are 15,001 ms old, just over the
  // limit, and are dropped.
  discover('a', -48);
  time = 15_001;
  expect(distances()).toEqual([['a', 0.5]]);
  scanner.stopScan();
  discover('late', -50);
  scanner.removePeer('a');
  expect(onPeersUpdated).toHaveBeenLastCalledWith([]);
});

// Sizes are rounded up to whole chunks, and an empty file still counts as one.
test.each([
  [0, 1],
  [65_536, 1],
  [65_537, 2],
  [1_048_576, 16],
])('a file of %i bytes is split into %i chunks', (size, chunks) => {
  const metadata = createQuorBeamMetadata(fileOf(size), 'did:quor:a');
  expect(metadata).toMatchObject({ totalChunks: chunks, chunkSize: 65_536, encrypted: true, senderDid: 'did:quor:a' });
  expect(metadata.fileId).toMatch(/^beam_[0-9a-z]{9}_[0-9a-z]+$/);
  expect(metadata.checksum).toBe(metadata.fileId.replace('beam_', 'sha256_'));
});

test('the receiver of a file reports the progress, measures the speed every half second, and joins the chunks in order', async () => {
  let time = 0;
  const receiver = createQuorBeamReceiver(createQuorBeamMetadata(fileOf(100_000), 'did:quor:a'), () => time);
  // The second chunk comes first, to show that order of arrival does not matter.
  expect(receiver.handleIncomingChunk(1, chunk(2))).toBe(false);
  time = 499;
  // One chunk counts as 65,536 of 100,000 bytes, rounded to 66 percent. No speed is measured
  // before 500 ms.
  expect(receiver.getProgress()).toMatchObject({ progressPercent: 66, speedBps: 0, status: 'transferring' });
  receiver.pause();
  expect(receiver.getProgress().status).toBe('paused');
  expect(() => receiver.assembleFileBlob()).toThrow('QuorBeam: Missing chunk #0 during assembly');
  time = 500;
  // Pausing does not refuse chunks, and completed takes precedence over paused.
  expect(receiver.handleIncomingChunk(0, chunk(1))).toBe(true);
  expect(receiver.getProgress()).toMatchObject({
    ...{ bytesTransferred: 100_000, progressPercent: 100, speedBps: 200_000, status: 'completed' },
  });
  const blob = receiver.assembleFileBlob();
  expect([blob.type, ...new Uint8Array(await blob.arrayBuffer())]).toEqual(['application/octet-stream', 1, 2]);
  receiver.cancel();
  expect(receiver.handleIncomingChunk(0, chunk(1))).toBe(false);
  expect(receiver.getProgress()).toMatchObject({ status: 'error', chunksCompleted: 0 });
});
