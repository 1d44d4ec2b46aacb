/** Navigation: opens and leaves conversations and tabs of the app. All code that leads the user to another place uses these functions. */
import { Haptics } from '../../device/haptics';
import type { Services, Store } from '../../foundation/app';
import { isPersonDid, normalizeDid, sameDid } from '../../foundation/did';
import type { Did, MessageId } from '../../foundation/records';
import { leaveSheets } from '../../foundation/sheets';
import { findContact } from '../../messaging/contactList';
import { messagesOf } from '../../messaging/conversations';
import { isBeingRead } from '../../messaging/isBeingRead';
import { emptyComposer } from '../../messaging/state';
import { isKept, keepComposer, resumeComposer } from '../../messaging/stored/drafts';
import { findMentionOfMe, firstUnreadId } from '../../thread/list/unreadMessages';
import { settleOpeningLink } from '../session/openingLink';
import type { SettingsSectionId, Tab } from '../state/viewState';

export type OpenThreadOptions = { focusMsgId?: MessageId; fromDeepLink?: boolean };
export type Threads = ReturnType<typeof createThreads>;

declare module '../../foundation/app' {
  interface Services {
    threads: Threads;
  }
}

type Deps = {
  store: Store;
  services: Pick<Services, 'conversationActions' | 'peerSignals' | 'unread'>;
};

export function createThreads({ store, services }: Deps) {
  /** Puts the draft of this conversation into the composer, unless the user is already writing there. */
  function openComposer(did: Did) {
    const isHere = sameDid(store.get().composer.did, did);
    if (!isHere) keepComposer(store);
    if (!isHere || isKept(store.get())) resumeComposer(store, did);
  }

  /** Hides sheets and shrinks calls, so that nothing covers the conversation or tab that opens next. Only a ringing call stays in front. */
  function clearTheWay(): void {
    const { callUi, meetingUi, openSheets } = store.get();
    leaveSheets(store);
    if (callUi && callUi.phase !== 'incoming') store.set('callMinimized', true);
    if (meetingUi) store.set('meetingMinimized', true);
    if (openSheets.some(({ name }) => name === 'whiteboard')) store.set('isBoardAside', true);
  }

  function showThread(did: Did, { focusMsgId }: OpenThreadOptions = {}): void {
    clearTheWay();
    const { contacts, conversations, myIdentity } = store.get();
    const target = findContact(contacts, did)?.did ?? (normalizeDid(did) || did);

    const messages = messagesOf(conversations, target);
    const dividerId = firstUnreadId(messages);
    const focus = focusMsgId ?? findMentionOfMe(messages, myIdentity?.did ?? '') ?? dividerId;

    openComposer(target);
    store.set('unreadDividerId', dividerId);
    store.set('activeContactDid', target);
    store.set('activeTab', 'chats');
    store.set('inThread', true);
    if (focus !== null) store.set('focusMsgId', focus);
    Haptics.trigger('light');
  }

  /** Marks the messages of an opened conversation as read, and sends read receipts to their senders. */
  function enterThread(did: Did, { fromDeepLink }: OpenThreadOptions = {}): void {
    const contact = findContact(store.get().contacts, did);
    const target = contact?.did ?? (normalizeDid(did) || did);
    // If a notification opens the conversation while the app is locked, nobody reads it yet, so it stays unread.
    if (isBeingRead(store.get(), target)) services.conversationActions.clearUnread(target);
    if (isPersonDid(target) && !contact?.isAi && !fromDeepLink) services.peerSignals.maybeExchangeProfile(target, true);
    services.unread.maybeSendReceiptForThread(target);
  }

  function exitThreadView(): void {
    leaveSheets(store);
    keepComposer(store);
    store.set('composer', emptyComposer);
    store.set('focusMsgId', null);
    store.set('unreadDividerId', null);
    store.set('wantedThread', null);
    store.set('inThread', false);
  }

  return {
    openThread(did: Did, options?: OpenThreadOptions): void {
      showThread(did, options);
      enterThread(did, options);
    },

    /**
     * Only shows the conversation. Use this while stored messages are loading: `openWanted` marks the messages as read when all are loaded.
     */
    showThread,

    /**
     * Notes that the user has tapped a chat while messages are loading. That chat then opens instead of the one that a link or notification
     * was to open.
     */
    wantThread(did: Did): void {
      if (store.get().openingLink?.kind === 'chat') {
        settleOpeningLink();
        store.set('openingLink', null);
      }
      store.set('wantedThread', did);
    },

    openWanted(): void {
      const { wantedThread: did, inThread, activeContactDid } = store.get();
      if (did === null) return;
      store.set('wantedThread', null);
      if (!inThread || !sameDid(activeContactDid, did)) showThread(did);
      else openComposer(activeContactDid);
      enterThread(did);
    },

    /** Closes the open conversation, and shows the list of conversations again. */
    exitThreadView,

    /** Closes the open conversation, and shows a tab of the app, or a section of the Me tab. */
    openTab(tab: Tab, section: SettingsSectionId | null = null): void {
      clearTheWay();
      if (store.get().inThread) exitThreadView();
      store.set('settingsSection', section);
      store.set('activeTab', tab);
    },
  };
}
