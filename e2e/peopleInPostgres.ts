import { cpSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { takeOver } from '../server/store/postgres/takeOver';
import { peoplesGateway } from './people';

/** Gateways on this database know the people of the tests. The folder in which they signed up stays as it is: other tests start from it. */
export async function bringPeopleInto(url: string): Promise<void> {
  const folder = mkdtempSync(join(tmpdir(), 'halvex-e2e-'));
  try {
    cpSync(peoplesGateway, folder, { recursive: true });
    await takeOver({ folder, url, report: () => {} });
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}
