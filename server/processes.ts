/**
 * Runs several gateway processes on one machine, all at the same port. The first process has no clients: it starts the other processes,
 * writes their log lines, and stops them.
 */
import cluster from 'node:cluster';
import { createQuota } from './rates';

/** What a process reports when it has started: the address of the app, and whether there is a page to serve. */
export type Started = { address: string; hasApp: boolean };
type ProcessMessage = { started: Started } | { line: string };

/**
 * When a process has ended, another one is started after this time. Without the pause, a process that fails at its start would be started
 * again and again.
 */
const PROCESS_RESTART_DELAY_MS = 1_000;
/** All processes often log the same problem, so the same line is written only once in this time. */
const SUPPRESS_REPEATED_LOG_LINE_FOR_MS = 60_000;

/**
 * Sends a message from a gateway process to the first process, which has started all others. Errors are ignored, because the first process
 * may have ended.
 */
export const tellFirstProcess = (word: ProcessMessage) => void process.send?.(word, undefined, undefined, () => {});

/**
 * When the first process ends, this one can get no new clients, and has to end, too. This lets it stop in order. By itself, Node would end
 * it in the middle of its work.
 */
export function whenFirstProcessEnds(end: () => void) {
  const { worker } = cluster;
  worker?.once('disconnect', () => {
    worker.exitedAfterDisconnect = true;
    end();
  });
}

type Deps = { count: number; program: string; log(line: string): void };

/**
 * Starts one gateway process, and the others once it accepts clients. If it cannot start, it has already logged the reason, and this
 * process ends, too.
 */
export async function startProcesses({ count, program, log }: Deps): Promise<Started & { stop(): Promise<void> }> {
  const lines = createQuota(1, SUPPRESS_REPEATED_LOG_LINE_FOR_MS, Date.now);
  let isEnding = false;
  cluster.setupPrimary({ exec: program, args: [] });
  const workers = () => Object.values(cluster.workers ?? {}).flatMap((worker) => worker ?? []);

  const started = await new Promise<Started>((resolve) => {
    let isStarted = false;
    cluster.on('message', (_, word: ProcessMessage) => {
      if ('line' in word) {
        if (lines.take(word.line)) log(word.line);
      } else if (!isStarted) {
        isStarted = true;
        for (let i = 1; i < count; i++) cluster.fork();
        resolve(word.started);
      }
    });
    cluster.on('exit', (_, code, signal) => {
      if (isEnding) return;
      if (!isStarted) process.exit(code || 1);
      log(`[gateway] a process has ended (${signal ?? code}), and another one takes its place`);
      setTimeout(() => isEnding || cluster.fork(), PROCESS_RESTART_DELAY_MS);
    });
    cluster.fork();
  });

  return {
    ...started,
    async stop() {
      isEnding = true;
      const ended = workers().map((worker) => new Promise((resolve) => worker.once('exit', resolve)));
      for (const { process } of workers()) process.kill('SIGTERM');
      await Promise.all(ended);
    },
  };
}
