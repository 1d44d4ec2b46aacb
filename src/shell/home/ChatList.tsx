import { Archive, ArrowLeft, MailCheck } from 'lucide-react';
import { useCallback, useEffect, useMemo, useRef, useState } from 'react';
import { Haptics } from '../../device/haptics';
import { useApp, useServices, useStore } from '../../foundation/app';
import { normalizeDid } from '../../foundation/did';
import { displayNickname } from '../../foundation/displayNames';
import { useLocale, useT } from '../../foundation/LocaleProvider';
import type { Did } from '../../foundation/records';
import { openSheet } from '../../foundation/sheets';
import { awaitsAnswer } from '../../messaging/contacts/friendRequests';
import { stateOfRequest } from '../../messaging/wording/stateOfRequest';
import { Button, CountBadge, EmptyState, ListRow, LongList, PillTabs } from '../../ui';
import { useToday } from '../../ui/useNow';
import styles from './ChatList.module.css';
import { ChatListRow } from './ChatListRow';
import { archivedCount, archivedUnread, type ChatRowModel, chatRows } from './chatRows';
import { FirstFriend } from './FirstFriend';
import { FriendRequestsRow } from './FriendRequestsRow';
import { hasNoChats, ownRequest } from './friends';

function useChatRows(showArchived: boolean, openDid: Did): readonly ChatRowModel[] {
  const { locale } = useLocale();
  const today = useToday();
  const contacts = useApp((state) => state.contacts);
  const nicknames = useApp((state) => state.nicknames);
  const groups = useApp((state) => state.groups);
  const conversations = useApp((state) => state.conversations);
  const unreadByDid = useApp((state) => state.unreadByDid);
  const drafts = useApp((state) => state.drafts);
  const scheduledMessages = useApp((state) => state.scheduledMessages);
  const friendReqs = useApp((state) => state.friendReqs);
  const blockedPeers = useApp((state) => state.blockedPeers);
  const myIdentity = useApp((state) => state.myIdentity);
  const devicesOnline = useApp((state) => state.devicesOnline);
  return useMemo(
    () =>
      chatRows(
        {
          ...{ contacts, nicknames, groups, conversations, unreadByDid, drafts },
          ...{ scheduledMessages, friendReqs, blockedPeers, myIdentity, devicesOnline },
        },
        { showArchived, openDid, today, locale },
      ),
    [
      contacts,
      nicknames,
      groups,
      conversations,
      unreadByDid,
      drafts,
      scheduledMessages,
      friendReqs,
      blockedPeers,
      myIdentity,
      devicesOnline,
      showArchived,
      openDid,
      today,
      locale,
    ],
  );
}

export function ChatList() {
  const t = useT();
  const store = useStore();
  const { threads } = useServices();
  const showArchived = useApp((state) => state.showArchived);
  const openDid = useApp((state) => (state.inThread ? normalizeDid(state.activeContactDid) : ''));
  const rows = useChatRows(showArchived, openDid);
  const [onlyUnread, setOnlyUnread] = useState(false);
  const archived = useApp(archivedCount);
  const archivedNews = useApp(archivedUnread);
  const isAlone = useApp(hasNoChats);

  const isOpen = ({ contact }: ChatRowModel) => normalizeDid(contact.did) === openDid;

  const unreadRows = rows.filter((row) => row.unread > 0);
  // If the chat list is shown beside the open chat, that chat stays in the list of unread chats, although it has been read by now.
  const shown = onlyUnread ? rows.filter((row) => row.unread > 0 || isOpen(row)) : rows;

  // When the user leaves a conversation, the keyboard's focus returns to the element from which it was opened.
  const opened = useRef<HTMLElement | null>(null);
  const inThread = openDid !== '';
  useEffect(() => {
    if (inThread) return;
    opened.current?.focus({ preventScroll: true });
    opened.current = null;
  }, [inThread]);
  const open = useCallback(
    (did: Did) => {
      opened.current = document.activeElement as HTMLElement | null;
      if (store.get().storedStateLoaded) threads.openThread(did);
      else threads.wantThread(did);
    },
    [store, threads],
  );
  const openMenu = useCallback((did: Did) => openSheet(store, 'chatMenu', { did }), [store]);

  return (
    <>
      {!isAlone && (
        <PillTabs
          label={t('chats.filterAria')}
          tabs={[
            { id: 'all', label: t('chats.all') },
            { id: 'unread', label: t('chats.unread'), count: unreadRows.length },
          ]}
          active={onlyUnread ? 'unread' : 'all'}
          onSelect={(id) => {
            Haptics.light();
            setOnlyUnread(id === 'unread');
          }}
        />
      )}
      <Requests />
      {isAlone && !showArchived && <FirstFriend />}
      {onlyUnread && !shown.length && !isAlone ? (
        <EmptyState icon={<MailCheck size={30} />} title={t('chats.noUnread')}>
          <Button onClick={() => setOnlyUnread(false)}>{t('chats.viewAll')}</Button>
        </EmptyState>
      ) : (
        <LongList items={shown}>
          {(row) => (
            <ChatListRow
              key={normalizeDid(row.contact.did)}
              row={row}
              isOpen={isOpen(row)}
              onOpen={open}
              onMenu={openMenu}
            />
          )}
        </LongList>
      )}
      {(archived > 0 || showArchived) && (
        <ListRow
          avatar={
            <span className={styles.icon}>
              {showArchived ? <ArrowLeft size={22} aria-hidden="true" /> : <Archive size={22} aria-hidden="true" />}
            </span>
          }
          title={t(showArchived ? 'chats.backToChats' : 'chats.archivedBanner')}
          second={showArchived ? t('chats.backToChatsHint') : t('chats.archivedHint', { n: archived })}
          right={
            !showArchived && <CountBadge count={archivedNews} label={t('chats.unreadCount', { n: archivedNews })} />
          }
          onPress={() => store.set('showArchived', !showArchived)}
        />
      )}
    </>
  );
}

/**
 * The row for friend requests. It is shown while requests of other people wait for the user's answer, or while a user without chats waits
 * for the answer to their own request.
 */
function Requests() {
  const t = useT();
  const [first, ...others] = useApp((state) => state.friendReqs).filter(awaitsAnswer);
  const own = useApp((state) => (hasNoChats(state) ? ownRequest(state) : undefined));
  if (!first) return own && <FriendRequestsRow second={t(stateOfRequest(own))} />;
  const second = others.length
    ? t('chats.pendingWantAdd', { n: others.length + 1 })
    : t('toast.friendIncoming', { name: displayNickname(first.name) });
  return <FriendRequestsRow second={second} />;
}
