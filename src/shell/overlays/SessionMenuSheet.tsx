import {
  Archive,
  ArchiveRestore,
  Ban,
  Bell,
  BellOff,
  Eraser,
  type LucideIcon,
  MailCheck,
  MailOpen,
  MessageCircle,
  Pencil,
  Pin,
  PinOff,
  ShieldCheck,
  ShieldQuestion,
  Timer,
  Trash2,
} from 'lucide-react';
import { useEffect } from 'react';
import { type HapticKind, Haptics } from '../../device/haptics';
import { useApp, useServices, useStore } from '../../foundation/app';
import { sameDid } from '../../foundation/did';
import { contactDisplayName } from '../../foundation/displayNames';
import { expireDurationLabel } from '../../foundation/expiry';
import { useT } from '../../foundation/LocaleProvider';
import type { Contact, Did } from '../../foundation/records';
import { findContact } from '../../messaging/contactList';
import { verifiedRecordFor } from '../../messaging/stored/contactStore';
import { unreadCountFor } from '../../messaging/stored/historyStore';
import { BottomSheet, SettingsRow, useCloseLayer } from '../../ui';

/** Everything that can be done with a whole conversation. */
export function SessionMenuSheet({ did, onClose }: { did: Did; onClose(): void }) {
  const contact = useApp((state) => findContact(state.contacts, did));
  const isGone = !contact;
  // Another tab may have deleted the conversation.
  useEffect(() => {
    if (isGone) onClose();
  }, [isGone, onClose]);
  if (!contact) return null;
  return (
    <BottomSheet title={contactDisplayName(contact)} flush onClose={onClose}>
      <Entries contact={contact} />
    </BottomSheet>
  );
}

type Entry = {
  icon: LucideIcon;
  title: string;
  haptic: HapticKind;
  act(): void;
  isDanger?: boolean;
  /** Always, when it does not say. */
  isShown?: boolean;
};

function Entries({ contact }: { contact: Contact }) {
  const t = useT();
  const store = useStore();
  const { conversationActions, threads } = useServices();
  const close = useCloseLayer();
  const { did, pinned, muted, archived, expireAfterSec } = contact;
  const isOpen = useApp((state) => state.inThread && sameDid(state.activeContactDid, did));
  const isUnread = useApp((state) => unreadCountFor(state.unreadByDid, did) > 0);
  const isVerified = useApp((state) => Boolean(verifiedRecordFor(state.verifiedPeers, did)));
  const isPerson = !contact.isAi && !contact.isGroup;
  const timer = expireAfterSec ? ` · ${expireDurationLabel(expireAfterSec)}` : '';

  const entries: Entry[] = [
    {
      icon: MessageCircle,
      title: t('sessionMenu.open'),
      haptic: 'light',
      act: () => threads.openThread(did),
      isShown: !isOpen,
    },
    {
      icon: isVerified ? ShieldCheck : ShieldQuestion,
      title: t(isVerified ? 'sessionMenu.safetyOk' : 'sessionMenu.safety'),
      haptic: 'light',
      act: () => store.set('showSafetyFor', did),
      isShown: isPerson,
    },
    {
      icon: pinned ? PinOff : Pin,
      title: t(pinned ? 'sessionMenu.unpin' : 'sessionMenu.pin'),
      haptic: 'medium',
      act: () => conversationActions.togglePinContact(did),
    },
    {
      icon: muted ? Bell : BellOff,
      title: t(muted ? 'sessionMenu.unmute' : 'sessionMenu.mute'),
      haptic: 'medium',
      act: () => conversationActions.toggleMuteContact(did),
    },
    {
      icon: Timer,
      title: t('sessionMenu.expire') + timer,
      haptic: 'light',
      act: () => store.set('showExpireFor', did),
      isShown: !contact.isAi,
    },
    {
      icon: Ban,
      title: t('sessionMenu.block'),
      haptic: 'warning',
      act: () => void conversationActions.blockContact(did),
      isDanger: true,
      isShown: isPerson,
    },
    {
      icon: isUnread ? MailOpen : MailCheck,
      title: t(isUnread ? 'sessionMenu.markRead' : 'sessionMenu.markUnread'),
      haptic: 'light',
      act: () => conversationActions.toggleUnreadContact(did),
    },
    {
      icon: archived ? ArchiveRestore : Archive,
      title: t(archived ? 'sessionMenu.unarchive' : 'sessionMenu.archive'),
      haptic: 'medium',
      act: () => conversationActions.toggleArchiveContact(did),
    },
    {
      icon: Eraser,
      title: t('sessionMenu.clear'),
      haptic: 'warning',
      act: () => void conversationActions.clearChatLocal(did),
    },
    {
      icon: Pencil,
      title: t('sessionMenu.remark'),
      haptic: 'light',
      act: () => store.set('showRemarkFor', did),
      isShown: isPerson,
    },
    {
      icon: Trash2,
      title: t('sessionMenu.deleteLocal'),
      haptic: 'warning',
      act: () => void conversationActions.deleteConversationLocal(did),
      isDanger: true,
    },
  ];
  return entries.map(
    ({ icon: Icon, title, haptic, act, isDanger, isShown = true }) =>
      isShown && (
        <SettingsRow
          key={title}
          icon={<Icon size={20} />}
          title={title}
          chevron={false}
          danger={isDanger}
          onPress={() => {
            Haptics.trigger(haptic);
            close();
            act();
          }}
        />
      ),
  );
}
