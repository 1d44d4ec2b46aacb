/**
 * An answer that was begun shows what it answers as that is now: all others will see it so. When the message is gone it ends, or it
 * would quote it.
 */
import type { App } from '../foundation/app';
import { messagesOf } from '../messaging/conversations';
import { findMessage } from '../messaging/messageReducers';
import { plainTextOf } from '../protocol/messageContent';

export function followAnswered({ store }: Pick<App, 'store'>): () => void {
  let last = store.get().conversations;
  return store.subscribe(() => {
    const before = last;
    const { conversations, composer } = store.get();
    last = conversations;
    const { did, replyTo } = composer;
    if (!replyTo || before === conversations) return;
    const [was, is] = [before, conversations].map((all) =>
      findMessage(messagesOf(all, did), { msgId: replyTo.id, author: replyTo.senderDid }),
    );
    if (!was || was === is) return;
    if (!is || is.recalled) store.set('composer', { ...composer, replyTo: null });
    else if (is.text !== was.text)
      store.set('composer', { ...composer, replyTo: { ...replyTo, text: plainTextOf(is) ?? replyTo.text } });
  });
}
