import { beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import { sha256Hex, utf8 } from '../../foundation/bytes';
import { createCertificate } from '../../gateway/peerConnection';
import { createEavesdropper, disguises } from '../../gateway/testing/eavesdropper';
import type { QuorSyncPairingInfo } from './pairing';
import { assembleChunks, cutIntoChunks, readChunk } from './QuorSyncBundle';
import { createQuorSyncSession, type QuorSyncEnvelope, type QuorSyncProgress } from './QuorSyncSession';
import type { QuorSyncSignal, SignalPort } from './signals';

let certificate: RTCCertificate;
const pairingInfo: QuorSyncPairingInfo = {
  pairId: '00ff00ff00ff00ff',
  sessionSecret: 'a1'.repeat(32),
  senderNickname: 'Ada',
  createdAt: 1,
};

beforeAll(async () => {
  const made = await createCertificate();
  certificate = made.certificate;
  pairingInfo.certificateHash = sha256Hex(made.fingerprint);
});

type Loses = (signal: QuorSyncSignal, count: number) => boolean;

/** A fake connection for signals between two devices. `loses` decides which signals get lost. */
function line(loses: Loses = () => false): [SignalPort, SignalPort] {
  const hears: ((message: unknown) => void)[] = [() => {}, () => {}];
  let count = 0;
  const end = (own: 0 | 1): SignalPort => ({
    post: (signal) => void (loses(signal, ++count) || queueMicrotask(() => hears[1 - own]!(structuredClone(signal)))),
    onMessage(hear) {
      hears[own] = hear;
    },
    close() {
      hears[own] = () => {};
    },
  });
  return [end(0), end(1)];
}

function openSide(isInitiator: boolean, port: SignalPort) {
  const codes: string[] = [];
  const reports: QuorSyncProgress[] = [];
  const envelopes: QuorSyncEnvelope[] = [];
  const onClosed = vi.fn();
  const session = createQuorSyncSession({
    isInitiator,
    pairingInfo,
    certificate: isInitiator ? certificate : undefined,
    signals: [port],
    getIceServers: async () => [],
    onProgress: (report) => void reports.push(report),
    onOpen: (code) => void codes.push(code),
    async onEnvelope(envelope) {
      // Handle some messages slowly, to test that their order is kept.
      if (envelopes.length % 7 === 0) await new Promise((next) => setTimeout(next, 5));
      envelopes.push(envelope);
    },
    onClosed,
    onExpired: () => {},
  });
  onTestFinished(session.close);
  return { session, codes, reports, envelopes, onClosed };
}

test.each<[string, Loses]>([
  ['none of their signals', () => false],
  ['the first 11 of their signals', (_signal, count) => count < 12],
  ['every signal with a single connection candidate', ({ type }) => type === 'candidate'],
])('two devices connect and an account arrives in order if the network loses %s', async (_what, loses) => {
  const [near, far] = line(loses);
  const [old, fresh] = [openSide(true, near), openSide(false, far)];
  await old.session.setupConnection();
  await fresh.session.setupConnection();
  await expect.poll(() => [old.codes.length, fresh.codes.length]).toEqual([1, 1]);
  expect(old.codes[0]).toMatch(/^\d{3} \d{3}$/);
  expect(fresh.codes).toEqual(old.codes);

  const text = JSON.stringify({ version: 'v1', identity: {}, text: '聊天'.repeat(200_000) });
  const chunks = cutIntoChunks(utf8(text));
  const counts = { totalChunks: chunks.length, totalContacts: 1, totalMessages: 2, totalSenderKeys: 0 };
  await old.session.streamChunks({ totalBytes: text.length, ...counts, checksum: 'abc' }, chunks);
  expect(old.reports.at(-1)).toMatchObject({ phase: 'done', percent: 100 });
  await expect.poll(() => fresh.envelopes.at(-1)?.type).toBe('TRANSFER_FINISH');
  expect(fresh.envelopes.map(({ type }) => type)).toEqual([
    'META_OFFER',
    ...chunks.map(() => 'CHUNK_DATA'),
    'TRANSFER_FINISH',
  ]);
  const received = fresh.envelopes.slice(1, -1).flatMap(({ payload }) => readChunk(payload) ?? []);
  expect(await assembleChunks(received)).toEqual(JSON.parse(text));

  await fresh.session.sendFinish('abc');
  await expect.poll(() => old.envelopes.length).toBe(1);
  fresh.session.close();
  await expect.poll(() => old.onClosed.mock.calls.length).toBe(1);
  expect(fresh.onClosed).not.toHaveBeenCalled();
  await expect(old.session.sendFinish('abc')).rejects.toThrow('DataChannel is not open');
});

test('a device that scans the pairing code a second time can connect, and signals of other transfers are ignored', async () => {
  const [near, far] = line();
  const old = openSide(true, near);
  await old.session.setupConnection();
  const first = openSide(false, far);
  await first.session.setupConnection();
  // Close the new device's first connection while its answer is still on its way to the old device.
  first.session.close();
  const second = openSide(false, far);
  await second.session.setupConnection();
  await second.session.handleIncomingSignal({ type: 'offer', sdp: { sdp: 'nonsense' }, pairId: 'another' });
  await second.session.handleIncomingSignal('nonsense');
  await expect.poll(() => [old.codes.length, second.codes.length]).toEqual([1, 1]);
  expect(old.codes).toEqual(second.codes);
});

test("an attacker who photographed the old device's pairing code cannot connect to the new device, even before the old device does", async () => {
  let offered = '';
  const [near, far] = line(({ type, ...signal }) => {
    if (type === 'offer' && 'sdp' in signal) offered ||= signal.sdp.sdp;
    return !isLate;
  });
  let isLate = false;
  const [old, fresh] = [openSide(true, near), openSide(false, far)];
  await old.session.setupConnection();
  await fresh.session.setupConnection();
  const eve = createEavesdropper();
  const own = await eve.offer();
  for (const sdp of [own, ...Object.values(disguises).map((disguise) => disguise(own, offered))])
    await fresh.session.handleIncomingSignal({ type: 'offer', sdp: { sdp }, pairId: pairingInfo.pairId });
  isLate = true;
  await expect.poll(() => [old.codes.length, fresh.codes.length]).toEqual([1, 1]);
  expect(fresh.codes).toEqual(old.codes);
});

test('the old device shows no error while it waits for a scan, but shows one if connecting then takes over 25 seconds', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval', 'Date'] });
  onTestFinished(() => void vi.useRealTimers());
  const [near, far] = line(({ type }) => type !== 'receiver_ready');
  const [old, fresh] = [openSide(true, near), openSide(false, far)];
  const errorsOf = ({ reports }: typeof old) => reports.filter(({ phase }) => phase === 'error').length;
  await old.session.setupConnection();
  vi.advanceTimersByTime(60_000);
  expect(errorsOf(old)).toBe(0);
  await fresh.session.setupConnection();
  await vi.waitFor(() => expect(vi.getTimerCount()).toBeGreaterThanOrEqual(4), { interval: 0, timeout: 60_000 });
  vi.advanceTimersByTime(24_000);
  expect([errorsOf(old), errorsOf(fresh)]).toEqual([0, 0]);
  vi.advanceTimersByTime(2_000);
  expect([errorsOf(old), errorsOf(fresh)]).toEqual([1, 1]);
});
