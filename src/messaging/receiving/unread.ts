/** Counts unread messages. Also starts notifications for messages that arrive, and receipts for those that the user reads. */
import type { AppState, Services, Store } from '../../foundation/app';
import { includesDid, isAgentDid, isGroupDid, normalizeDid } from '../../foundation/did';
import type { ChatMessage, Did, MessageId } from '../../foundation/records';
import { messageContent } from '../../protocol/messageContent';
import { findContact, updateContact } from '../contactList';
import { countUnread, markRead, markUnread, messagesOf } from '../conversations';
import { isBeingRead } from '../isBeingRead';
import { sharedIdOf } from '../messageReducers';
import { seenRows } from './storedReceipts';

export type UnreadOptions = {
  /** The message's id in its conversation. */
  id: MessageId;
  /** The members whom a group message mentions. If there are any, only these members are notified. */
  mentions?: readonly Did[];
};

export const unreadOptions = (message: ChatMessage): UnreadOptions => ({
  id: message.id,
  mentions: messageContent(message).mentions,
});

/**
 * Finds the newest message of each person. That is not always the last one in the conversation, because a message that waited for a long
 * time stands below newer ones.
 */
function newestOf(messages: readonly ChatMessage[], did: Did): ReadonlyMap<Did, MessageId> {
  const [isGroup, newest] = [isGroupDid(did), new Map<Did, MessageId>()];
  for (const message of messages.toReversed()) {
    const sender = isGroup ? normalizeDid(message.senderDid) : did;
    const id = sharedIdOf(message);
    if (message.isSelf || !message.senderDid || id <= (newest.get(sender) ?? 0)) continue;
    // Skip answers of the assistant: a receipt for one would also cover earlier messages of the friend that have not arrived yet.
    if (isAgentDid(message.senderDid)) continue;
    if (!messageContent(message).control && !message.isSystem) newest.set(sender, id);
  }
  return newest;
}

export type Unread = ReturnType<typeof createUnread>;

declare module '../../foundation/app' {
  interface Services {
    unread: Unread;
  }
}

type Deps = {
  store: Store;
  services: Pick<Services, 'otherTabs' | 'receipts' | 'stateSaver' | 'offlineCatchUp'> & {
    /** `arrived` shows a notification for a message, and `seen` removes the notifications of a conversation. */
    incoming: { arrived(did: Did, news: { id: MessageId; isMentioned?: boolean }): void; seen(did: Did): void };
  };
  isVisible?(): boolean;
};

export function createUnread({ store, services, isVisible = () => !globalThis.document?.hidden }: Deps) {
  const isRead = (did: Did) => isBeingRead(store.get(), did, isVisible());

  /**
   * Messages that arrived while the user had their conversation open in this tab. The other tabs count them as unread until this tab
   * tells them.
   */
  const cameIntoView = new Map<Did, MessageId[]>();

  /** Notes in local storage that these messages were read, because the page may be closed before the conversation is stored. */
  function keepSeen(did: Did, ids: readonly MessageId[]) {
    const key = normalizeDid(did);
    seenRows.add(key, ids);
    services.stateSaver.onSaved(() => seenRows.remove(key, ids));
  }

  return {
    /**
     * Begins to update the number of unread messages whenever messages change. The numbers are not stored, because they can be counted
     * again. Returns a function that ends this.
     */
    start(): () => void {
      let counted: Partial<Pick<AppState, 'conversations' | 'contacts'>> = {};
      const count = () => {
        const { conversations, contacts, unreadByDid } = store.get();
        if (conversations === counted.conversations && contacts === counted.contacts) return;
        counted = { conversations, contacts };
        const marked = contacts.flatMap(({ did, isUnread }) => (isUnread ? [[normalizeDid(did), 1] as const] : []));
        const counts = Object.entries(conversations).map(([did, messages]) => [did, countUnread(messages)] as const);
        const unread = Object.entries(Object.fromEntries([...marked, ...counts.filter(([, number]) => number)]));
        const isSame =
          unread.length === Object.keys(unreadByDid).length && unread.every(([did, n]) => unreadByDid[did] === n);
        if (!isSame) store.set('unreadByDid', Object.fromEntries(unread));
      };
      count();
      return store.subscribe(count);
    },

    /**
     * To be called once for each message that arrives. Counts it as unread and notifies the user, unless the user has its conversation
     * open.
     */
    bumpUnread(did: Did, { id, mentions }: UnreadOptions): void {
      const key = normalizeDid(did);
      if (!key) return;
      services.offlineCatchUp.countMessage(id);
      const isNews = !isRead(key);
      if (!isNews) {
        const others = cameIntoView.get(key);
        if (others) others.push(id);
        else cameIntoView.set(key, [id]);
      } else {
        store.set('contacts', (contacts) =>
          updateContact(contacts, key, (contact) => (contact.archived ? { ...contact, archived: false } : contact)),
        );
        store.set('conversations', (all) => markUnread(all, key, id));
      }
      const isMentioned = includesDid(mentions, store.get().myIdentity?.did ?? '');
      if (isNews && (!mentions?.length || isMentioned)) services.incoming.arrived(key, { id, isMentioned });
    },

    /** Marks a conversation as read, here and in the other tabs. */
    clear(did: Did): void {
      const { conversations, contacts } = store.get();
      if (findContact(contacts, did)?.isUnread)
        store.set('contacts', (all) => updateContact(all, did, (contact) => ({ ...contact, isUnread: undefined })));
      const unread = messagesOf(conversations, did).flatMap(({ isUnread, id }) => (isUnread ? [id] : []));
      if (!unread.length) return;
      store.set('conversations', markRead(conversations, did));
      services.incoming.seen(did);
      services.otherTabs.postRead(did, unread);
      keepSeen(did, unread);
    },

    /**
     * To be called after the stored conversations were loaded. Marks messages as read if the user has read them on an earlier page, which
     * was closed before it could store that.
     */
    clearSeen(): void {
      for (const [did, ids] of seenRows.all()) {
        store.set('conversations', (all) => markRead(all, did, new Set(ids)));
        services.stateSaver.onSaved(() => seenRows.remove(did, ids));
      }
    },

    /** To be called when the user has read these messages in another tab. Marks them as read in this tab, too. */
    readElsewhere(did: Did, ids: readonly MessageId[]): void {
      const seen = new Set(ids);
      store.set('conversations', (all) => markRead(all, did, seen));
      const rows = messagesOf(store.get().conversations, did).filter(({ id }) => seen.has(id));
      services.receipts.readElsewhere(newestOf(rows, did), isGroupDid(did) ? did : undefined);
    },

    /** Sends "read" receipts for this conversation, if the user has it open and can see it. */
    maybeSendReceiptForThread(did: Did, messages = messagesOf(store.get().conversations, did)): void {
      if (!isRead(did)) return;
      services.incoming.seen(did);
      const seen = cameIntoView.get(normalizeDid(did));
      if (seen) {
        cameIntoView.delete(normalizeDid(did));
        services.otherTabs.postRead(did, seen);
        // This tab also notes in local storage that these messages were read: the leading tab may store them as unread, and be closed
        // before it is told.
        if (!store.get().isCryptoLeader) keepSeen(did, seen);
      }
      // If a stranger has added the user to a group, its members get no receipts before the user has written there.
      const isGroup = isGroupDid(did);
      if (isGroup && findContact(store.get().contacts, did)?.unconfirmed) return;
      services.receipts.readAll(newestOf(messages, did), isGroup ? did : undefined);
    },
  };
}
