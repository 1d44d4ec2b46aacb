/** The gateway as a host runs it, in a process of its own, under real sockets. */
import { type ChildProcess, execFileSync, fork } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { build } from 'vite';
import { projectRoot } from '../server/settings';
import type { LoadCommand } from './load/gatewayLoad';

const SECONDS = 4;
const PEOPLE = 5_000;
const WAITING_MAIL = 50_000;
/** So many client processes for each server that the server is what limits the rate. */
const LOADS = 2;

type Report = (name: string, value: number, unit: string, target?: string) => void;

async function ask(child: ChildProcess, command: LoadCommand): Promise<number> {
  child.send(command);
  const exit = once(child, 'exit').then(() => Promise.reject(new Error(`the process for "${command.do}" ended`)));
  const [answer] = await Promise.race([once(child, 'message'), exit]);
  return answer;
}

export default async function bench(report: Report) {
  const root = projectRoot();
  const folder = join(root, 'build', 'bench');
  await build({
    configFile: false,
    root,
    publicDir: false,
    logLevel: 'warn',
    build: {
      ssr: true,
      outDir: folder,
      target: 'node20',
      rolldownOptions: {
        input: { gateway: join(root, 'server/main.ts'), load: join(root, 'bench/load/gatewayLoad.ts') },
      },
    },
  });
  const dataDir = mkdtempSync(join(tmpdir(), 'halvex-bench-'));
  const env = {
    ...process.env,
    PORT: '0',
    HOST: '127.0.0.1',
    HALVEX_DATA: dataDir,
    // One process plays all the clients, from one address.
    HALVEX_FRAMES_PER_SECOND: '1000000',
    HALVEX_STRANGERS_PER_ADDRESS: '1000',
  };
  const gateway = fork(join(folder, 'gateway.js'), { env, stdio: ['ignore', 'pipe', 'inherit', 'ipc'] });
  const bare = fork(join(folder, 'load.js'));
  const people = Array.from({ length: LOADS }, () => fork(join(folder, 'load.js')));
  const others = Array.from({ length: LOADS }, () => fork(join(folder, 'load.js')));
  /** The sum of their answers. */
  const askAll = async (children: ChildProcess[], command: LoadCommand) =>
    (await Promise.all(children.map((child) => ask(child, command)))).reduce((sum, one) => sum + one, 0);
  try {
    const [line] = await once(gateway.stdout!, 'data');
    const origin = `http://127.0.0.1:${/:(\d+)/.exec(String(line))![1]}`;
    const echoOrigin = `http://127.0.0.1:${await ask(bare, { do: 'serve echo' })}`;

    for (const names of [false, true]) {
      // At the same time, so that whatever else this machine does slows both.
      const [relay, echo] = await Promise.all([
        askAll(people, { do: 'relay', origin, seconds: SECONDS, names }),
        askAll(others, { do: 'echo', origin: echoOrigin, seconds: SECONDS }),
      ]);
      const what = names ? 'relay, each kept until named as saved' : 'relay between people online';
      report(what, relay, 'envelopes/s', `≥ ${Math.round(echo / 2)}, half of a bare echo beside it`);
    }
    const stored = await askAll(people, { do: 'store', origin, count: WAITING_MAIL / LOADS });
    report('mail stored for people who are away', stored, 'envelopes/s', '≥ 5000');

    await askAll(people, { do: 'log in', origin, count: PEOPLE / LOADS });
    const kilobytes = Number(execFileSync('ps', ['-o', 'rss=', '-p', String(gateway.pid)]));
    report(`memory with ${PEOPLE} people online`, kilobytes / 1024, 'MB', '< 500');
  } finally {
    for (const child of [...people, ...others, bare, gateway]) child.kill('SIGKILL');
    rmSync(dataDir, { recursive: true, force: true });
  }
}
