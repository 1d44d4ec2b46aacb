/** Follows what other tabs do to the conversation that is open here: they send its draft, delete it, or store new messages. */
import type { App, AppState } from '../../foundation/app';
import { sameDid } from '../../foundation/did';
import { closeSheetsAbout } from '../../foundation/sheets';
import { findContact } from '../../messaging/contactList';
import { countUnread, messagesOf } from '../../messaging/conversations';
import { isBeingRead } from '../../messaging/isBeingRead';
import { emptyComposer } from '../../messaging/state';
import { followDrafts } from '../../messaging/stored/drafts';

/** Whether the open conversation got new unread messages. Older ones that the user marks as unread do not count. */
function hasMoreToRead(before: AppState, now: AppState): boolean {
  const { activeContactDid: did, conversations, storedStateLoaded } = now;
  if (conversations === before.conversations || !storedStateLoaded || !sameDid(before.activeContactDid, did))
    return false;
  const [old, messages] = [messagesOf(before.conversations, did), messagesOf(conversations, did)];
  if (countUnread(messages) <= countUnread(old)) return false;
  const known = new Set(old.map(({ id }) => id));
  return messages.some(({ id, isUnread }) => isUnread && !known.has(id));
}

export function followOpenThread({ store, services }: App): () => void {
  let last = store.get();
  return store.subscribe(() => {
    const before = last;
    last = store.get();
    const { drafts, contacts, inThread, activeContactDid } = last;
    if (drafts !== before.drafts) followDrafts(store, before.drafts);
    if (hasMoreToRead(before, last) && isBeingRead(last, activeContactDid)) {
      services.conversationActions.clearUnread(activeContactDid);
      services.unread.maybeSendReceiptForThread(activeContactDid);
    }
    if (contacts !== before.contacts)
      closeSheetsAbout(
        store,
        (did) => findContact(contacts, did) === undefined && findContact(before.contacts, did) !== undefined,
      );
    const isThere = (all: typeof contacts) => findContact(all, activeContactDid) !== undefined;
    if (!inThread || contacts === before.contacts || !isThere(before.contacts) || isThere(contacts)) return;
    // Empty the composer. Otherwise the typed text would become a draft of the deleted conversation.
    store.set('composer', emptyComposer);
    services.threads.exitThreadView();
  });
}
