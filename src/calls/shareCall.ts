/** Only the tab that has the connection can have a call or a meeting. The others know of it, and their buttons lead there. */
import { createTabChannel, tellTabs } from '../device/tabChannel';
import type { App, Services } from '../foundation/app';
import { translate } from '../foundation/translate';
import { watch } from '../foundation/watch';
import { pauseOtherSound } from './mediaElements';
import { showAgain } from './showAgain';

const CHANNEL_NAME = 'halvex-call-v1';

type Post = { isCalled: boolean } | 'ask' | 'show';

/** No page can bring another one to the front, but the user finds the call there when they come. */
export function leadToOtherTab({ toast }: Pick<Services, 'toast'>): void {
  tellTabs(CHANNEL_NAME, 'show' satisfies Post);
  toast(translate('call.inOtherTab'));
}

export function shareCall({ store }: Pick<App, 'store'>): () => void {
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
        if (leads) store.set('isCallElsewhere', false);
        else tabs.post('ask');
      },
    ),
  ];
  return () => {
    for (const stop of undo) stop();
    store.set('isCallElsewhere', false);
  };
}
