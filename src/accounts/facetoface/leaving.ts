/** Ensures that no tab receives messages while the account moves to another device, nor afterwards. */
import type { App, Services } from '../../foundation/app';
import { departure } from '../../foundation/departure';
import { ErrorForUser } from '../../foundation/ErrorForUser';
import type { Life } from '../../foundation/features';

/**
 * Every tab holds this lock in shared mode while it may receive messages. The tab that moves the account to another device requests it
 * exclusively, and so waits until no tab receives messages.
 */
const TABS_RECEIVING_MESSAGES_LOCK_NAME = 'halvex-mail-arrives';

/** If a tab does not react within this time after it was told to stop receiving, the browser has frozen it. */
const CANCEL_ACCOUNT_TRANSFER_IF_OTHER_TAB_UNRESPONSIVE_FOR_MS = 4_000;
/** How long to wait until all tabs have stored the messages that they have received, and have stopped receiving. */
const MAX_WAIT_UNTIL_TABS_STOP_RECEIVING_MESSAGES_MS = 30_000;

/**
 * Whether the browser has frozen a tab. When tabs are told to release the lock, each running tab first requests the lock again, for later.
 * A frozen tab holds the lock without having done so.
 */
async function isAnyTabSilent(): Promise<boolean> {
  const { held = [], pending = [] } = await navigator.locks.query();
  const hasAnswered = ({ clientId }: LockInfo) =>
    clientId !== undefined &&
    pending.some((one) => one.name === TABS_RECEIVING_MESSAGES_LOCK_NAME && one.clientId === clientId);
  return held.some((one) => one.name === TABS_RECEIVING_MESSAGES_LOCK_NAME && !hasAnswered(one));
}

/**
 * Runs `work` after all tabs have stored their messages and stopped receiving. They receive again when `work` ends or the page closes,
 * unless the account may have moved by then (`departure` is `left`). Throws if another tab does not react.
 */
export async function whileLeaving(work: () => Promise<void>): Promise<void> {
  const waiting = new AbortController();
  const askedAt = performance.now();
  let hasBegun = false;
  const look = setInterval(async () => {
    const isLate = performance.now() - askedAt > MAX_WAIT_UNTIL_TABS_STOP_RECEIVING_MESSAGES_MS;
    if (!(isLate || (await isAnyTabSilent())) || hasBegun) return;
    clearInterval(look);
    departure.set('here');
    waiting.abort(new ErrorForUser('quorSync.frozenTab'));
  }, CANCEL_ACCOUNT_TRANSFER_IF_OTHER_TAB_UNRESPONSIVE_FOR_MS);
  const result = navigator.locks.request(TABS_RECEIVING_MESSAGES_LOCK_NAME, { signal: waiting.signal }, () => {
    hasBegun = true;
    clearInterval(look);
    return work();
  });
  // When the browser answers this query, our request for the lock is in its queue. Tell the other tabs only now to release the lock: they
  // also request it again for later, and those requests have to wait behind ours.
  await navigator.locks.query();
  departure.set('leaving');
  await result;
}

/**
 * Holds back all waiting and scheduled messages on the old device, because the new device may send them. On the old device, they wait until
 * the user sends them by hand.
 */
export async function holdBackWaitingMessages({
  scheduledMessages,
  messageOutbox,
}: Pick<Services, 'scheduledMessages' | 'messageOutbox'>): Promise<void> {
  const holding = [scheduledMessages.holdBack(), messageOutbox.holdBack()];
  await Promise.all(holding).catch((error) => console.warn('[QuorSync] not held back', error));
}

async function isAnyTabPacking(): Promise<boolean> {
  const { pending = [] } = await navigator.locks.query();
  return pending.some(({ name, mode }) => name === TABS_RECEIVING_MESSAGES_LOCK_NAME && mode === 'exclusive');
}

export function createLeavingLife({ store, services }: App): Life {
  function follow() {
    const isAway = departure.get() !== 'here';
    services.session?.gateway.setPaused(isAway);
    store.set('gatewayStatus', (now) => (isAway ? 'rest' : now === 'rest' ? 'wait' : now));
  }

  const untilLeaving = (ended: AbortSignal) =>
    new Promise<void>((resolve) => {
      const look = () => {
        if (departure.get() !== 'leaving' && !ended.aborted) return;
        stop();
        resolve();
      };
      const stop = departure.subscribe(look);
      ended.addEventListener('abort', look);
      look();
    });

  const share = (ended: AbortSignal): Promise<void> =>
    navigator.locks
      .request(TABS_RECEIVING_MESSAGES_LOCK_NAME, { mode: 'shared', signal: ended }, async () => {
        // If the tab that was moving the account to another device has failed or was closed, the account stays on this device, and its tabs
        // receive messages again.
        if (departure.get() === 'leaving' && !(await isAnyTabPacking())) departure.set('here');
        await untilLeaving(ended);
        if (ended.aborted) return;
        // Before this tab releases its lock for receiving messages, it requests it again for later. By this request, the tab that moves the
        // account to another device sees that this tab is not frozen. This tab only receives messages again if the account stays on this
        // device.
        void share(ended);
        await services.stateSaver.save();
      })
      .catch((error) => void (ended.aborted || console.error('[QuorSync]', error)));

  return {
    start() {
      const life = new AbortController();
      follow();
      // The account may have moved to another device. The page may have closed before it held back the waiting messages, so do that now.
      if (departure.get() === 'left') void holdBackWaitingMessages(services);
      const stop = departure.subscribe(follow);
      void share(life.signal);
      return [stop, () => life.abort()];
    },
  };
}
