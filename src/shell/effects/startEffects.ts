/**
 * What runs beside the screens from the first session on. Each is a small subscriber in a file of its own, which comes with the
 * session's script.
 */
import type { App } from '../../foundation/app';
import { askForNewPassword } from './askForNewPassword';
import { carryCalls } from './carryCalls';
import { clearUpGone } from './clearUpGone';
import { followBackNavigation } from './followBackNavigation';
import { followPresence } from './followPresence';
import { greet } from './greet';
import { keepAccountCopy } from './keepAccountCopy';
import { keepLists } from './keepLists';
import { listenForDeepLinks } from './listenForDeepLinks';
import { lockInBackground } from './lockInBackground';
import { lookForUpdates } from './lookForUpdates';
import { nameStrangers } from './nameStrangers';
import { noteForks } from './noteForks';
import { readWhenSeenAgain } from './readWhenSeenAgain';
import { remindOfBackup } from './remindOfBackup';
import { replaceTakenHandle } from './replaceTakenHandle';
import { sendScheduled } from './sendScheduled';
import { shareConnection } from './shareConnection';
import { shareTime } from './shareTime';
import { showUnreadCount } from './showUnreadCount';
import { sweepExpired } from './sweepExpired';
import { watch } from './watch';

const shareFiles = ({ services }: App) => services.fileTransfers.start();
const followMeetings = ({ services }: App) => services.meetings.start();

const whileRunning = [
  askForNewPassword,
  // Before anything takes messages away.
  clearUpGone,
  carryCalls,
  greet,
  listenForDeepLinks,
  followBackNavigation,
  followMeetings,
  followPresence,
  keepAccountCopy,
  keepLists,
  lockInBackground,
  nameStrangers,
  lookForUpdates,
  noteForks,
  readWhenSeenAgain,
  remindOfBackup,
  replaceTakenHandle,
  sendScheduled,
  shareConnection,
  shareFiles,
  shareTime,
  showUnreadCount,
  sweepExpired,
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
