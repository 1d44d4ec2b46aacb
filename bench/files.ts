/** Measures how fast a large file goes from one device to another, compared with a plain data channel between the same pages. */
import type { Page } from 'playwright';
import { appIn } from '../e2e/appInPage';
import { signUpPeople } from '../e2e/signUpPeople';
import { openThread } from '../e2e/steps';
import { startTestApp } from '../e2e/testApp';
import { buildAll } from '../scripts/build.mjs';
import { busyMs } from './busyMs';

const TEST_FILE_PIECE_BYTES = 65_536;
/**
 * The number of pieces in the test file. The processor time for a piece is measured at the beginning and after 10,000 pieces, because long
 * transfers must not become slower.
 */
const PIECES_IN_TEST_FILE = 10_250;
const MEASURED_FILE_PIECES = 200;
const MESSAGES_PER_DATA_CHANNEL_SPEED_TEST = 2_000;
/** Length of a 64 kB piece of a file after encryption and encoding. */
const ENCRYPTED_FILE_PIECE_LENGTH = 87_600;

type Report = (name: string, value: number, unit: string, target?: string) => void;

declare const bare: { pc: RTCPeerConnection; channel?: RTCDataChannel; received: number };

/** Creates one end of a plain WebRTC connection. Resolves with its description, which includes all network candidates. */
const describe = (page: Page, offer?: RTCSessionDescriptionInit) =>
  page.evaluate(async (offer) => {
    const pc = new RTCPeerConnection();
    const ends: typeof bare = { pc, received: 0 };
    Object.assign(globalThis, { bare: ends });
    pc.ondatachannel = ({ channel }) => {
      channel.onmessage = ({ data }) => {
        ends.received += data.length;
      };
    };
    if (offer) await pc.setRemoteDescription(offer);
    else ends.channel = pc.createDataChannel('bare');
    const isComplete = new Promise<void>((resolve) => {
      pc.onicegatheringstatechange = () => pc.iceGatheringState === 'complete' && resolve();
    });
    await pc.setLocalDescription();
    await isComplete;
    return pc.localDescription!.toJSON() as RTCSessionDescriptionInit;
  }, offer);

/** How many bytes of a file a plain data channel could carry per second, if its pieces were encrypted as in the app. */
async function bareRate(from: Page, to: Page): Promise<number> {
  const answer = await describe(to, await describe(from));
  await from.evaluate(async (answer) => {
    const { pc, channel } = bare;
    const isOpen = new Promise((resolve) => channel!.addEventListener('open', resolve));
    await pc.setRemoteDescription(answer);
    await isOpen;
  }, answer);
  const startedAt = Date.now();
  await from.evaluate(
    async ([count, length]) => {
      const channel = bare.channel!;
      const text = 'x'.repeat(length);
      channel.bufferedAmountLowThreshold = 500_000;
      for (let i = 0; i < count; i++) {
        if (channel.bufferedAmount > 1_000_000)
          await new Promise((next) => channel.addEventListener('bufferedamountlow', next, { once: true }));
        channel.send(text);
      }
    },
    [MESSAGES_PER_DATA_CHANNEL_SPEED_TEST, ENCRYPTED_FILE_PIECE_LENGTH] as const,
  );
  await to.waitForFunction(
    (all) => bare.received >= all,
    MESSAGES_PER_DATA_CHANNEL_SPEED_TEST * ENCRYPTED_FILE_PIECE_LENGTH,
    {
      polling: 10,
    },
  );
  const seconds = (Date.now() - startedAt) / 1_000;
  await from.evaluate(() => bare.pc.close());
  return (MESSAGES_PER_DATA_CHANNEL_SPEED_TEST * TEST_FILE_PIECE_BYTES) / seconds;
}

export default async function bench(report: Report): Promise<void> {
  await buildAll();
  await signUpPeople();
  const app = await startTestApp({ recordFrames: false });
  try {
    const [ada, ben] = await app.twoUsers();
    await openThread(ada.page, ben.name);
    await openThread(ben.page, ada.name);
    const bareBefore = await bareRate(ada.page, ben.page);

    await (await appIn(ada.page)).evaluate(
      async ({ store, services }, [pieces, bytes]) => {
        const part = new Blob([crypto.getRandomValues(new Uint8Array(bytes))]);
        const file = new File(new Array(pieces).fill(part), 'wedding.mov');
        await services.fileTransfers.offer(store.get().activeContactDid, file);
      },
      [PIECES_IN_TEST_FILE, TEST_FILE_PIECE_BYTES] as const,
    );
    const benApp = await appIn(ben.page);
    const until = (count: number) =>
      ben.page.waitForFunction(
        ([{ store }, count]) => Object.values(store.get().fileTransfers).some((one) => one.currentChunk >= count),
        [benApp, count] as const,
        { polling: 50 },
      );
    const costOf = async (first: number) => {
      await until(first);
      const before = await benApp.evaluate(({ store }) => Object.values(store.get().fileTransfers)[0]!.currentChunk);
      const ms = await busyMs(ben.page, () => until(before + MEASURED_FILE_PIECES));
      const after = await benApp.evaluate(({ store }) => Object.values(store.get().fileTransfers)[0]!.currentChunk);
      return ms / (after - before);
    };

    // Make the file system unavailable, so that the app stores the received pieces in IndexedDB. This browser's file system exists only in
    // memory, so measuring it would say nothing about the speed on a real disk.
    await ben.page.evaluate(() => {
      navigator.storage.getDirectory = () => Promise.reject(new Error('Not here'));
    });
    await ben.page.getByRole('button', { name: 'Receive and save' }).click();
    await ben.page.waitForFunction(
      ({ services }) => [...services.p2pDirectMesh.sessions.values()].some((one) => one.isOpen()),
      benApp,
    );
    report('an early piece that arrives', await costOf(10), 'ms of the page’s thread', '< 8');
    const first = 1_000;
    await until(first);
    const from = Date.now();
    await until(first + MESSAGES_PER_DATA_CHANNEL_SPEED_TEST);
    const rate = (MESSAGES_PER_DATA_CHANNEL_SPEED_TEST * TEST_FILE_PIECE_BYTES) / ((Date.now() - from) / 1_000);
    await ben.page.getByRole('button', { name: 'Pause' }).click();
    const bareMean = (bareBefore + (await bareRate(ada.page, ben.page))) / 2;
    report('a file from device to device', rate / 1_048_576, 'MB/s');
    report('of what a bare channel carries', (100 * rate) / bareMean, '%', '> 25');
    await ben.page.getByRole('button', { name: 'Receive and save' }).click();
    report('the ten thousandth piece', await costOf(10_000), 'ms of the page’s thread', '< 8');
  } finally {
    await app.stop();
  }
}
