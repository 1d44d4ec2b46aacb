/** Makes sure that no tab takes mail from the gateway while the account leaves this device, nor afterwards. */
import type { App, Services } from '../../foundation/app';
import { departure } from '../../foundation/departure';
import { ErrorForUser } from '../../foundation/ErrorForUser';
import type { Life } from '../../foundation/features';

/** Each tab has a share of it while mail may arrive here, and whoever packs the account has it alone. */
const LOCK = 'halvex-mail-arrives';

/** The browser has frozen a tab that has not answered by then. */
const ANSWER_MS = 4_000;
/** Storing what has arrived takes no longer. */
const MOST_WAITING_MS = 30_000;

/** A tab that still has its share, and has not asked for the next one. */
async function isSomebodySilent(): Promise<boolean> {
  const { held = [], pending = [] } = await navigator.locks.query();
  const hasAnswered = ({ clientId }: LockInfo) =>
    clientId !== undefined && pending.some((one) => one.name === LOCK && one.clientId === clientId);
  return held.some((one) => one.name === LOCK && !hasAnswered(one));
}

/**
 * Does the work once everything that has arrived in any tab is stored, and nothing more can. Unless `departure` says "left" by then,
 * mail arrives again when it ends, be it with the page. Fails where another tab does not answer.
 */
export async function whileLeaving(work: () => Promise<void>): Promise<void> {
  const waiting = new AbortController();
  const askedAt = performance.now();
  let hasBegun = false;
  const look = setInterval(async () => {
    const isLate = performance.now() - askedAt > MOST_WAITING_MS;
    if (!(isLate || (await isSomebodySilent())) || hasBegun) return;
    clearInterval(look);
    departure.set('here');
    waiting.abort(new ErrorForUser('quorSync.frozenTab'));
  }, ANSWER_MS);
  const result = navigator.locks.request(LOCK, { signal: waiting.signal }, () => {
    hasBegun = true;
    clearInterval(look);
    return work();
  });
  // Once this is answered the request stands in the queue, ahead of all tabs that are about to give up their share.
  await navigator.locks.query();
  departure.set('leaving');
  await result;
}

/** Another device may have everything, and send what waits. Should this one be used again, that waits for the user's word. */
export async function holdWhatWaits({
  scheduledMessages,
  messageOutbox,
}: Pick<Services, 'scheduledMessages' | 'messageOutbox'>): Promise<void> {
  const holding = [scheduledMessages.holdBack(), messageOutbox.holdBack()];
  await Promise.all(holding).catch((error) => console.warn('[QuorSync] not held back', error));
}

async function isSomebodyLeaving(): Promise<boolean> {
  const { pending = [] } = await navigator.locks.query();
  return pending.some(({ name, mode }) => name === LOCK && mode === 'exclusive');
}

export function createLeavingLife({ store, services }: App): Life {
  function follow() {
    const isAway = departure.get() !== 'here';
    services.session?.gateway.rest(isAway);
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
      .request(LOCK, { mode: 'shared', signal: ended }, async () => {
        // Whoever was packing has failed, or their page has ended.
        if (departure.get() === 'leaving' && !(await isSomebodyLeaving())) departure.set('here');
        await untilLeaving(ended);
        if (ended.aborted) return;
        // Behind whoever is leaving, who sees by it that this tab is awake.
        void share(ended);
        await services.stateSaver.save();
      })
      .catch((error) => void (ended.aborted || console.error('[QuorSync]', error)));

  return {
    start() {
      const life = new AbortController();
      follow();
      // The page may have ended before it could do so.
      if (departure.get() === 'left') void holdWhatWaits(services);
      const stop = departure.subscribe(follow);
      void share(life.signal);
      return [stop, () => life.abort()];
    },
  };
}
