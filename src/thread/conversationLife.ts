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
});
