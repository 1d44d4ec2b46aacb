import { BellOff, Pin } from 'lucide-react';
import { memo, type ReactNode } from 'react';
import { Haptics } from '../../device/haptics';
import { useApp } from '../../foundation/app';
import { normalizeDid } from '../../foundation/did';
import { contactDisplayName } from '../../foundation/displayNames';
import { useT } from '../../foundation/LocaleProvider';
import { isContactOnline } from '../../foundation/presence';
import type { Did } from '../../foundation/records';
import { ContactAvatar, CountBadge, classes, ListRow, Tag } from '../../ui';
import styles from './ChatListRow.module.css';
import type { ChatRowModel } from './chatRows';
import { TAPPABLE_WHILE_MESSAGES_LOAD_PROPS } from './useDeferredTaps';

export type ChatListRowProps = {
  row: ChatRowModel;
  isOpen: boolean;
  /** Pass the same `onOpen` and `onMenu` each time, because new functions cause all rows to be drawn again. */
  onOpen(did: Did): void;
  onMenu(did: Did): void;
};

/** A chat in the list. It is drawn again only if something in this conversation has changed. */
export const ChatListRow = memo(function ChatListRow({ row, isOpen, onOpen, onMenu }: ChatListRowProps) {
  const t = useT();
  const { contact, unread, time } = row;
  const { did, muted, pinned, isGroup } = contact;
  const isOnline = useApp((state) => isContactOnline(contact, state.presenceByDid));
  return (
    <li {...TAPPABLE_WHILE_MESSAGES_LOAD_PROPS}>
      <ListRow
        avatar={<ContactAvatar contact={contact} size={52} online={isOnline} />}
        title={contactDisplayName(contact)}
        marks={isGroup && <Tag>{t('chats.badgeGroup')}</Tag>}
        second={<Preview row={row} />}
        right={
          <>
            <span className={unread > 0 && !muted ? styles.newTime : undefined}>{time}</span>
            <span className={styles.marks}>
              {muted && <Mark label={t('thread.flagMuted')} icon={<BellOff size={14} />} />}
              {pinned && <Mark label={t('thread.flagPinned')} icon={<Pin size={14} />} />}
              {muted && unread > 0 ? (
                <Mark label={t('chats.unreadMuted', { n: unread })} icon={<span className={styles.dot} />} />
              ) : (
                <CountBadge count={unread} label={t('chats.unreadCount', { n: unread })} />
              )}
            </span>
          </>
        }
        pinned={pinned}
        current={isOpen}
        onPress={() => onOpen(did)}
        onLongPress={() => {
          Haptics.medium();
          onMenu(did);
        }}
      />
    </li>
  );
});

const Mark = ({ label, icon }: { label: string; icon: ReactNode }) => (
  <span role="img" aria-label={label} title={label}>
    {icon}
  </span>
);

function Preview({
  row: {
    contact: { did },
    preview,
    isDraft,
    unreadMention,
    unread,
  },
}: {
  row: ChatRowModel;
}) {
  const t = useT();
  const isMeeting = useApp(({ activeBanners }) => Boolean(activeBanners[normalizeDid(did)]?.participantCount));
  return (
    <span className={classes(isDraft && styles.draft, unread > 0 && styles.unread)}>
      {isMeeting && <span className={styles.meeting}>{t('chats.meeting')}</span>}
      {isDraft && <span className={styles.draftTag}>{t('chats.draft')} </span>}
      {unreadMention === 'all' && <span className={styles.atAll}>{t('chats.atAll')}</span>}
      {unreadMention === 'me' && <span className={styles.atMe}>{t('chats.atMe')}</span>}
      {preview}
    </span>
  );
}
