/** A gateway that can be killed at any moment. The gateway that follows starts from the files that the killed one has left. */
import { cpSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { startGateway } from '../../server/gateway';

export type StormGateway = Awaited<ReturnType<typeof openGateway>>;

/** The gateway writes messages to its disk within this time after accepting them, also on a busy machine. */
const GATEWAY_STORES_MESSAGE_ON_DISK_WITHIN_MS = 1_000;
/**
 * After the gateway was killed, apps send unconfirmed messages again. If one arrives within this time after it was first accepted, it keeps
 * its first time, so all readers see the same time.
 */
const MESSAGE_ACCEPTED_TWICE_KEEPS_FIRST_TIME_WITHIN_MS = 60_000;

export async function openGateway() {
  let dataDir = mkdtempSync(join(tmpdir(), 'halvex-storm-'));
  let gateway = await startGateway({ host: '::1', dataDir });
  let aheadMs = 0;
  let killing: Promise<void> | undefined;
  const killedAt: number[] = [];

  async function replace() {
    const left = mkdtempSync(join(tmpdir(), 'halvex-storm-'));
    gateway.cut();
    killedAt.push(Date.now() + aheadMs);
    cpSync(dataDir, left, { recursive: true });
    // Stop the old gateway now. The new one starts from the copied data, so messages that the old one accepted after the copy would be
    // lost.
    await gateway.stop();
    rmSync(dataDir, { recursive: true, force: true });
    dataDir = left;
    // Let the new gateway start with the simulated time. If it first had the real one, it would doubt its clock for a moment.
    const aheadAtStart = aheadMs;
    gateway = await startGateway({ host: '::1', dataDir, clock: () => Date.now() + aheadAtStart });
    gateway.advance(aheadMs - aheadAtStart);
  }

  return {
    port: () => gateway.port,
    async kill() {
      killing ??= replace().finally(() => {
        killing = undefined;
      });
      await killing;
    },
    /**
     * Whether the gateway accepted the same message twice, at these two times. This happens if it was killed before it had stored the first
     * time. Readers who had received the message before the kill still see the first time: they cannot decrypt the second copy, so their
     * app does not know which message it repeats.
     */
    tookTwice(one = 0, other = 0): boolean {
      const [first, second] = [Math.min(one, other), Math.max(one, other)];
      return killedAt.some(
        (at) =>
          first <= at &&
          at - first < GATEWAY_STORES_MESSAGE_ON_DISK_WITHIN_MS &&
          second - first > MESSAGE_ACCEPTED_TWICE_KEEPS_FIRST_TIME_WITHIN_MS,
      );
    },
    advance(ms: number) {
      aheadMs += ms;
      gateway.advance(ms);
    },
    async stop() {
      await killing;
      await gateway.stop();
      rmSync(dataDir, { recursive: true, force: true });
    },
  };
}
