/**
 * When messages are removed while the user has selected them, they are no longer selected. When the user was editing a removed message, the
 * new text becomes a draft.
 */
import type { App } from '../foundation/app';
import type { Did, MessageId } from '../foundation/records';
import { messagesOf } from '../messaging/conversations';
import { endEdit } from '../messaging/stored/drafts';

export function unselectRemovedMessages({ store }: Pick<App, 'store'>): () => void {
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
    if (left && left.length < selection.msgIds.size)
      store.set('selection', left.length ? { ...selection, msgIds: new Set(left) } : null);
    if (composer.editing && isGone(composer.did, composer.editing.id)) endEdit(store, 'keep');
  });
}
