/**
 * The effects of the shell: small subscribers that run in the background while an account is open, each in a file of its own.
 * Features have theirs in `life`.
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
import { markReadWhenVisible } from './markReadWhenVisible';
import { shareConnection } from './shareConnection';
import { shareTime } from './shareTime';
import { showUnreadCount } from './showUnreadCount';
import { warnOfMissingChats } from './warnOfMissingChats';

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
  markReadWhenVisible,
  warnOfMissingChats,
  shareConnection,
  shareTime,
  showUnreadCount,
];

/** Effects start after the stored state has loaded. Otherwise one of them could replace a stored list by an empty one. */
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
