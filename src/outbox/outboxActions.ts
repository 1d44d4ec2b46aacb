/** What the user can do with messages that wait to be sent: send them now, or cancel them. */
import type { App } from '../foundation/app';
import { setOutgoingStatus } from '../messaging/conversations';
import type { WaitingMessage } from '../messaging/selectWaitingCount';
import { messageContent } from '../protocol/messageContent';

export const createOutboxActions = ({ store, services }: App) => ({
  /** Sends these messages now, without waiting for the pause that follows a failed attempt. */
  async retry(waiting: readonly WaitingMessage[]): Promise<void> {
    for (const { message } of waiting) await services.messageOutbox.resetAttempts(message.id);
    void services.mediaOutbox.flush();
    await services.messageOutbox.flush();
  },

  /**
   * Removes messages from the outbox, so that the app does not send them. They stay in their conversation as failed messages, and the user
   * can send them again from there.
   */
  async discard(waiting: readonly WaitingMessage[]): Promise<void> {
    for (const { did, message } of waiting) {
      if (messageContent(message).pendingMedia) await services.mediaOutbox.giveUp(did, message.id);
      else await services.messageOutbox.takeBack(message.id);
      store.set('conversations', (all) => setOutgoingStatus(all, did, message.id, 'failed'));
    }
  },
});
