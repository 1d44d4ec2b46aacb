/**
 * What was begun to a message goes by what that is now. An answer quotes it as all others will see it, and no word of one that was
 * unsent or has disappeared. Nobody can edit such a message: its new words are kept for another one.
 */
import type { App } from '../foundation/app';
import { messagesOf } from '../messaging/conversations';
import { findMessage } from '../messaging/messageReducers';
import { quoteOf } from '../messaging/quoteOf';
import { endEdit } from '../messaging/stored/drafts';

export function followBegun({ store }: Pick<App, 'store'>): () => void {
  let last = store.get().conversations;
  return store.subscribe(() => {
    const before = last;
    const state = store.get();
    const { conversations, composer } = state;
    last = conversations;
    const { did, replyTo, editing } = composer;
    const [old, messages] = [before, conversations].map((all) => messagesOf(all, did));
    if (old === messages) return;
    const isThere = (all = old) => all?.some(({ id, recalled }) => id === editing?.id && !recalled);
    if (editing && isThere() && !isThere(messages)) endEdit(store, 'keep');
    if (!replyTo) return;
    const name = { msgId: replyTo.id, author: replyTo.senderDid };
    const [was, is] = [old, messages].map((all) => findMessage(all!, name));
    if (was && was !== is) {
      const { text } = quoteOf(state, did, name, is);
      if (text !== replyTo.text) store.set('composer', { ...composer, replyTo: { ...replyTo, text } });
    }
  });
}
