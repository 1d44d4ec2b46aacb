/**
 * Runs several gateway processes on one machine, which share the port. The first process serves nobody: it starts the others, writes their
 * log, and stops them.
 */
import cluster from 'node:cluster';
import { createQuota } from './rates';

/** What the host is told after the gateway has started. */
export type Started = { address: string; hasApp: boolean };
type ProcessMessage = { started: Started } | { line: string };

/** A process that has ended is replaced after a second, so that one that cannot start is not started again and again without a pause. */
const PROCESS_RESTART_DELAY_MS = 1_000;
/** All processes report the same problems, so equal log lines are written only once a minute. */
const SAME_LOG_LINE_INTERVAL_MS = 60_000;

/** Sends a message to the first process. Errors are ignored, because the first process may have just ended. */
export const tellFirstProcess = (word: ProcessMessage) => void process.send?.(word, undefined, undefined, () => {});

/**
 * Stops this process in order when the first process has ended, because no new clients reach it any more. Node would end it in the middle
 * of its work.
 */
export function whenFirstProcessEnds(end: () => void) {
  const { worker } = cluster;
  worker?.once('disconnect', () => {
    worker.exitedAfterDisconnect = true;
    end();
  });
}

type Deps = { count: number; program: string; log(line: string): void };

/** Resolves when the first of the processes serves people. If it cannot start, it has logged the reason itself. */
export async function startProcesses({ count, program, log }: Deps): Promise<Started & { stop(): Promise<void> }> {
  const lines = createQuota(1, SAME_LOG_LINE_INTERVAL_MS, Date.now);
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
