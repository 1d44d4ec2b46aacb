/**
 * Only the leading tab can have a call or a meeting, because it alone receives the signals of the other side. So a tab takes the lead
 * before it calls. During a call, the call buttons of all other tabs lead to the tab with the call.
 */
import { createTabChannel, tellTabs } from '../device/tabChannel';
import type { App, Services } from '../foundation/app';
import { atMostEvery } from '../foundation/atMostEvery';
import { ErrorForUser } from '../foundation/ErrorForUser';
import { translate } from '../foundation/translate';
import { watch } from '../foundation/watch';
import { pauseOtherSound } from './mediaElements';
import { showCallOrMeeting } from './showCallOrMeeting';

const CALL_CHANNEL_BETWEEN_BROWSER_TABS = 'halvex-call-v1';
/** Limits how often a tab takes the lead back. Otherwise two tabs that both have a call would take the lead from each other without end. */
const MIN_INTERVAL_FOR_BECOMING_LEADING_TAB_AGAIN_MS = 10_000;

type Post = { isCalled: boolean } | 'ask' | 'show';

/** Tells the user that the call is in another tab, and makes that tab show it. A page cannot bring another tab to the front. */
export function leadToOtherTab({ toast }: Pick<Services, 'toast'>): void {
  tellTabs(CALL_CHANNEL_BETWEEN_BROWSER_TABS, 'show' satisfies Post);
  toast(translate('call.inOtherTab'));
}

type LeadDeps = { store: App['store']; services: Pick<Services, 'session'> };

/** Makes this tab the leading one. Resolves when it is logged in, or if it is offline. Rejects with a text for the user. */
export async function takeLead({ store, services }: LeadDeps): Promise<void> {
  const { session } = services;
  const { isCryptoLeader, gatewayStatus } = store.get();
  if (!isCryptoLeader && !(await session?.crypto.stealLeadership())) throw new ErrorForUser('call.noteNotReady');
  // An invitation to a call can only be sent after the login, and a tab that has just taken the lead logs in again.
  if (!isCryptoLeader || gatewayStatus === 'ok') await session?.gateway.waitForAuth();
}

export function shareCall({ store, services }: LeadDeps): () => void {
  const mayRetake = atMostEvery(MIN_INTERVAL_FOR_BECOMING_LEADING_TAB_AGAIN_MS, Date.now);
  const tabs = createTabChannel<Post>(CALL_CHANNEL_BETWEEN_BROWSER_TABS);
  const isCalled = () => Boolean(store.get().callUi || store.get().meetingUi);
  const tell = () => {
    if (store.get().isCryptoLeader) tabs.post({ isCalled: isCalled() });
  };
  const undo = [
    tabs.join((post) => {
      if (post === 'ask') return tell();
      if (post === 'show') return void (showCallOrMeeting(store, 'call') || showCallOrMeeting(store, 'meeting'));
      if (store.get().isCryptoLeader) return;
      store.set('isCallElsewhere', post.isCalled);
      if (post.isCalled) pauseOtherSound();
    }),
    watch(store, isCalled, tell),
    watch(
      store,
      (state) => state.isCryptoLeader,
      (leads) => {
        // This tab took the lead, so the call of the former leading tab has ended.
        if (leads) {
          store.set('isCallElsewhere', false);
          tell();
        } else if (isCalled() && mayRetake()) {
          // This tab got a call while another tab was taking the lead, so this tab takes the lead back.
          services.session?.crypto.stealLeadership().catch((error) => console.warn('[Call] lead not retaken', error));
        } else tabs.post('ask');
      },
    ),
  ];
  return () => {
    for (const stop of undo) stop();
    store.set('isCallElsewhere', false);
  };
}
