/** Starts the measured gateways, and the processes that play their clients. */
import { type ChildProcess, fork } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { build } from 'vite';
import { askProcess } from '../../e2e/askProcess';
import { projectRoot } from '../../server/settings';
import type { LoadCommand } from './gatewayLoad';

/** Two client processes write to each gateway, because the clients must not be slower than the gateway. */
export const TEST_CLIENT_PROCESSES_PER_GATEWAY = 2;
/** These settings raise the gateway's limits, which would otherwise slow the simulated clients: they all share one IP address. */
export const withoutClientLimits = { HALVEX_FRAMES_PER_SECOND: '1000000', HALVEX_STRANGERS_PER_ADDRESS: '1000' };

/** Builds the gateway and the program that plays its clients. Returns their folder. */
export async function buildLoad(): Promise<string> {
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
        input: {
          gateway: join(root, 'bench/load/measuredGateway.ts'),
          load: join(root, 'bench/load/gatewayLoad.ts'),
        },
      },
    },
  });
  return folder;
}

export const ask = <Answer = number | number[]>(child: ChildProcess, command: LoadCommand | 'usage') =>
  askProcess<Answer>(child, command);

export const askAll = async (children: ChildProcess[], command: LoadCommand) =>
  (await Promise.all(children.map((child) => ask(child, command)))).flat();

export const sumOf = async (children: ChildProcess[], command: LoadCommand) =>
  (await askAll(children, command)).reduce((sum, one) => sum + one, 0);

export const stop = (children: ChildProcess[]) => {
  for (const child of children) child.kill('SIGKILL');
};

/** Starts a gateway and its client processes, and stops them after `run`. */
export async function withGateway(
  folder: string,
  settings: Record<string, string>,
  run: (origin: string, gateway: ChildProcess, people: ChildProcess[]) => Promise<void>,
) {
  const dataDir = mkdtempSync(join(tmpdir(), 'halvex-bench-'));
  const env = { ...process.env, PORT: '0', HOST: '127.0.0.1', HALVEX_DATA: dataDir, ...settings };
  const gateway = fork(join(folder, 'gateway.js'), { env, stdio: ['ignore', 'pipe', 'inherit', 'ipc'] });
  const people = Array.from({ length: TEST_CLIENT_PROCESSES_PER_GATEWAY }, () => fork(join(folder, 'load.js')));
  try {
    const [line] = await once(gateway.stdout!, 'data');
    await run(`http://127.0.0.1:${/:(\d+)/.exec(String(line))![1]}`, gateway, people);
  } finally {
    stop([...people, gateway]);
    rmSync(dataDir, { recursive: true, force: true });
  }
}
