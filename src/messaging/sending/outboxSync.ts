/**
 * Sends everything that waits, once the gateway can be reached: first group keys, then messages, then attachments, posts and comments. In
 * between, tries again to decrypt group messages that wait for a key. Several requests to do this within a short time cause one run, and a
 * request during a run causes one more.
 */
import type { ExtensionPoints } from '../../foundation/features';
import type { MediaOutbox } from '../media/mediaOutbox';
import type { MessageOutbox } from './messageOutbox';

const OUTBOX_SENDING_DEBOUNCE_MS = 80;
const DELAY_BETWEEN_OUTBOX_FLUSHES_MS = 100;
/** After this time, group members may have sent the keys that were missing, so the app tries again to decrypt group messages. */
const RETRY_GROUP_DECRYPTION_AFTER_SCHEDULING_OUTBOX_FLUSH_MS = 1_500;

type Deps = {
  services: {
    messageOutbox: Pick<MessageOutbox, 'flush' | 'stop'>;
    mediaOutbox: Pick<MediaOutbox, 'flush' | 'stop'>;
    features: Pick<ExtensionPoints, 'outbound'>;
  };
};

export function createOutboxSync({ services }: Deps) {
  /** The steps by which the app sends everything that waits. Short pauses before some of them keep the page responsive. */
  const stages: readonly [pauseMs: number, run: () => Promise<unknown> | undefined][] = [
    [0, () => services.features.outbound.groups?.flushSenderKeys()],
    [50, () => services.messageOutbox.flush()],
    [120, () => services.features.outbound.groups?.drainDecryptRetries()],
    // Don't wait until the files are uploaded: that may take minutes, and must not delay the next keys and messages.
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

  function schedule(delayMs = OUTBOX_SENDING_DEBOUNCE_MS) {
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
    if (isWanted) schedule(DELAY_BETWEEN_OUTBOX_FLUSHES_MS);
  }

  return {
    scheduleOutboxFlush(): void {
      schedule();
      clearTimeout(followUp);
      followUp = setTimeout(() => {
        services.features.outbound.groups?.drainDecryptRetries().catch(() => undefined);
      }, RETRY_GROUP_DECRYPTION_AFTER_SCHEDULING_OUTBOX_FLUSH_MS);
    },

    /** Stops sending what waits in the outboxes. If the app is sending right now, it stops before the next step. */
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
