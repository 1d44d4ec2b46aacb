/** What the user does to a conversation on their own side: pin, mute, clear, delete, block. Other people are not told. */
import { Haptics } from '../../device/haptics';
import type { Services, Store } from '../../foundation/app';
import { sharedNow } from '../../foundation/clock';
import { isPersonDid, sameDid } from '../../foundation/did';
import { errorMessageFor } from '../../foundation/errorMessageFor';
import type { Contact, Did } from '../../foundation/records';
import { translate } from '../../foundation/translate';
import { displayNameForDid, findContact, updateContact } from '../../messaging/contactList';
import { blockPeer, unblockPeer } from '../../messaging/contacts/blocklist';
import { removeFriendRequest } from '../../messaging/contacts/friendRequests';
import { isConfirmedPeer } from '../../messaging/contacts/isConfirmedPeer';
import { conversationKind } from '../../messaging/conversationKind';
import { clearConversation, markUnread, messagesOf, removeDidEntry } from '../../messaging/conversations';
import { withOverdue } from '../../messaging/overdue';
import { emptyComposer } from '../../messaging/state';
import { withoutDrafts } from '../../messaging/stored/drafts';
import { unreadCountFor } from '../../messaging/stored/historyStore';
import { unmarkVerified } from '../../messaging/stored/verifiedMarks';
import { decide } from './decide';

const CONTACT_UNBLOCKED_TOAST_DURATION_MS = 8_000;

export type ConversationActions = ReturnType<typeof createConversationActions>;

declare module '../../foundation/app' {
  interface Services {
    conversationActions: ConversationActions;
  }
}

type Deps = {
  store: Store;
  services: Pick<
    Services,
    | 'historyStore'
    | 'stateSaver'
    | 'unread'
    | 'overlays'
    | 'toast'
    | 'session'
    | 'messageOutbox'
    | 'scheduledMessages'
    | 'groupLogs'
  > & {
    calls?: Pick<Services['calls'], 'leave'>;
    friendActions?: Pick<Services['friendActions'], 'sendFriendRequest'>;
  };
};

export function createConversationActions(app: Deps) {
  const { store, services } = app;
  const clearUnread = (did: Did) => services.unread.clear(did);

  function clearDraft(did: Did): void {
    const { composer } = store.get();
    if (sameDid(composer.did, did)) store.set('composer', { ...emptyComposer, did: composer.did });
    store.set('drafts', (drafts) => withoutDrafts(drafts, did));
  }

  function deleteAll(did: Did): void {
    const { conversations, overdue } = store.get();
    const messages = messagesOf(withOverdue(conversations, overdue), did);
    void services.stateSaver.deleteMessages(
      did,
      messages.map(({ id }) => id),
    );
  }

  /** Removes a contact or group from this device with its whole conversation, including messages that wait to be sent. */
  async function purgePeerLocal(did: Did, dropSession: boolean): Promise<void> {
    if (sameDid(store.get().activeContactDid, did)) {
      store.set('inThread', false);
      store.set('activeContactDid', '');
    }
    deleteAll(did);
    store.set('conversations', (conversations) => removeDidEntry(conversations, did));
    store.set('contacts', (contacts) => contacts.filter((contact) => contact.isAi || !sameDid(contact.did, did)));
    clearUnread(did);
    clearDraft(did);
    await Promise.allSettled([
      services.messageOutbox.dropConversation(did),
      services.scheduledMessages.dropConversation(did),
      unmarkVerified({ store, services }, did),
      dropSession && isPersonDid(did) ? services.session?.crypto.dropSession(did) : undefined,
    ]);
  }

  const nameOf = (did: Did) => displayNameForDid(store.get().contacts, did);

  /** Asks the user to confirm an action. `question` may continue with an explanation, which the dialog shows below its title. */
  async function agrees(question: string, confirmLabel: string): Promise<boolean> {
    const [, title = question, text] = /^(.*”.*?[?？])\s*(.*)$/s.exec(question) ?? [];
    const agreed = await services.overlays.confirm({ title, text, confirmLabel, danger: true });
    if (agreed) Haptics.warning();
    return agreed;
  }

  const change = (did: Did, fields: (contact: Contact) => Partial<Contact>) =>
    store.set('contacts', (contacts) =>
      updateContact(contacts, did, (contact) => ({ ...contact, ...fields(contact) })),
    );

  return {
    clearUnread,
    purgePeerLocal,

    async deleteConversationLocal(did: Did): Promise<void> {
      const isFriend = isPersonDid(did) && isConfirmedPeer(store.get(), did);
      const more = isFriend ? translate('confirm.leavesContacts') : '';
      const agreed = services.groupLogs.waitsToBeLetIn(did)
        ? await agrees(translate('confirm.withdrawJoining', { name: nameOf(did) }), translate('friends.withdraw'))
        : await agrees(translate('confirm.deleteChat', { name: nameOf(did) }) + more, translate('common.delete'));
      if (!agreed) return;
      try {
        // If the user has only asked to join this group, withdraw that request. Nobody else is told. If a member lets the user in later,
        // the app leaves the group again.
        await services.groupLogs.withdraw(did);
      } catch (error) {
        return services.toast(errorMessageFor(error, 'profile.saveFail'));
      }
      // Leave a running call in this group or with this person first. If it ended later, the message about the call would appear in the
      // deleted chat.
      void services.calls?.leave(did);
      await purgePeerLocal(did, true);
    },

    async clearChatLocal(did: Did): Promise<void> {
      if (!(await agrees(translate('confirm.clearChat', { name: nameOf(did) }), translate('common.delete')))) return;
      deleteAll(did);
      store.set('conversations', (conversations) => clearConversation(conversations, did));
      clearUnread(did);
      clearDraft(did);
      // Clear the chat's outbox, too. Otherwise waiting messages would still be sent.
      const problem = await services.messageOutbox.dropConversation(did).then(
        () => null,
        (error) => errorMessageFor(error, 'profile.saveFail'),
      );
      services.toast(problem ?? translate('toast.clearedLocal'));
    },

    /**
     * Blocks a person and deletes their chat. Keeps the encryption session, so that it still matches the other person's if the two become
     * friends again.
     */
    async blockContact(did: Did): Promise<void> {
      const contact = findContact(store.get().contacts, did);
      if (!contact || conversationKind(contact) !== 'person') return;
      const name = nameOf(did);
      if (!(await agrees(translate('confirm.block', { name }), translate('sessionMenu.block')))) return;
      if (!decide(app, 'blockedPeers', (blocked) => blockPeer(blocked, did, name, sharedNow()))) return;
      // Leave a running call with the blocked person now, because nothing more arrives from them, not even that they hang up.
      void services.calls?.leave(did);
      store.set('friendReqs', (requests) => removeFriendRequest(requests, did));
      await purgePeerLocal(did, false);
      services.toast(translate('toast.blocked'));
    },

    unblockContact(did: Did): void {
      const name = store.get().blockedPeers.find((peer) => sameDid(peer.did, did))?.name;
      if (!decide(app, 'blockedPeers', (blocked) => unblockPeer(blocked, did))) return;
      // Blocking has removed this person from the contacts. So after unblocking, the toast offers to add them as a friend again.
      services.toast(translate('toast.unblocked'), CONTACT_UNBLOCKED_TOAST_DURATION_MS, {
        label: translate('chats.addFriendCta'),
        onPress: () => void services.friendActions?.sendFriendRequest(did, name),
      });
    },

    clearAllUnread(): void {
      const dids = Object.keys(store.get().unreadByDid);
      if (!dids.length) return;
      store.together(() => dids.forEach(clearUnread));
      services.toast(translate('toast.allRead'));
    },

    /** Pinned chats are sorted by `pinnedAt`, the latest first. */
    togglePinContact: (did: Did): void =>
      change(did, ({ pinned }) => ({ pinned: !pinned, pinnedAt: pinned ? undefined : Date.now() })),

    toggleMuteContact: (did: Did): void => change(did, ({ muted }) => ({ muted: !muted })),

    toggleArchiveContact(did: Did): void {
      const isArchived = findContact(store.get().contacts, did)?.archived;
      change(did, () => ({ archived: !isArchived }));
      services.toast(translate(isArchived ? 'toast.unarchived' : 'toast.archived'));
    },

    toggleUnreadContact(did: Did): void {
      const { unreadByDid, conversations } = store.get();
      const isUnread = unreadCountFor(unreadByDid, did) > 0;
      if (isUnread) clearUnread(did);
      else if (!messagesOf(conversations, did).length)
        store.set('contacts', (all) => updateContact(all, did, (contact) => ({ ...contact, isUnread: true })));
      else store.set('conversations', (all) => markUnread(all, did));
      services.toast(translate(isUnread ? 'toast.markedRead' : 'toast.markedUnread'));
    },
  };
}
