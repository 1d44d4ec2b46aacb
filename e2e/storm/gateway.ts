/** A gateway that can be killed at any moment. The next one starts from the files that it has left. */
import { cpSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { startGateway } from '../../server/gateway';

export type StormGateway = Awaited<ReturnType<typeof openGateway>>;

/** It writes what it took to its disk within this time, also on a busy machine. */
const WRITTEN_WITHIN_MS = 1_000;
/** If a text comes again within this time after a kill, all readers get the same time. */
const SAME_TIME_WITHIN_MS = 60_000;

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
    // Stop the old gateway completely. Whatever it accepted from now on would be lost.
    await gateway.stop();
    rmSync(dataDir, { recursive: true, force: true });
    dataDir = left;
    gateway = await startGateway({ host: '::1', dataDir });
    gateway.advance(aheadMs);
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
     * Whether it took one text at both of these times, because a kill made it forget the first one. Readers who had the text before the kill
     * leave it where it stands: they cannot decrypt the second copy, so their app does not know which text comes again.
     */
    tookTwice(one = 0, other = 0): boolean {
      const [first, second] = [Math.min(one, other), Math.max(one, other)];
      return killedAt.some(
        (at) => first <= at && at - first < WRITTEN_WITHIN_MS && second - first > SAME_TIME_WITHIN_MS,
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
