/** Moves the data of a gateway that ran for years from SQLite to PostgreSQL. Its users must find everything at several new gateways. */
import { execFileSync } from 'node:child_process';
import { existsSync, renameSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { startPostgres } from '../../server/testing/postgres';
import { startGateways } from './gateways';
import { fillTown, visitTown } from './town';

type Options = { people: number; gateways: number; folder: string; log(line: string): void };

/** Returns, as sentences, which data of users is missing after the move to PostgreSQL. */
export async function takeOverTown({ people, gateways: count, folder, log: write }: Options): Promise<string[]> {
  const startedAt = Date.now();
  const log = (line: string) => write(`${((Date.now() - startedAt) / 1_000).toFixed(1).padStart(7)} s ${line}`);
  const program = join(folder, 'gateway.js');
  const logs = join(folder, 'logs-town');
  const dataDir = join(folder, `town-${people}`);
  if (!existsSync(dataDir)) {
    rmSync(`${dataDir}.unfinished`, { recursive: true, force: true });
    const alone = await startGateways({ count: 1, program, logs, dataDir: `${dataDir}.unfinished` });
    await fillTown(alone.origins[0]!, people, log);
    await alone.end(0, 'SIGTERM');
    await alone.stop();
    renameSync(`${dataDir}.unfinished`, dataDir);
  }
  const postgres = await startPostgres({ durable: true });
  if (!postgres) throw new Error('PostgreSQL is not installed (Debian: apt-get install postgresql)');
  try {
    log('the folder is taken over');
    const env = { ...process.env, HALVEX_DATA: dataDir, HALVEX_DATABASE: postgres.url };
    for (const line of execFileSync(process.execPath, [program, 'take-over'], { env, encoding: 'utf8' }).split('\n'))
      if (line) log(`  ${line}`);
    const gateways = await startGateways({
      count,
      program,
      logs: join(folder, 'logs-town'),
      databaseUrl: postgres.url,
    });
    try {
      return await visitTown(gateways.origins, people, log);
    } finally {
      await gateways.stop();
    }
  } finally {
    await postgres.stop();
  }
}
