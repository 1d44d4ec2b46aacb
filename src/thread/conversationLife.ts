/** Removes disappearing messages when their time is over, and deletes the files of all messages that are removed. */
import type { App } from '../foundation/app';
import type { Life } from '../foundation/features';
import { cleanUpRemovedMessages } from './cleanUpRemovedMessages';
import { sweepExpired } from './sweepExpired';
import { unselectRemovedMessages } from './unselectRemovedMessages';

export const conversationLife = (app: App): Life => ({
  // `cleanUpRemovedMessages` has to start before `sweepExpired`, which begins by removing the messages that expired while the app was
  // closed. Otherwise their files would stay on the device.
  start: () => [cleanUpRemovedMessages(app), unselectRemovedMessages(app), sweepExpired(app)],
  // The former leading tab may have been closed after it had stored new messages as unread, and before it could store that the user had
  // read them. So mark them as read once this tab has loaded them.
  lead: () => void app.services.stateSaver.save().then(app.services.unread.clearSeen),
});
