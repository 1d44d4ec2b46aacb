/*
 * Shows one conversation's actions as a bottom sheet that stays in step with the store. The outer
 * component looks the contact up on each store change and closes the sheet once it is gone, so the
 * inner one can rely on having a contact. The inner component describes every possible entry from
 * the current flags, role and kind. A table per kind then picks which of them appear and in what
 * order. An entry can also be false, which hides it from users who may not use it.
 */
import {
  Archive,
  ArchiveRestore,
  Ban,
  Bell,
  BellOff,
  DoorClosed,
  Eraser,
  Info,
  LogOut,
  MailCheck,
  MailOpen,
  MessageCircle,
  Pencil,
  Pin,
  PinOff,
  Timer,
  Trash2,
  UserPlus,
} from 'lucide-react';
import { useEffect } from 'react';
import { useApp, useServices, useStore } from '../../foundation/app';
import { sameDid } from '../../foundation/did';
import { contactDisplayName } from '../../foundation/displayNames';
import { errorMessageFor } from '../../foundation/errorMessageFor';
import { expireDurationLabel } from '../../foundation/expiry';
import { useT } from '../../foundation/LocaleProvider';
import type { Contact, Did } from '../../foundation/records';
import { openSheet } from '../../foundation/sheets';
import { findContact } from '../../messaging/contactList';
import { isBlocked } from '../../messaging/contacts/blocklist';
import { type ConversationKind, conversationKind, readOnlyReasonOf } from '../../messaging/conversationKind';
import { ownGroupRole } from '../../messaging/ownGroupRole';
import { unreadCountFor } from '../../messaging/stored/historyStore';
import { canEditGroupInfo } from '../../protocol/groups/roles';
import { BottomSheet, MenuEntry, type MenuEntryProps } from '../../ui';

/** The menu with all actions on a conversation. */
export function SessionMenuSheet({ did, onClose }: { did: Did; onClose(): void }) {
  const contact = useApp((state) => findContact(state.contacts, did));
  // Kept as a boolean so that the effect depends on whether the contact exists, and not on each
  // new contact object.
  const isGone = !contact;
  // Close this menu if the conversation is gone, because another tab may have deleted it.
  useEffect(() => {
    // Closing runs in an effect because it changes state outside this component, which React does
    // not allow during rendering.
    if (isGone) onClose();
  }, [isGone, onClose]);
  // Draws nothing in the render between the loss of the contact and the effect that closes the
  // sheet. This return has to stay below the hooks, because React needs the same hooks in the same
  // order on each render.
  if (!contact) return null;
  return (
    <BottomSheet title={contactDisplayName(contact)} flush menu onClose={onClose}>
      <Entries contact={contact} />
    </BottomSheet>
  );
}

/**
 * The names tie the table and the entries together. The record of entries is keyed by this type,
 * so a name added here without an entry does not compile.
 */
type EntryName =
  'pin' | 'mute' | 'timer' | 'unread' | 'archive' | 'clear' | 'rename' | 'delete' | 'block' | GroupEntryName;
type GroupEntryName = 'addMembers' | 'info' | 'leave' | 'dissolve';

/** The entries of the menu for each kind of conversation, from top to bottom. Some are only shown to users who may use them. */
const MENU_ENTRIES: Record<ConversationKind, readonly EntryName[]> = {
  person: ['pin', 'mute', 'timer', 'block', 'unread', 'archive', 'clear', 'rename', 'delete'],
  group: ['pin', 'mute', 'timer', 'addMembers', 'info', 'unread', 'archive', 'clear', 'leave', 'dissolve', 'delete'],
  channel: ['pin', 'mute', 'timer', 'unread', 'archive', 'clear', 'rename', 'delete'],
  assistant: ['pin', 'mute', 'unread', 'archive', 'clear', 'delete'],
};

/**
 * A component of its own, because its hooks need a contact and could not follow the early return
 * of the sheet.
 */
function Entries({ contact }: { contact: Contact }) {
  const t = useT();
  const store = useStore();
  const { conversationActions, groupActions, threads, features, toast } = useServices();
  const { did, pinned, muted, archived, expireAfterSec } = contact;
  // Both parts have to hold: a thread is showing, and it is this one. Only then is the entry for
  // opening it left out.
  const isOpen = useApp((state) => state.inThread && sameDid(state.activeContactDid, did));
  const isUnread = useApp((state) => unreadCountFor(state.unreadByDid, did) > 0);
  const isBlockedHere = useApp((state) => isBlocked(state.blockedPeers, did));
  const role = useApp((state) => ownGroupRole(state, contact));
  const kind = conversationKind(contact);
  // A null role hides the entries for adding members and leaving. An owner has a role as well, so
  // in a group the owner sees both leaving and dissolving.
  const isMember = role !== null;
  const isClosed = useApp((state) => readOnlyReasonOf(state, contact) !== null);
  // The first call picks the group action and returns the handler for the tap. A failure ends in a
  // toast, so no rejected promise is left unhandled.
  const leave = (way: 'leaveGroup' | 'dissolveGroup') => () =>
    void groupActions[way](did).catch((error) => toast(errorMessageFor(error, 'sendErr.notInGroup')));
  // Added to the title of the timer entry, so the current duration shows without opening the
  // sheet. It is empty if the duration is unset or 0.
  const timer = expireAfterSec ? ` · ${expireDurationLabel(expireAfterSec)}` : '';

  // Builds the entries for all kinds, even those that this kind does not list. A condition here
  // decides who may use an entry, while the table decides where it belongs. An entry needs both to
  // appear.
  const entries: Record<EntryName, MenuEntryProps | false> = {
    pin: {
      icon: pinned ? PinOff : Pin,
      title: t(pinned ? 'sessionMenu.unpin' : 'sessionMenu.pin'),
      haptic: 'medium',
      onPress: () => conversationActions.togglePinContact(did),
    },
    mute: {
      icon: muted ? Bell : BellOff,
      title: t(muted ? 'sessionMenu.unmute' : 'sessionMenu.mute'),
      haptic: 'medium',
      onPress: () => conversationActions.toggleMuteContact(did),
    },
    // Ordinary members of a group cannot set the timer for disappearing messages, because it would only apply to their own device.
    timer: (kind !== 'group' || (role !== null && canEditGroupInfo(role))) && {
      icon: Timer,
      title: t('sessionMenu.expire') + timer,
      onPress: () => openSheet(store, 'expireTimer', { did }),
    },
    block: {
      icon: Ban,
      title: t(isBlockedHere ? 'sessionMenu.unblock' : 'sessionMenu.block'),
      haptic: 'warning',
      // The handler uses the same flag as the title, so a tap does what the entry says. Only
      // blocking is marked as dangerous.
      onPress: () =>
        isBlockedHere ? conversationActions.unblockContact(did) : void conversationActions.blockContact(did),
      danger: !isBlockedHere,
    },
    addMembers: isMember &&
      !isClosed && {
        icon: UserPlus,
        title: t('sessionMenu.addMembers'),
        onPress: () => openSheet(store, 'addMembers', { groupId: did }),
      },
    info: {
      icon: Info,
      title: t('sessionMenu.groupInfo'),
      onPress: () => openSheet(store, 'groupInfo', { groupId: did }),
    },
    unread: {
      icon: isUnread ? MailOpen : MailCheck,
      title: t(isUnread ? 'sessionMenu.markRead' : 'sessionMenu.markUnread'),
      onPress: () => conversationActions.toggleUnreadContact(did),
    },
    archive: {
      icon: archived ? ArchiveRestore : Archive,
      title: t(archived ? 'sessionMenu.unarchive' : 'sessionMenu.archive'),
      haptic: 'medium',
      onPress: () => conversationActions.toggleArchiveContact(did),
    },
    clear: {
      icon: Eraser,
      title: t('sessionMenu.clear'),
      haptic: 'warning',
      onPress: () => void conversationActions.clearChatLocal(did),
    },
    leave: isMember && {
      icon: LogOut,
      title: t('sessionMenu.leave'),
      haptic: 'warning',
      onPress: leave('leaveGroup'),
      danger: true,
    },
    dissolve: role === 'owner' && {
      icon: DoorClosed,
      title: t('sessionMenu.dissolve'),
      haptic: 'warning',
      onPress: leave('dissolveGroup'),
      danger: true,
    },
    rename: {
      icon: Pencil,
      title: t('sessionMenu.remark'),
      onPress: () => openSheet(store, 'remark', { did }),
    },
    delete: {
      icon: Trash2,
      title: t('sessionMenu.deleteLocal'),
      haptic: 'warning',
      onPress: () => void conversationActions.deleteConversationLocal(did),
      danger: true,
    },
  };
  return (
    <>
      {!isOpen && (
        <MenuEntry icon={MessageCircle} title={t('sessionMenu.open')} onPress={() => threads.openThread(did)} />
      )}
      {Object.entries(features.chatMenu).map(([name, FeatureEntry]) => (
        <FeatureEntry key={name} contact={contact} />
      ))}
      {MENU_ENTRIES[kind].map((name) => {
        // For a group in which the user has no role, "leave" is listed but its entry is false, and
        // React draws nothing for false. "delete" has no condition, so it remains.
        const entry = entries[name];
        return entry && <MenuEntry key={name} {...entry} />;
      })}
    </>
  );
}
