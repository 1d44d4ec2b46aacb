/** Several processes of one machine share the port. The first one serves nobody: it starts the others, speaks for them, and ends them. */
import cluster from 'node:cluster';
import { createQuota } from './rates';

/** What somebody who starts a gateway wants to know. */
export type Started = { address: string; hasApp: boolean };
type Word = { started: Started } | { line: string };

/** One that cannot start is not tried again at once. */
const PAUSE_MS = 1_000;
/** All of them have the same to say about the same trouble. */
const SAME_LINE_MS = 60_000;

/** From one of them to the first, which may have ended in this moment. */
export const tellFirst = (word: Word) => void process.send?.(word, undefined, undefined, () => {});

/** Without the first one nobody new comes to the others. Node would end them in the middle of what they write. */
export function whenFirstEnds(end: () => void) {
  const { worker } = cluster;
  worker?.once('disconnect', () => {
    worker.exitedAfterDisconnect = true;
    end();
  });
}

type Deps = { count: number; program: string; log(line: string): void };

/** Resolves when one of them serves people. Whatever keeps that one from starting, it has said itself. */
export async function startProcesses({ count, program, log }: Deps): Promise<Started & { stop(): Promise<void> }> {
  const lines = createQuota(1, SAME_LINE_MS, Date.now);
  let isEnding = false;
  cluster.setupPrimary({ exec: program, args: [] });
  const workers = () => Object.values(cluster.workers ?? {}).flatMap((worker) => worker ?? []);

  const started = await new Promise<Started>((resolve) => {
    let isStarted = false;
    cluster.on('message', (_, word: Word) => {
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
      setTimeout(() => isEnding || cluster.fork(), PAUSE_MS);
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
