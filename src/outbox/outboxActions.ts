/** What the user decides about messages that wait. */
import type { App } from '../foundation/app';
import { setOutgoingStatus } from '../messaging/conversations';
import type { WaitingMessage } from '../messaging/selectWaiting';
import { messageContent } from '../protocol/messageContent';

export const createOutboxActions = ({ store, services }: App) => ({
  /** Without waiting for the pause that follows a failed attempt. */
  async retry(waiting: readonly WaitingMessage[]): Promise<void> {
    for (const { message } of waiting) await services.messageOutbox.resetAttempts(message.id);
    void services.mediaOutbox.flush();
    await services.messageOutbox.flush();
  },

  /** They never leave by themselves. Their rows stay, from which the user can send them after all. */
  async discard(waiting: readonly WaitingMessage[]): Promise<void> {
    for (const { did, message } of waiting) {
      if (messageContent(message).pendingMedia) await services.mediaOutbox.giveUp(did, message.id);
      else await services.messageOutbox.takeBack(message.id);
      store.set('conversations', (all) => setOutgoingStatus(all, did, message.id, 'failed'));
    }
  },
});
