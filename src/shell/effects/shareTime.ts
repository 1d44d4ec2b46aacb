/**
 * The tab with the connection hears from the gateway what time it is; the others ask. They are told the time itself: what a device's
 * clock shows may change between question and answer.
 */
import { createTabChannel } from '../../device/tabChannel';
import type { App } from '../../foundation/app';
import { type GatewayTime, type SharedClock, sharedClock } from '../../foundation/clock';
import { watch } from '../../foundation/watch';

const CHANNEL_NAME = 'halvex-time-v1';
/** Until it is known. */
const ASK_EVERY_MS = 1_000;

/** `isNews`: only the tab with the connection knows it already. */
type Question = { question: number; isNews?: boolean };
type Answer = Question & { told: GatewayTime };
/** From the tab with the connection: whoever knew the time asks once more. */
type News = { hasJumped: true };

export function shareTime({ store, services }: App, clock: SharedClock = sharedClock): () => void {
  const tabs = createTabChannel<Question | Answer | News>(CHANNEL_NAME);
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
    if (store.get().isCryptoLeader) askGateway();
    else askTabs();
  }

  function askTabs(isNews = false) {
    asked = Math.random();
    hear = clock.ask();
    tabs.post({ question: asked, isNews });
  }

  const leave = tabs.join((told) => {
    if ('hasJumped' in told) askTabs(true);
    else if ('told' in told) {
      if (told.question === asked) hear(told.told);
    } else if (clock.isKnown() && (!told.isNews || store.get().isCryptoLeader))
      tabs.post({ ...told, told: clock.tell() });
    else if (store.get().isCryptoLeader) askGateway();
  });
  const timer = setInterval(ask, ASK_EVERY_MS);
  const stop = watch(store, (state) => state.isCryptoLeader, ask);
  const stopHearing = clock.onKnown(() => {
    if (store.get().isCryptoLeader) tabs.post({ hasJumped: true });
  });
  return () => {
    clearInterval(timer);
    stop();
    stopHearing();
    leave();
  };
}
