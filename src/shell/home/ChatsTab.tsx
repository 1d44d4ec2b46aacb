import { CheckCheck, UserPlus, UsersRound } from 'lucide-react';
import { useState } from 'react';
import { Haptics } from '../../device/haptics';
import { useApp, useServices, useStore } from '../../foundation/app';
import { useT } from '../../foundation/LocaleProvider';
import { openSheet } from '../../foundation/sheets';
import { IconButton, lazyScreen, SearchField, useEscape } from '../../ui';
import { ScanButton } from '../friends/ScanButton';
import { ChatList } from './ChatList';
import styles from './ChatsTab.module.css';
import { hasNoChats } from './friends';
import { NewChannelButton } from './NewChannelButton';
import { TabScreen } from './TabScreen';

export const GlobalSearchPanel = lazyScreen(() =>
  import('./GlobalSearchPanel').then((module) => module.GlobalSearchPanel),
);

/** The list of conversations, and the search in all of them. */
export function ChatsTab() {
  const t = useT();
  const store = useStore();
  const { conversationActions } = useServices();
  const hasUnread = useApp((state) => Object.values(state.unreadByDid).some((count) => count > 0));
  const isAlone = useApp(hasNoChats);
  const [query, setQuery] = useState('');
  const [isOpen, setOpen] = useState(false);
  const showArchived = useApp((state) => state.showArchived);
  const inThread = useApp((state) => state.inThread);
  const isSearching = isOpen || query.trim() !== '';

  function leaveSearch() {
    setQuery('');
    setOpen(false);
    (document.activeElement as HTMLElement | null)?.blur();
  }
  // Escape closes the archive, but only after it has closed the conversation beside it.
  useEscape(() => store.set('showArchived', false), showArchived && !inThread);
  useEscape(leaveSearch, isSearching, true);

  return (
    <TabScreen
      title={t(showArchived ? 'chats.archived' : 'tabs.chats')}
      actions={
        <>
          {hasUnread && (
            <IconButton
              label={t('chats.markAllRead')}
              onClick={() => {
                Haptics.light();
                conversationActions.clearAllUnread();
              }}
            >
              <CheckCheck size={22} />
            </IconButton>
          )}
          <IconButton
            label={t('chats.createGroup')}
            onClick={() => {
              Haptics.light();
              openSheet(store, 'newGroup', {});
            }}
          >
            <UsersRound size={22} />
          </IconButton>
          <NewChannelButton />
          <ScanButton />
          <IconButton label={t('addFriend.title')} onClick={() => openSheet(store, 'addFriend', {})}>
            <UserPlus size={22} />
          </IconButton>
        </>
      }
      search={
        (!isAlone || isSearching) && (
          <>
            <SearchField
              label={t('chats.searchPlaceholder')}
              value={query}
              onChange={setQuery}
              // Open the search on a click and not on focus, because the focus also passes this field when the user moves to the list by
              // keyboard.
              onClick={() => setOpen(true)}
              onKeyDown={(event) => event.key === 'Enter' && setOpen(true)}
            />
            {isSearching && (
              <button type="button" className={styles.cancel} onClick={leaveSearch}>
                {t('chats.searchCancel')}
              </button>
            )}
          </>
        )
      }
      page={isSearching ? 'search' : 'list'}
    >
      {isSearching ? <GlobalSearchPanel query={query} onQueryChange={setQuery} onClose={leaveSearch} /> : <ChatList />}
    </TabScreen>
  );
}
