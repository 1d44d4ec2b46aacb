import { cpSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { takeOver } from '../server/store/postgres/takeOver';
import { peopleGatewayFolder } from './people';

/** Copies the test users into a PostgreSQL database. Their original folder stays unchanged, because other tests copy it, too. */
export async function copyPeopleInto(url: string): Promise<void> {
  const folder = mkdtempSync(join(tmpdir(), 'halvex-e2e-'));
  try {
    cpSync(peopleGatewayFolder, folder, { recursive: true });
    await takeOver({ folder, url, report: () => {} });
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}
