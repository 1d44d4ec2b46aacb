import { Compass, MessageCircle, UserRound, UsersRound } from 'lucide-react';
import { Activity } from 'react';
import { useApp, useStore } from '../../foundation/app';
import { useT } from '../../foundation/LocaleProvider';
import { DiscoverView } from '../../moments/DiscoverView';
import { getUnreadCount } from '../../moments/momentsState';
import { OutboxBanner } from '../../outbox/OutboxBanner';
import { settings } from '../../settings';
import { EmptyState, lazyScreen, QrScannerModal, QuestionHost, Spinner, TabBar } from '../../ui';
import { features } from '../features';
import { me } from '../me';
import { Preload } from '../Preload';
import { SheetHost, sheetScreens } from '../SheetHost';
import { selectTotalUnread } from '../state/selectTotalUnread';
import { withTexts } from '../withTexts';
import { ChatsTab, GlobalSearchPanel } from './ChatsTab';
import { ContactsTab } from './ContactsTab';
import { FullDiskBanner } from './FullDiskBanner';
import { countRequests, hasNoChats } from './friends';
import styles from './Home.module.css';
import { HomeCards } from './HomeCards';
import { MaintenanceBanner } from './MaintenanceBanner';
import { Notice } from './Notice';
import { PortraitHold } from './PortraitHold';
import { TabScreen } from './TabScreen';
import { useDeferredTaps } from './useDeferredTaps';
import { useIsWide } from './useIsWide';

const ThreadView = lazyScreen(
  () => import('../../thread/ThreadView').then((module) => module.ThreadView),
  LoadingScreen,
);
/** The Me tab, loaded together with the rows that features add to it, and their texts. */
const ProfileView = lazyScreen(async () => {
  const [{ profileView }, ...rows] = await Promise.all([
    withTexts(me, () => withTexts(settings, () => import('../me/ProfileView'))),
    ...features.map((feature) => feature.meRows && withTexts(feature, feature.meRows)),
  ]);
  return profileView(rows.filter((row) => row !== undefined));
}, LoadingScreen);

const SCREENS_PRELOADED_ONCE_GATEWAY_CONNECTED = [
  ThreadView,
  QuestionHost,
  ...sheetScreens,
  QrScannerModal,
  ProfileView,
  GlobalSearchPanel,
];

/** The signed-in app: the tabs and the open conversation, side by side or one at a time, and the sheets above. */
export function Home() {
  const isWide = useIsWide();
  const tab = useApp((state) => state.activeTab);
  const inThread = useApp((state) => state.inThread);
  const isConnected = useApp((state) => state.gatewayStatus === 'ok');
  const onEarlyTaps = useDeferredTaps();

  return (
    <>
      <MaintenanceBanner />
      <FullDiskBanner />
      {inThread && !isWide && (
        <Notice>
          <OutboxBanner />
          <HomeCards isInThread />
        </Notice>
      )}
      <div className={styles.screens} {...onEarlyTaps}>
        <div className={styles.columns} data-wide={isWide || undefined}>
          {/* On narrow screens, the list is only hidden while a conversation is open, so that it keeps its state and scroll position. */}
          <Activity mode={isWide || !inThread ? 'visible' : 'hidden'}>
            <div className={styles.side}>
              <Activity mode={tab === 'chats' ? 'visible' : 'hidden'}>
                <ChatsTab />
              </Activity>
              <Activity mode={tab === 'contacts' ? 'visible' : 'hidden'}>
                <ContactsTab />
              </Activity>
              {tab === 'discover' && <DiscoverTab />}
              {tab === 'profile' && <ProfileView />}
              <OutboxBanner />
              <HomeTabs />
            </div>
          </Activity>
          {/* In both layouts, the conversation has the same place in the tree of components, so resizing the window does not rebuild it. */}
          {inThread ? <ThreadView /> : isWide && <NoThread />}
        </div>
        <SheetHost />
      </div>
      <PortraitHold />
      {isConnected && <Preload screens={SCREENS_PRELOADED_ONCE_GATEWAY_CONNECTED} />}
    </>
  );
}

/** The right column while no conversation is open. Users without any chat read here how to begin. */
function NoThread() {
  const t = useT();
  const isAlone = useApp(hasNoChats);
  return (
    <main className={styles.none}>
      <EmptyState
        icon={<MessageCircle size={30} />}
        title={t(isAlone ? 'chats.firstSteps' : 'thread.noneOpen')}
        text={isAlone && <FirstSteps />}
      />
    </main>
  );
}

function FirstSteps() {
  const t = useT();
  return (
    <ol className={styles.steps}>
      <li>{t('chats.firstShare')}</li>
      <li>{t('chats.firstAccept')}</li>
      <li>{t('chats.firstWrite')}</li>
    </ol>
  );
}

/** Shown while the code of a screen is loading, which may take a while on a slow network. */
function LoadingScreen() {
  return (
    <main className={styles.coming} aria-busy="true">
      <Spinner size={28} />
    </main>
  );
}

function DiscoverTab() {
  const t = useT();
  return (
    <TabScreen title={t('discover.title')} cards>
      <DiscoverView />
    </TabScreen>
  );
}

function HomeTabs() {
  const t = useT();
  const store = useStore();
  const active = useApp((state) => state.activeTab);
  const unread = useApp(selectTotalUnread);
  const requests = useApp(countRequests);
  const moments = useApp(getUnreadCount);
  return (
    <div className={styles.tabs}>
      <HomeCards isInThread={false} />
      <TabBar
        tabs={[
          {
            id: 'chats',
            label: t('tabs.chats'),
            icon: <MessageCircle size={24} />,
            count: unread,
            countLabel: t('chats.unreadCount', { n: unread }),
          },
          {
            id: 'contacts',
            label: t('tabs.contacts'),
            icon: <UsersRound size={24} />,
            count: requests,
            countLabel: t('contacts.pendingIn', { n: requests }),
          },
          {
            id: 'discover',
            label: t('tabs.discover'),
            icon: <Compass size={24} />,
            count: moments,
            countLabel: t('chats.unreadCount', { n: moments }),
          },
          { id: 'profile', label: t('tabs.profile'), icon: <UserRound size={24} /> },
        ]}
        active={active}
        onSelect={(id) => {
          store.set('settingsSection', null);
          store.set('showArchived', false);
          store.set('activeTab', id);
        }}
      />
    </div>
  );
}
