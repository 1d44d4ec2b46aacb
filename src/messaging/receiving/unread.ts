/** What a message that has just arrived does to the rest of the app: counts, signs and receipts. */
import { Haptics } from '../../device/haptics';
import type { Services, Store } from '../../foundation/app';
import { normalizeDid } from '../../foundation/did';
import type { ChatMessage, Did, MessageId } from '../../foundation/records';
import { messageContent } from '../../protocol/messageContent';
import { findContact, updateContact } from '../contactList';
import { messagesOf, removeDidEntry } from '../conversations';
import { isBeingRead } from '../isBeingRead';
import { sharedIdOf } from '../messageReducers';
import { unreadCountFor } from '../stored/historyStore';

/** What has just arrived is drawn first. */
export const RECEIPT_DELAY_MS = 120;

/** A night's mail makes itself felt a few times, not a thousand. */
const SIGN_PAUSE_MS = 300;

export type UnreadOptions = {
  id?: MessageId;
  isGroup?: boolean;
  isMentioned?: boolean;
  /** The message is meant for particular members of the group. */
  hasSpecificMentions?: boolean;
};

export type Unread = ReturnType<typeof createUnread>;

declare module '../../foundation/app' {
  interface Services {
    unread: Unread;
  }
}

type Deps = {
  store: Store;
  services: Pick<Services, 'otherTabs' | 'peerSignals' | 'offlineCatchUp'>;
  isVisible?(): boolean;
};

export function createUnread({ store, services, isVisible = () => !globalThis.document?.hidden }: Deps) {
  let signedAt = Number.NEGATIVE_INFINITY;

  function sign() {
    const now = performance.now();
    if (now - signedAt < SIGN_PAUSE_MS) return;
    signedAt = now;
    Haptics.light();
  }

  const isRead = (did: Did) => isBeingRead(store.get(), did, isVisible());

  return {
    /** Once per message that came in. */
    bumpUnread(did: Did, { id, isGroup, isMentioned, hasSpecificMentions }: UnreadOptions = {}): void {
      const key = normalizeDid(did);
      if (!key) return;
      services.offlineCatchUp.countMessage(id ?? 0);
      const isNews = !isRead(key);
      if (isNews) {
        store.set('contacts', (contacts) =>
          updateContact(contacts, key, (contact) => (contact.archived ? { ...contact, archived: false } : contact)),
        );
        store.set('unreadByDid', (unread) => ({ ...unread, [key]: unreadCountFor(unread, key) + 1 }));
      }
      const isForOthers = isGroup && hasSpecificMentions && !isMentioned;
      const isMuted = findContact(store.get().contacts, key)?.muted;
      if (isNews && !isForOthers && (!isMuted || isMentioned)) sign();
    },

    /** Every tab counts what comes in, and the user reads in one. */
    readElsewhere(did: Did): void {
      store.set('unreadByDid', (unread) => removeDidEntry(unread, did));
    },

    /** Tells the senders how far the open conversation was read. Nothing leaves while nobody can see it. */
    maybeSendReceiptForThread(did: Did, messages = messagesOf(store.get().conversations, did)): void {
      if (!isRead(did)) return;
      services.otherTabs.postRead(did);
      const isGroup = did.includes(':group:') || findContact(store.get().contacts, did)?.isGroup;
      const newest = new Map<Did, MessageId>();
      for (let i = messages.length - 1; i >= 0; i--) {
        const message = messages[i] as ChatMessage;
        if (message.isSelf || message.isSystem || !message.senderDid || messageContent(message).control) continue;
        const sender = isGroup ? normalizeDid(message.senderDid) : did;
        if (!newest.has(sender)) newest.set(sender, sharedIdOf(message));
        if (!isGroup) break;
      }
      for (const [sender, upTo] of newest)
        void services.peerSignals.sendReadReceipt(sender, upTo, isGroup ? did : undefined);
    },
  };
}
