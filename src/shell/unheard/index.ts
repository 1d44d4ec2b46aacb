/** Lists what other people have not received yet. The user sees this list before they sign out or move to another gateway. */
import { kv } from '../../device/kv';
import type { App } from '../../foundation/app';
import { addTexts } from '../../foundation/texts/catalogs';
import { getLocale, translate } from '../../foundation/translate';
import { isConnected } from '../../messaging/session';
import { raceWithTimeout } from '../../vault/clearAccount';
import type { unheardTexts } from './texts';

declare module '../../foundation/texts/catalogs' {
  interface FeatureTexts {
    unheard: typeof unheardTexts;
  }
}

export type Unheard = {
  /** Lists what other people have not received yet, such as "2 messages, 1 edited message". Empty if they have received everything. */
  list(): Promise<string>;
  /**
   * Returns a warning that the things in `list` will be lost. If making the list takes longer than a few seconds, the warning comes without
   * it.
   */
  warning(): Promise<string>;
};

declare module '../../foundation/app' {
  interface Services {
    unheard: Unheard;
  }
}

/** The user's latest changes may be delivered in a moment. So wait this long before listing them as undelivered. */
const MAX_WAIT_FOR_SENDING_BEFORE_LISTING_OUTBOX_MS = 600;
const SENDING_CHECK_INTERVAL_BEFORE_LISTING_OUTBOX_MS = 100;
/**
 * If it takes longer than this to list the undelivered messages, signing out goes on without the list. The code that makes the list may
 * have to be loaded over a dead connection.
 */
const MAX_SIGN_OUT_DELAY_TO_LIST_OUTBOX_MS = 4_000;

export function createUnheard({ store, services }: App): Unheard {
  async function list(): Promise<string> {
    const [{ findUnheard }, { unheardTexts }] = await Promise.all([import('./findUnheard'), import('./texts')]);
    addTexts({ unheard: unheardTexts });
    let found = await findUnheard(kv);
    const until = performance.now() + MAX_WAIT_FOR_SENDING_BEFORE_LISTING_OUTBOX_MS;
    while (found.size && isConnected(store.get(), services.session) && performance.now() < until) {
      await new Promise((done) => setTimeout(done, SENDING_CHECK_INTERVAL_BEFORE_LISTING_OUTBOX_MS));
      found = await findUnheard(kv);
    }
    const named = (Object.keys(unheardTexts) as (keyof typeof unheardTexts)[]).filter((one) => one !== 'lost');
    const parts = named.flatMap((one) => (found.has(one) ? translate(`unheard.${one}`, { n: found.get(one) }) : []));
    return parts.join(getLocale() === 'en' ? ', ' : '、');
  }
  return {
    list,
    async warning() {
      const found = await raceWithTimeout(list(), MAX_SIGN_OUT_DELAY_TO_LIST_OUTBOX_MS);
      if (found === undefined) return translate('common.maybeUnheard');
      return found && translate('unheard.lost', { list: found });
    },
  };
}
