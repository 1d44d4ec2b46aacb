/**
 * The leading tab learns the time from the gateway, and the other tabs learn it from any tab that knows it. They are told the time itself
 * and not how far the device's clock is off, because that clock may change between question and answer.
 */
import { createTabChannel } from '../../device/tabChannel';
import type { App } from '../../foundation/app';
import { type GatewayTime, type SharedClock, sharedClock } from '../../foundation/clock';
import { watch } from '../../foundation/watch';

const GATEWAY_TIME_TAB_CHANNEL = 'halvex-time-v1';
const ASK_FOR_UNKNOWN_GATEWAY_TIME_INTERVAL_MS = 1_000;

/**
 * A tab's question for the gateway's time. `isNews`: the tab asks because the leading tab has announced that this time has changed. Then
 * only the leading tab may answer, because the other tabs do not know the new time yet.
 */
type Question = { question: number; isNews?: boolean };
type Answer = Question & { told: GatewayTime };
/** The leading tab sends this when the gateway's time has changed, so that the other tabs ask for it again. */
type News = { hasJumped: true };

export function shareTime({ store, services }: App, clock: SharedClock = sharedClock): () => void {
  const tabs = createTabChannel<Question | Answer | News>(GATEWAY_TIME_TAB_CHANNEL);
  /**
   * The number of this tab's latest question for the time. Answers to earlier questions are ignored, because a frozen tab may get them
   * late.
   */
  let asked = 0;
  let hear = clock.ask();

  function askGateway() {
    const { session } = services;
    if (session?.gateway.isReady()) session.gateway.checkAndReconnect();
  }

  /** Asks for the gateway's time while it is unknown: at the start, after the device slept, and after its clock was set. */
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
  const timer = setInterval(ask, ASK_FOR_UNKNOWN_GATEWAY_TIME_INTERVAL_MS);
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
