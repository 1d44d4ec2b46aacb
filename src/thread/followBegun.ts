/**
 * What was begun with a message goes by what that is now. An answer quotes it as all others will see it, and no word of one that was
 * unsent or has disappeared. Nobody can edit such a message, so the new words are kept for another one; and it is no longer selected.
 */
import type { App } from '../foundation/app';
import type { Did, MessageId } from '../foundation/records';
import { messagesOf } from '../messaging/conversations';
import { findMessage } from '../messaging/messageReducers';
import { quoteOf } from '../messaging/quoteOf';
import { endEdit } from '../messaging/stored/drafts';

export function followBegun({ store }: Pick<App, 'store'>): () => void {
  let last = store.get().conversations;
  return store.subscribe(() => {
    const before = last;
    const { conversations, selection, composer } = store.get();
    last = conversations;
    if (conversations === before) return;
    const isThere = (all: typeof conversations, did: Did, msgId: MessageId) =>
      messagesOf(all, did).some(({ id, recalled }) => id === msgId && !recalled);
    const isGone = (did: Did, id: MessageId) => isThere(before, did, id) && !isThere(conversations, did, id);

    const left = selection && [...selection.msgIds].filter((id) => !isGone(selection.did, id));
    if (left && left.length < selection.msgIds.size) store.set('selection', { ...selection, msgIds: new Set(left) });

    const { did, replyTo, editing } = composer;
    if (editing && isGone(did, editing.id)) endEdit(store, 'keep');
    if (!replyTo) return;
    const name = { msgId: replyTo.id, author: replyTo.senderDid };
    const [was, is] = [before, conversations].map((all) => findMessage(messagesOf(all, did), name));
    if (!was || was === is) return;
    const { text } = quoteOf(store.get(), did, name, is);
    if (text !== replyTo.text) store.set('composer', { ...composer, replyTo: { ...replyTo, text } });
  });
}
