/** Gateways for one test: they and their data go when it ends. */
import { cpSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { onTestFinished } from 'vitest';
import { type GatewayOptions, startGateway } from '../gateway';

export async function runGateway(options: GatewayOptions = {}) {
  const gateway = await startGateway(options);
  onTestFinished(() => gateway.stop());
  return gateway;
}

export function temporaryFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), 'halvex-test-'));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  return folder;
}

/** What a process that is killed at this moment leaves behind. */
export function asIfKilled(dataDir: string): string {
  const copy = temporaryFolder();
  cpSync(dataDir, copy, { recursive: true });
  return copy;
}
