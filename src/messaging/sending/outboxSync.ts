/**
 * Sends what waits once the gateway can be reached again: keys first, then texts, then what those keys open, then attachments and Moments.
 * Whoever has reason to think so asks; requests that come close together make one run, one that comes during a run makes one more.
 */
import type { Rooms } from '../../foundation/features';
import type { MediaOutbox } from '../media/mediaOutbox';
import type { MessageOutbox } from './messageOutbox';

const DEBOUNCE_MS = 80;
const RERUN_MS = 100;
/** Keys that the first run sent out bring answers. */
const GROUP_RETRY_FOLLOWUP_MS = 1_500;

type Deps = {
  services: {
    messageOutbox: Pick<MessageOutbox, 'flush' | 'stop'>;
    mediaOutbox: Pick<MediaOutbox, 'flush' | 'stop'>;
    features: Pick<Rooms, 'outbound'>;
  };
};

export function createOutboxSync({ services }: Deps) {
  /** In order, each with the pause before it, in which the page can breathe. */
  const stages: readonly [pauseMs: number, run: () => Promise<unknown> | undefined][] = [
    [0, () => services.features.outbound.groups?.flushSenderKeys()],
    [50, () => services.messageOutbox.flush()],
    [120, () => services.features.outbound.groups?.drainDecryptRetries()],
    // Nobody waits for these: a file may take minutes, and the next keys and texts must not.
    [180, async () => void services.mediaOutbox.flush()],
    [0, async () => void services.features.outbound.moments?.flush()],
  ];
  let isWanted = false;
  let running: AbortController | null = null;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let followUp: ReturnType<typeof setTimeout> | undefined;

  const pause = (ms: number, signal: AbortSignal) =>
    new Promise<void>((done) => {
      const wait = setTimeout(done, ms);
      signal.addEventListener('abort', () => {
        clearTimeout(wait);
        done();
      });
    });

  function schedule(delayMs = DEBOUNCE_MS) {
    isWanted = true;
    clearTimeout(timer);
    timer = setTimeout(() => void run(), delayMs);
  }

  async function run() {
    if (running || !isWanted) return;
    isWanted = false;
    const current = new AbortController();
    running = current;
    for (const [pauseMs, stage] of stages) {
      if (pauseMs) await pause(pauseMs, current.signal);
      if (current.signal.aborted) return;
      await stage()?.catch((error) => console.warn('[OutboxSyncCoordinator] stage failed:', error));
    }
    if (running === current) running = null;
    if (isWanted) schedule(RERUN_MS);
  }

  return {
    scheduleOutboxFlush(): void {
      schedule();
      clearTimeout(followUp);
      followUp = setTimeout(() => {
        services.features.outbound.groups?.drainDecryptRetries().catch(() => undefined);
      }, GROUP_RETRY_FOLLOWUP_MS);
    },

    /** Stops timers and the run between two stages; what is being sent right now is finished. */
    cancelOutboxFlush(): void {
      clearTimeout(timer);
      clearTimeout(followUp);
      services.messageOutbox.stop();
      services.mediaOutbox.stop();
      running?.abort();
      running = null;
      isWanted = false;
    },
  };
}

export type OutboxSync = ReturnType<typeof createOutboxSync>;

declare module '../../foundation/app' {
  interface Services {
    outboxSync: OutboxSync;
  }
}
