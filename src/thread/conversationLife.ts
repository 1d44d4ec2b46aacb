/** Removes disappearing messages when they expire, and cleans up after all messages that are removed. */
import type { App } from '../foundation/app';
import type { Life } from '../foundation/features';
import { cleanUpRemovedMessages } from './cleanUpRemovedMessages';
import { sweepExpired } from './sweepExpired';
import { unselectRemovedMessages } from './unselectRemovedMessages';

export const conversationLife = (app: App): Life => ({
  // The cleanup subscribes first, so that it also sees the messages that expired while the app was closed.
  start: () => [cleanUpRemovedMessages(app), unselectRemovedMessages(app), sweepExpired(app)],
});
