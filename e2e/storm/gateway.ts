/** A gateway that can be killed at any moment. The next one starts from the files that it has left. */
import { cpSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { startGateway } from '../../server/gateway';

export type StormGateway = Awaited<ReturnType<typeof openGateway>>;

export async function openGateway() {
  let dataDir = mkdtempSync(join(tmpdir(), 'halvex-storm-'));
  let gateway = await startGateway({ host: '::1', dataDir });
  let aheadMs = 0;
  let killing: Promise<void> | undefined;

  async function replace() {
    const left = mkdtempSync(join(tmpdir(), 'halvex-storm-'));
    gateway.cut();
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
