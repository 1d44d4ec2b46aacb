/** A gateway that can be killed: what is on the disk at that moment is what the next one finds. */
import { cpSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { startGateway } from '../../server/gateway';

export type StormGateway = Awaited<ReturnType<typeof openGateway>>;

export async function openGateway() {
  let dataDir = mkdtempSync(join(tmpdir(), 'halvex-storm-'));
  let gateway = await startGateway({ host: '::1', dataDir });
  let aheadMs = 0;
  return {
    port: () => gateway.port,
    async kill() {
      const left = mkdtempSync(join(tmpdir(), 'halvex-storm-'));
      gateway.cut();
      cpSync(dataDir, left, { recursive: true });
      const old = [gateway, dataDir] as const;
      gateway = await startGateway({ host: '::1', dataDir: left });
      gateway.advance(aheadMs);
      dataDir = left;
      await old[0].stop();
      rmSync(old[1], { recursive: true, force: true });
    },
    advance(ms: number) {
      aheadMs += ms;
      gateway.advance(ms);
    },
    async stop() {
      await gateway.stop();
      rmSync(dataDir, { recursive: true, force: true });
    },
  };
}
