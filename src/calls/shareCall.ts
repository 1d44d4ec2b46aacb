/**
 * Only the leading tab can have a call or a meeting, since it alone hears the other side. So a tab takes the lead before it calls. While
 * a call lasts, the other tabs know of it, and their buttons lead there.
 */
import { createTabChannel, tellTabs } from '../device/tabChannel';
import type { App, Services } from '../foundation/app';
import { atMostEvery } from '../foundation/atMostEvery';
import { ErrorForUser } from '../foundation/ErrorForUser';
import { translate } from '../foundation/translate';
import { watch } from '../foundation/watch';
import { pauseOtherSound } from './mediaElements';
import { showAgain } from './showAgain';

const CHANNEL_NAME = 'halvex-call-v1';
/** Two tabs with a call each would otherwise take the lead from one another without end. */
const RETAKE_EVERY_MS = 10_000;

type Post = { isCalled: boolean } | 'ask' | 'show';

/** No page can bring another one to the front, but the user finds the call there when they come. */
export function leadToOtherTab({ toast }: Pick<Services, 'toast'>): void {
  tellTabs(CHANNEL_NAME, 'show' satisfies Post);
  toast(translate('call.inOtherTab'));
}

type LeadDeps = { store: App['store']; services: Pick<Services, 'session'> };

/** Resolves once this tab leads and is logged in, or has no connection. Fails with a text for the user. */
export async function takeLead({ store, services }: LeadDeps): Promise<void> {
  const { session } = services;
  const { isCryptoLeader, gatewayStatus } = store.get();
  if (!isCryptoLeader && !(await session?.crypto.stealLeadership())) throw new ErrorForUser('call.noteNotReady');
  // A tab that has just taken the lead logs in again, and an invitation fails without a login.
  if (!isCryptoLeader || gatewayStatus === 'ok') await session?.gateway.waitForAuth();
}

export function shareCall({ store, services }: LeadDeps): () => void {
  const mayRetake = atMostEvery(RETAKE_EVERY_MS, Date.now);
  const tabs = createTabChannel<Post>(CHANNEL_NAME);
  const isCalled = () => Boolean(store.get().callUi || store.get().meetingUi);
  const tell = () => {
    if (store.get().isCryptoLeader) tabs.post({ isCalled: isCalled() });
  };
  const undo = [
    tabs.join((post) => {
      if (post === 'ask') return tell();
      if (post === 'show') return void (showAgain(store, 'call') || showAgain(store, 'meeting'));
      if (store.get().isCryptoLeader) return;
      store.set('isCallElsewhere', post.isCalled);
      if (post.isCalled) pauseOtherSound();
    }),
    watch(store, isCalled, tell),
    watch(
      store,
      (state) => state.isCryptoLeader,
      (leads) => {
        // Whatever the former one had has ended with it.
        if (leads) {
          store.set('isCallElsewhere', false);
          tell();
        } else if (isCalled() && mayRetake()) {
          // It rang while another tab was taking the lead.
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
