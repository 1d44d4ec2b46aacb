import { BellOff, Flame, MicOff, MoreVertical, Phone, Pin, Search, ShieldCheck, Video } from 'lucide-react';
import { memo, type ReactNode } from 'react';
import { Haptics } from '../device/haptics';
import { useApp, useServices, useStore } from '../foundation/app';
import { normalizeDid } from '../foundation/did';
import { contactDisplayName } from '../foundation/displayNames';
import { expireDurationLabel } from '../foundation/expiry';
import { useT } from '../foundation/LocaleProvider';
import { isContactOnline, presenceLabel } from '../foundation/presence';
import type { Contact, Did, PresenceState } from '../foundation/records';
import { openSheet } from '../foundation/sheets';
import { findContact, groupMemberCount } from '../messaging/contactList';
import { conversationKind, readOnlyReasonOf } from '../messaging/conversationKind';
import { ownGroupRole } from '../messaging/ownGroupRole';
import { verifiedRecordFor } from '../messaging/stored/contactStore';
import { canEditGroupInfo } from '../protocol/groups/roles';
import { ContactAvatar, IconButton, PageHeader } from '../ui';
import { useStartCall } from './composer/useStartCall';
import { useThreadContact } from './composer/useThreadContact';
import { ThreadBanners } from './ThreadBanners';
import styles from './ThreadHeader.module.css';
import { ThreadSearchBar } from './ThreadSearchBar';

type Props = {
  did: Did;
  /** The text that the user searches for in this thread; null while no search is open. */
  query: string | null;
  onQuery(query: string | null): void;
};

export const ThreadHeader = memo(function ThreadHeader({ did, query, onQuery }: Props) {
  const t = useT();
  const store = useStore();
  const { threads, features } = useServices();
  const { openGroupInfo } = features.thread;
  const contact = useThreadContact(did);
  const isOnline = useApp((state) => isContactOnline(contact, state.presenceByDid));
  const status = useStatusLine(contact);
  const kind = conversationKind(contact);
  const isGroup = kind === 'group';
  const startCall = useStartCall(contact);
  const isKnown = useApp((state) => findContact(state.contacts, did) !== undefined);
  const rename = (target: Did) => openSheet(store, 'remark', { did: target });
  const openInfo = { person: rename, group: openGroupInfo, channel: rename, assistant: undefined }[kind];

  const withTap = (action: () => void) => () => {
    Haptics.light();
    action();
  };

  return (
    <PageHeader
      title={contactDisplayName(contact)}
      marks={<Marks contact={contact} />}
      second={
        <span className={styles.second}>
          {contact.expireAfterSec ? <Timer contact={contact} seconds={contact.expireAfterSec} /> : null}
          <span className={styles.status}>{status}</span>
        </span>
      }
      avatar={<ContactAvatar contact={contact} size={36} online={isOnline} />}
      onBack={threads.exitThreadView}
      onPress={isKnown && openInfo ? () => openInfo(did) : undefined}
      pressHint={t(isGroup ? 'thread.groupInfo' : 'thread.setRemark')}
      actions={
        kind !== 'assistant' && (
          <>
            {startCall && (
              <>
                <IconButton
                  label={t(isGroup ? 'thread.groupAudioMeeting' : 'thread.audioCall')}
                  onClick={withTap(() => startCall(did, 'audio'))}
                >
                  <Phone size={20} />
                </IconButton>
                <IconButton
                  label={t(isGroup ? 'thread.groupVideoMeeting' : 'thread.videoCall')}
                  onClick={withTap(() => startCall(did, 'video'))}
                >
                  <Video size={22} />
                </IconButton>
              </>
            )}
            <IconButton
              className={query === null ? styles.search : undefined}
              label={t('thread.searchTitle')}
              pressed={query !== null}
              onClick={() => onQuery(query === null ? '' : null)}
            >
              <Search size={20} />
            </IconButton>
            {isKnown && (
              <IconButton label={t('common.more')} onClick={withTap(() => openSheet(store, 'chatMenu', { did }))}>
                <MoreVertical size={20} />
              </IconButton>
            )}
          </>
        )
      }
    >
      {query !== null && <ThreadSearchBar did={did} query={query} onQuery={onQuery} />}
      <ThreadBanners contact={contact} />
    </PageHeader>
  );
});

/** The button for the timer after which messages disappear. In a group, only the owner and admins can change it. */
function Timer({ contact, seconds }: { contact: Contact; seconds: number }) {
  const t = useT();
  const store = useStore();
  const role = useApp((state) => ownGroupRole(state, contact));
  const content = (
    <>
      <Flame size={12} aria-hidden="true" />
      {expireDurationLabel(seconds)}
    </>
  );
  if (contact.isGroup && !(role && canEditGroupInfo(role)))
    return (
      <span className={styles.timer} title={t('thread.flagExpire')}>
        {content}
      </span>
    );
  return (
    <button
      type="button"
      className={styles.timer}
      title={t('thread.flagExpire')}
      onClick={() => {
        Haptics.light();
        openSheet(store, 'expireTimer', { did: contact.did });
      }}
    >
      {content}
    </button>
  );
}

function useStatusLine(contact: Contact): ReactNode {
  const t = useT();
  const key = normalizeDid(contact.did);
  const isTyping = useApp((state) => key in state.peerTyping);
  const presence = useApp((state) => state.presenceByDid[key]);
  const myDid = useApp((state) => state.myIdentity?.did);
  const closure = useApp((state) => readOnlyReasonOf(state, contact));
  if (closure && closure !== 'readOnly') return t(READ_ONLY_CHAT_REASON_LABELS[closure]);
  switch (conversationKind(contact)) {
    case 'group':
      return t('thread.members', { n: groupMemberCount(contact.memberDids, myDid) });
    case 'channel':
      return t('channel.subscribers', { n: contact.subscriberCount ?? 1 });
    case 'assistant':
      return t('thread.aiHelper');
    case 'person':
      return isTyping ? t('thread.typing') : <Presence state={presence} />;
  }
}

/** Says whether the contact is online, or when they were online for the last time. In a wide header, "last seen" stands before the time. */
function Presence({ state }: { state: PresenceState | undefined }) {
  const t = useT();
  const when = presenceLabel(state);
  if (!state || state === 'online') return when;
  return (
    <>
      <span className={styles.long}>{t('thread.lastSeenPrefix', { when })}</span>
      <span className={styles.short}>{when}</span>
    </>
  );
}

const READ_ONLY_CHAT_REASON_LABELS = {
  asked: 'chats.askedToJoin',
  linkOver: 'chats.linkOver',
  full: 'chats.groupFull',
  long: 'chats.groupLong',
  outdated: 'chats.groupOutdated',
  removed: 'thread.removed',
  dissolved: 'thread.dissolved',
  blocked: 'toast.blocked',
} as const;

function Marks({ contact: { did, muted, pinned, muteAll } }: { contact: Contact }) {
  const t = useT();
  const isVerified = useApp((state) => verifiedRecordFor(state.verifiedPeers, did) !== undefined);
  const mark = (label: string, icon: ReactNode) => (
    <span className={styles.mark} role="img" aria-label={label} title={label}>
      {icon}
    </span>
  );
  return (
    <>
      {isVerified && mark(t('sessionMenu.safetyOk'), <ShieldCheck size={14} className={styles.verified} />)}
      {muted && mark(t('thread.flagMuted'), <BellOff size={14} />)}
      {pinned && mark(t('thread.flagPinned'), <Pin size={14} />)}
      {muteAll && mark(t('group.muteAllActive'), <MicOff size={14} className={styles.warning} />)}
    </>
  );
}
