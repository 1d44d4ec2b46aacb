/**
 * Only the leading tab receives messages, and tells the other tabs about them immediately. All tabs tell each other which messages the user
 * has read. These broadcasts are faster than the disk, from which each tab later reads what the others have stored.
 */

import { createTabChannel } from '../../device/tabChannel';
import type { Store } from '../../foundation/app';
import { isGroupDid, isPersonDid } from '../../foundation/did';
import { didFallbackName } from '../../foundation/displayNames';
import { hasExpired } from '../../foundation/expiry';
import type { ExtensionPoints } from '../../foundation/features';
import type { ChatMessage, Did, MessageId } from '../../foundation/records';
import { parsePeerControl } from '../../protocol/controlMessage';
import { batchPerScreenFrame } from '../batchPerScreenFrame';
import { findContact } from '../contactList';
import { BLOCKLIST_KEY, loadBlocklist } from '../contacts/blocklist';
import { FRIEND_REQUESTS_KEY, loadFriendRequests } from '../contacts/friendRequests';
import { addUnconfirmed } from '../contacts/isConfirmedPeer';
import { applyControl, type SignalTarget } from '../controlKinds';
import { updateMessages } from '../conversations';
import { placeRows, type ThreadRow, withoutReplaced } from '../placeMessages';
import { PROFILE_KEY, ProfileStore } from '../stored/profileStore';
import type { Receipts } from './receipts';
import { RECEIPTS_TO_OTHERS_STORAGE_KEY_PREFIX } from './storedReceipts';
import { type UnreadOptions, unreadOptions } from './unread';

/** The broadcast channel by which tabs tell each other of new and changed messages. */
export const INBOX_CHANNEL_NAME = 'halvex-inbox-v1';

export type InboxBroadcast = {
  type: 'inbox_msg';
  threadId: Did;
  /** A message as it was added to the conversation. For a signal, a system message that contains the signal as its text. */
  message: ChatMessage;
  /** The person who wrote the message. The leading tab has added this person to its contacts, and the other tabs do the same. */
  ensureContact?: { did: Did; name: string };
};

/**
 * Tells the other tabs which messages the user has read. Lists the ids of all of them, because a message with a lower id may arrive later
 * and still be unread.
 */
type ReadBroadcast = { type: 'inbox_read'; threadId: Did; ids: readonly MessageId[] };

type Broadcast = InboxBroadcast | ReadBroadcast;

type Deps = {
  store: Store;
  services: SignalTarget['services'] & {
    features: Pick<ExtensionPoints, 'inbound'>;
    receipts: Pick<Receipts, 'send'>;
    profilePhoto: { sendWaiting(): Promise<void> };
    unread: {
      bumpUnread(did: Did, options: UnreadOptions): void;
      maybeSendReceiptForThread(did: Did): void;
      readElsewhere(did: Did, ids: readonly MessageId[]): void;
    };
  };
  now(): number;
};

export function createOtherTabs({ store, services, now }: Deps) {
  const tabs = createTabChannel<Broadcast | null>(INBOX_CHANNEL_NAME);
  /** Broadcasts that wait until the stored conversations are loaded, because they may refer to messages there. */
  const heard: Broadcast[] = [];

  const showRows = batchPerScreenFrame<ThreadRow>((rows) => {
    const { unread } = services;
    store.together(() => {
      for (const { threadDid, message } of rows)
        store.set('conversations', (all) =>
          updateMessages(all, threadDid, (thread) => withoutReplaced(thread, [message])),
        );
      for (const { threadDid, message } of placeRows(store, rows))
        if (!message.isSelf) unread.bumpUnread(threadDid, unreadOptions(message));
    });
    // Send "read" receipts if the user is reading these conversations in this tab, because the leading tab does not know that.
    for (const did of new Set(rows.map(({ threadDid }) => threadDid))) unread.maybeSendReceiptForThread(did);
  });

  function apply({ threadId, message, ensureContact }: InboxBroadcast) {
    if (ensureContact) store.set('contacts', (all) => addUnconfirmed(all, ensureContact.did, ensureContact.name));
    const control = parsePeerControl(message.text);
    if (control && control.kind !== 'refused') {
      showRows.flush();
      const { senderDid: actorDid, isSelf, id: rowId } = message;
      applyControl(control, { threadDid: threadId, actorDid, isSelf, rowId }, { store, services });
    } else if (!services.features.inbound.groupPosted?.(threadId, message) && !hasExpired(message, now()))
      showRows.add({ threadDid: threadId, message });
  }

  function takeHeard() {
    if (!store.get().storedStateLoaded) return;
    for (const broadcast of heard.splice(0)) {
      if (broadcast.type === 'inbox_msg') apply(broadcast);
      else {
        showRows.flush();
        services.unread.readElsewhere(broadcast.threadId, broadcast.ids);
      }
    }
  }

  return {
    post(threadId: Did, message: ChatMessage): void {
      const { senderDid: did, isSelf, isSystem, groupId } = message;
      // People who only send signals are not added to the contacts: they may be members of a shared group who never wrote to the user.
      const isFromPerson = !isSelf && !isSystem && !groupId && !isGroupDid(threadId) && isPersonDid(did);
      const name = findContact(store.get().contacts, did)?.name;
      const ensureContact = isFromPerson ? { did, name: name ?? didFallbackName(did) } : undefined;
      tabs.post({ type: 'inbox_msg', threadId, message, ensureContact });
    },

    postRead(threadId: Did, ids: readonly MessageId[]): void {
      tabs.post({ type: 'inbox_read', threadId, ids });
    },

    /**
     * Begins to exchange broadcasts with the other tabs. To be called before stored state is read, because broadcasts that come meanwhile
     * would be missed. Returns a function that ends this.
     */
    start(): () => void {
      const leave = tabs.join((told) => {
        const isNews = told?.type === 'inbox_read' || (told?.type === 'inbox_msg' && !store.get().isCryptoLeader);
        if (isNews) heard.push(told);
        takeHeard();
      });
      const stopWaiting = store.subscribe(takeHeard);
      let isOpen = true;
      /** Reads the blocklist or the friend requests again, if another tab has changed them in local storage. */
      const takeLists = (key: string | null) => {
        if (isOpen && key === BLOCKLIST_KEY) store.set('blockedPeers', loadBlocklist());
        if (isOpen && key === FRIEND_REQUESTS_KEY) store.set('friendReqs', loadFriendRequests());
      };
      const whenStored = ({ key }: StorageEvent) => {
        // Wait a moment before reading the blocklist and the friend requests again: if the other tab has overwritten changes that this tab
        // made, this tab first stores them again.
        setTimeout(takeLists, 0, key);
        if (key?.startsWith(RECEIPTS_TO_OTHERS_STORAGE_KEY_PREFIX)) void services.receipts.send();
        if (key !== PROFILE_KEY) return;
        const { nickname, avatarRef } = ProfileStore.load();
        if (nickname) store.set('myIdentity', (me) => me && { ...me, nickname });
        if (!avatarRef || avatarRef.cid === store.get().myAvatarPhoto?.cid) return;
        store.set('myAvatarPhoto', avatarRef);
        void services.profilePhoto.sendWaiting();
      };
      globalThis.addEventListener?.('storage', whenStored);
      return () => {
        isOpen = false;
        globalThis.removeEventListener?.('storage', whenStored);
        stopWaiting();
        showRows.flush();
        leave();
      };
    },
  };
}

export type OtherTabs = ReturnType<typeof createOtherTabs>;

declare module '../../foundation/app' {
  interface Services {
    otherTabs: OtherTabs;
  }
}
