/**
 * The tab with the connection hears from the gateway what time it is; the others ask. They are told the time itself: what a device's
 * clock shows may change between question and answer.
 */
import type { App } from '../../foundation/app';
import { type SharedClock, sharedClock } from '../../foundation/clock';
import { watch } from '../../foundation/watch';

const CHANNEL_NAME = 'halvex-time-v1';
/** Until it is known. */
const ASK_EVERY_MS = 1_000;

type Question = { question: number };
type Answer = Question & { time: number };

export function shareTime({ store, services }: App, clock: SharedClock = sharedClock): () => void {
  const channel = new BroadcastChannel(CHANNEL_NAME);
  /** The latest. A tab that was frozen finds answers to earlier ones. */
  let asked = 0;
  let hear = clock.ask();

  function askGateway() {
    const { session } = services;
    if (session?.gateway.isReady()) session.gateway.checkAndReconnect();
  }

  /** At the start, and when the device slept or somebody has set its clock. */
  function ask() {
    if (clock.isKnown()) return;
    if (store.get().isCryptoLeader) return askGateway();
    asked = Math.random();
    hear = clock.ask();
    channel.postMessage({ question: asked } satisfies Question);
  }

  channel.onmessage = ({ data }: MessageEvent<Question | Answer>) => {
    if ('time' in data) {
      if (data.question === asked) hear(data.time);
    } else if (clock.isKnown()) channel.postMessage({ ...data, time: clock.now() } satisfies Answer);
    else if (store.get().isCryptoLeader) askGateway();
  };
  const timer = setInterval(ask, ASK_EVERY_MS);
  const stop = watch(store, (state) => state.isCryptoLeader, ask);
  return () => {
    clearInterval(timer);
    stop();
    channel.close();
  };
}
