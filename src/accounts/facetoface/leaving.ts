/** Makes sure that no tab takes mail from the gateway while the account leaves this device, nor afterwards. */
import type { App, Services } from '../../foundation/app';
import { departure } from '../../foundation/departure';
import { ErrorForUser } from '../../foundation/ErrorForUser';
import type { Life } from '../../foundation/features';
import { translate } from '../../foundation/translate';

/** Each tab has a share of it while mail may arrive here, and whoever packs the account has it alone. */
const LOCK = 'halvex-mail-arrives';

/** A tab that has not given up its share by then never will: the browser has frozen it. */
const MOST_WAITING_MS = 4_000;

/**
 * Does the work once everything that has arrived in any tab is stored, and nothing more can. Unless `departure` says "left" by then,
 * mail arrives again when it ends, be it with the page. Fails where another tab does not answer.
 */
export async function whileLeaving(work: () => Promise<void>): Promise<void> {
  const waiting = new AbortController();
  const limit = setTimeout(() => {
    departure.set('here');
    waiting.abort(new ErrorForUser('quorSync.frozenTab'));
  }, MOST_WAITING_MS);
  const result = navigator.locks.request(LOCK, { signal: waiting.signal }, () => {
    clearTimeout(limit);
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
  const holding = [scheduledMessages.holdBack(translate('quorSync.leftTitle')), messageOutbox.holdBack()];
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

  async function share(ended: AbortSignal) {
    while (!ended.aborted)
      await navigator.locks.request(LOCK, { mode: 'shared', signal: ended }, async () => {
        // Whoever was packing has failed, or their page has ended.
        if (departure.get() === 'leaving' && !(await isSomebodyLeaving())) departure.set('here');
        await untilLeaving(ended);
        if (!ended.aborted) await services.stateSaver.save();
      });
  }

  return {
    start() {
      const life = new AbortController();
      follow();
      // The page may have ended before it could do so.
      if (departure.get() === 'left') void holdWhatWaits(services);
      const stop = departure.subscribe(follow);
      share(life.signal).catch((error) => life.signal.aborted || console.error('[QuorSync]', error));
      return [stop, () => life.abort()];
    },
  };
}
