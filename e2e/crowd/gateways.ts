/** Starts gateways in processes of their own, which can be killed at any moment. */
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { createWriteStream, mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

async function freePorts(count: number): Promise<number[]> {
  const servers = Array.from({ length: count }, () => createServer().listen(0, '127.0.0.1'));
  await Promise.all(servers.map((server) => once(server, 'listening')));
  const ports = servers.map((server) => (server.address() as { port: number }).port);
  await Promise.all(servers.map((server) => new Promise((resolve) => server.close(resolve))));
  return ports;
}

const GATEWAY_SETTINGS_WITH_ALMOST_NO_LIMITS = {
  HALVEX_STRANGERS_PER_ADDRESS: '10000',
  HALVEX_LOOKUPS_PER_MINUTE: '1000000',
  HALVEX_FRAMES_PER_SECOND: '10000',
};

type Options = {
  count: number;
  /** Path of the built gateway. */
  program: string;
  /** Folder for the gateways' log files. */
  logs: string;
  databaseUrl?: string;
  /** Folder for the data of a gateway that runs alone, without PostgreSQL. */
  dataDir?: string;
  /** The gateways' limits, for tests of them. By default there are almost no limits, because all people share one IP address. */
  limits?: Record<string, string>;
};

export type Gateways = Awaited<ReturnType<typeof startGateways>>;

/** Starts `count` gateways. Without a database there can be only one. */
export async function startGateways({
  count,
  program,
  logs,
  databaseUrl,
  dataDir,
  limits = GATEWAY_SETTINGS_WITH_ALMOST_NO_LIMITS,
}: Options) {
  const folder = mkdtempSync(join(tmpdir(), 'halvex-crowd-'));
  const origins = (await freePorts(count)).map((port) => `http://127.0.0.1:${port}`);
  const running = new Map<number, ChildProcess>();
  mkdirSync(logs, { recursive: true });

  async function start(i: number): Promise<void> {
    const env = {
      ...process.env,
      PORT: new URL(origins[i]!).port,
      HOST: '127.0.0.1',
      HALVEX_DATA: dataDir ?? join(folder, String(i)),
      HALVEX_APP: join(folder, 'no-page'),
      HALVEX_STUN_PORT: '0',
      ...limits,
      ...(databaseUrl && { HALVEX_DATABASE: databaseUrl }),
      ...(count > 1 && { HALVEX_PEERS: origins.filter((_, other) => other !== i).join(' ') }),
    };
    const child = spawn(process.execPath, [program], { env, stdio: ['ignore', 'pipe', 'pipe'] });
    running.set(i, child);
    const log = createWriteStream(join(logs, `gateway-${i + 1}.log`), { flags: 'a' });
    const ready = new Promise<void>((resolve, reject) => {
      let said = '';
      for (const stream of [child.stdout, child.stderr])
        stream.on('data', (text: Buffer) => {
          log.write(text);
          said += text;
          if (said.includes('is ready')) resolve();
        });
      child.on('exit', (code, signal) => {
        log.write(`--- ended: ${signal ?? code}\n`);
        reject(new Error(`gateway ${i + 1} ended: ${said.trim()}`));
      });
    });
    await ready;
  }

  /** Kills a gateway, or shuts it down with SIGTERM. Returns how its process ended. */
  async function end(i: number, signal: 'SIGKILL' | 'SIGTERM' = 'SIGKILL'): Promise<string> {
    const child = running.get(i);
    running.delete(i);
    if (!child) return 'not there';
    if (child.exitCode === null && child.signalCode === null) {
      child.kill(signal);
      await once(child, 'exit');
    }
    return String(child.signalCode ?? child.exitCode);
  }

  const endNow = () => {
    for (const child of running.values()) child.kill('SIGKILL');
    rmSync(folder, { recursive: true, force: true });
  };
  // Stop the gateways even if the test is interrupted.
  process.on('exit', endNow);
  // Start the gateways one after the other, because the first one creates the tables in the database.
  for (let i = 0; i < count; i++) await start(i);
  return {
    origins,
    start,
    end,
    /** Pauses a gateway's process, as when a virtual machine moves to another server. */
    async freeze(i: number, ms: number) {
      running.get(i)?.kill('SIGSTOP');
      await new Promise((resolve) => setTimeout(resolve, ms));
      running.get(i)?.kill('SIGCONT');
    },
    /** Indices of the gateways that have crashed. */
    fallen: () => [...running].filter(([, { exitCode }]) => exitCode !== null).map(([i]) => i),
    async stop() {
      process.off('exit', endNow);
      await Promise.all([...running.keys()].map((i) => end(i)));
      rmSync(folder, { recursive: true, force: true });
    },
  };
}
