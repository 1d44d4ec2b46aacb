/** Starts a PostgreSQL server for tests. Its data is in a temporary folder, which is deleted afterwards. */
import { execFileSync, spawn } from 'node:child_process';
import { randomBytes, randomInt } from 'node:crypto';
import { once } from 'node:events';
import { chownSync, existsSync, mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import pg from 'pg';

/** Finds the folder with the programs of PostgreSQL. On Debian, the programs that are needed here are not on the PATH. */
function findPrograms(): string | undefined {
  const versions = '/usr/lib/postgresql';
  const debian = existsSync(versions) ? readdirSync(versions).map((version) => join(versions, version, 'bin')) : [];
  return [...debian.reverse(), ...(process.env.PATH ?? '').split(':')].find((folder) =>
    existsSync(join(folder, 'initdb')),
  );
}

/** PostgreSQL refuses to run as root. If the tests run as root, returns the user "postgres", which the PostgreSQL package has created. */
function ordinaryUser(): { uid: number; gid: number } | undefined {
  if (process.getuid?.() !== 0) return undefined;
  const idOf = (kind: string) => Number(execFileSync('id', [kind, 'postgres'], { encoding: 'utf8' }));
  return { uid: idOf('-u'), gid: idOf('-g') };
}

/**
 * Finds a free port for a server that is started later. Ports above 32767 are left out, because the operating system may give them to
 * another program meanwhile. Ports up to 10080 are left out, because browsers and `fetch` refuse some of them.
 */
export async function freePort(): Promise<number> {
  for (;;) {
    const port = randomInt(10_081, 32_768);
    const server = createServer().listen(port, '127.0.0.1');
    const isFree = await once(server, 'listening').then(
      () => true,
      () => false,
    );
    server.close();
    if (isFree) return port;
  }
}

/** Creates an empty database on the PostgreSQL server at `url`, and returns the address of this database. */
export async function createDatabase(url: string): Promise<string> {
  const name = `test_${randomBytes(6).toString('hex')}`;
  const client = new pg.Client(url);
  await client.connect();
  const [{ server_version_num: version }] = (await client.query('SHOW server_version_num')).rows;
  // With the strategy "file_copy", creating a database takes less work than by default. Before version 15, PostgreSQL had no other way, and
  // no option for it.
  await client.query(`CREATE DATABASE ${name} ${version < 150_000 ? '' : 'STRATEGY file_copy'}`);
  await client.end();
  return new URL(name, url).href;
}

/**
 * Starts a PostgreSQL server. Returns undefined if PostgreSQL is not installed. `durable`: the server waits for the disk, as it does for
 * real hosts.
 */
export async function startPostgres({ durable = false, settings = {} as Record<string, string | number> } = {}) {
  const programs = findPrograms();
  if (!programs) return undefined;
  const user = ordinaryUser();
  const folder = mkdtempSync(join(tmpdir(), 'halvex-postgres-'));
  if (user) chownSync(folder, user.uid, user.gid);
  const data = join(folder, 'data');
  const options = { ...user, cwd: folder, stdio: 'ignore' } as const;
  execFileSync(
    join(programs, 'initdb'),
    ['-D', data, '-U', 'halvex', '-A', 'trust', '-E', 'UTF8', '--no-sync'],
    options,
  );
  const port = await freePort();
  const given = {
    port,
    listen_addresses: '127.0.0.1',
    unix_socket_directories: folder,
    max_connections: 300,
    ...settings,
  };
  const flags = Object.entries({ ...given, fsync: durable ? 'on' : 'off' }).map(
    ([name, value]) => `--${name}=${value}`,
  );
  const urlOf = (name: string) => `postgres://halvex@127.0.0.1:${port}/${name}`;

  let server: ReturnType<typeof spawn>;
  async function start() {
    server = spawn(join(programs!, 'postgres'), ['-D', data, ...flags], options);
    for (;;) {
      const client = new pg.Client(urlOf('postgres'));
      client.on('error', () => {});
      try {
        await client.connect();
        await client.end();
        return;
      } catch (error) {
        if (server.exitCode !== null) throw error;
        await new Promise((resolve) => setTimeout(resolve, 50));
      }
    }
  }
  /** Stops the server process, which breaks all connections. `start` starts it again with the same data. */
  async function end(signal: NodeJS.Signals = 'SIGINT') {
    if (server.exitCode !== null || server.signalCode !== null) return;
    server.kill(signal);
    await once(server, 'exit');
  }
  // If the test process ends early, for example by Ctrl+C, the server is stopped and its data is deleted, too.
  const endNow = () => {
    server.kill('SIGQUIT');
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
  };
  process.on('exit', endNow);
  await start();

  return {
    url: urlOf('postgres'),
    start,
    end,
    async stop() {
      process.off('exit', endNow);
      await end();
      rmSync(folder, { recursive: true, force: true });
    },
  };
}
