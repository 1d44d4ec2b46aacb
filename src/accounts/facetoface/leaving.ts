/** Makes sure that no tab takes mail from the gateway while the account leaves this device, nor afterwards. */
import type { App } from '../../foundation/app';
import { departure } from '../../foundation/departure';
import type { Life } from '../../foundation/features';

/** Each tab has a share of it while mail may arrive here, and whoever packs the account has it alone. */
const LOCK = 'halvex-mail-arrives';

/**
 * Does the work once everything that has arrived in any tab is stored, and nothing more can. Unless `departure` says "left" by then,
 * mail arrives again when it ends, be it with the page.
 */
export async function whileLeaving(work: () => Promise<void>): Promise<void> {
  const result = navigator.locks.request(LOCK, work);
  // Once this is answered the request stands in the queue, ahead of all tabs that are about to give up their share.
  await navigator.locks.query();
  departure.set('leaving');
  await result;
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
      const stop = departure.subscribe(follow);
      share(life.signal).catch((error) => life.signal.aborted || console.error('[QuorSync]', error));
      return [stop, () => life.abort()];
    },
  };
}
