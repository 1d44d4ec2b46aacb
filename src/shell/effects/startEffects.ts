/**
 * What the shell itself does beside the screens from the first session on. Each is a small subscriber in a file of its own, which
 * comes with the session's script. Features do theirs in their `life`.
 */
import type { App } from '../../foundation/app';
import { watch } from '../../foundation/watch';
import { askBeforeLeaving } from './askBeforeLeaving';
import { askForPassword } from './askForPassword';
import { followBackNavigation } from './followBackNavigation';
import { followDisk } from './followDisk';
import { followOpenThread } from './followOpenThread';
import { followPresence } from './followPresence';
import { followUpgrade } from './followUpgrade';
import { keepAccountCopy } from './keepAccountCopy';
import { keepLists } from './keepLists';
import { listenForDeepLinks } from './listenForDeepLinks';
import { lockInBackground } from './lockInBackground';
import { readWhenSeenAgain } from './readWhenSeenAgain';
import { sayWhatIsMissing } from './sayWhatIsMissing';
import { shareConnection } from './shareConnection';
import { shareTime } from './shareTime';
import { showUnreadCount } from './showUnreadCount';

const whileRunning = [
  askBeforeLeaving,
  askForPassword,
  listenForDeepLinks,
  followBackNavigation,
  followOpenThread,
  followDisk,
  followPresence,
  followUpgrade,
  keepAccountCopy,
  keepLists,
  lockInBackground,
  readWhenSeenAgain,
  sayWhatIsMissing,
  shareConnection,
  shareTime,
  showUnreadCount,
];

/** They begin once stored state is there, so that none of them writes an empty list over a full one. */
export function startEffects(app: App): void {
  let undo: (() => void)[] = [];
  watch(
    app.store,
    (state) => state.storedStateLoaded,
    (isLoaded) => {
      for (const stop of undo) stop();
      undo = isLoaded ? whileRunning.map((start) => start(app)) : [];
    },
  );
}
