/**
 * The one place that alerts the user: by a sound, a tap of the phone and a notification. Only the leading tab does, and a moment
 * late, since the message may be under somebody's eyes in another one.
 */
import { showBadge } from '../../device/appBadge';
import { playMessageSound } from '../../device/messageSound';
import type { Services, Store } from '../../foundation/app';
import { sharedNow } from '../../foundation/clock';
import type { Did, MessageId } from '../../foundation/records';
import { translate } from '../../foundation/translate';
import { findContact } from '../../messaging/contactList';
import { messagesOf } from '../../messaging/conversations';
import { isBeingRead } from '../../messaging/isBeingRead';
import { selectIsLocked } from '../state/selectIsLocked';
import { selectTotalUnread } from '../state/selectTotalUnread';
import type { ToastAction } from './toast';

const PAUSE_MS = 500;
/** Time to read whose meeting it is, and to follow. */
const MEETING_TOAST_MS = 6_000;
/** The phone's own limit. */
const MOST_ID = 2_147_483_647;

const notificationId = (id: MessageId): number => Math.abs(id) % MOST_ID;

type News = { id: MessageId; isMentioned?: boolean };
export type Incoming = ReturnType<typeof createIncoming>;

declare module '../../foundation/app' {
  interface Services {
    incoming: Incoming;
  }
}

type Deps = {
  store: Store;
  services: Pick<Services, 'platformPush' | 'toast' | 'threads'>;
  playSound?(): void;
  now?(): number;
};

export function createIncoming({ store, services, playSound = playMessageSound, now = sharedNow }: Deps) {
  /** What came in since the last look, by normalised DID. */
  const waiting = new Map<Did, News[]>();
  const alertedAt = new Map<Did, number>();
  /** Messages with a notification of their own, by normalised DID. */
  const shown = new Map<Did, Set<MessageId>>();
  let timer: ReturnType<typeof setTimeout> | undefined;
  /** The way to those who meet, as the app offered it last. */
  let offered: { did: Did; view: ToastAction } | undefined;

  const ignore = () => undefined;

  const show = (did: Did, body: string, id?: number) =>
    services.platformPush.showNotification({ title: 'Tillwick', body, threadId: did, id }).catch(ignore);

  function notify(did: Did, { id, isMentioned }: News) {
    const news = translate('chats.newMsgNotif');
    const body = isMentioned ? `${translate('chats.atMe').trim()} ${news}` : news;
    shown.set(did, (shown.get(did) ?? new Set()).add(id));
    void show(did, body, notificationId(id));
  }

  function alert() {
    timer = undefined;
    const { conversations, callUi, meetingUi } = store.get();
    // Whoever is on the phone, or called, finds them unread afterwards.
    if (callUi || meetingUi) return waiting.clear();
    const news = [...waiting].flatMap(([did, messages]) => {
      const unread = new Set(messagesOf(conversations, did).flatMap(({ id, isUnread }) => (isUnread ? id : [])));
      const rest = messages.filter(({ id }) => unread.has(id));
      const latest = rest.at(-1);
      return latest ? [{ did, id: latest.id, isMentioned: rest.some(({ isMentioned }) => isMentioned) }] : [];
    });
    waiting.clear();
    if (!news.length) return;
    playSound();
    for (const { did, ...latest } of news) {
      alertedAt.set(did, now());
      notify(did, latest);
    }
  }

  let checked = store.get().conversations;
  function takeBackUnsent() {
    const { conversations } = store.get();
    if (conversations === checked) return;
    const before = checked;
    checked = conversations;
    for (const [did, ids] of shown) {
      const messages = messagesOf(conversations, did);
      if (messages === messagesOf(before, did)) continue;
      const unread = new Set<MessageId>();
      for (const { id, isUnread, recalled } of messages) {
        if (isUnread && !recalled) unread.add(id);
        else if (recalled && ids.has(id)) services.platformPush.cancelNotification(notificationId(id)).catch(ignore);
      }
      for (const id of ids) if (!unread.has(id)) ids.delete(id);
      if (!ids.size) shown.delete(did);
    }
  }

  return {
    /** Returns the undo, after which nothing is heard of this account. */
    start(): () => void {
      const stop = store.subscribe(takeBackUnsent);
      return () => {
        stop();
        clearTimeout(timer);
        timer = undefined;
        for (const map of [waiting, alertedAt, shown]) map.clear();
      };
    },

    /** `did` is normalised. Muted people and groups stay silent, unless they mean the user. */
    arrived(did: Did, news: News): void {
      const { isCryptoLeader, contacts } = store.get();
      if (!isCryptoLeader || (findContact(contacts, did)?.muted && !news.isMentioned)) return;
      // The first word was enough for everything that waited while the user was away.
      const last = alertedAt.get(did) ?? 0;
      // One that is still to come was noted before the clock was set back.
      if (news.id <= last && last <= now()) return;
      waiting.set(did, [...(waiting.get(did) ?? []), news]);
      timer ??= setTimeout(alert, PAUSE_MS);
    },

    /**
     * People meet in this group, and leave no message there. `text` says so in the app, `body` where others may read it. Whoever has
     * the group before their eyes sees it, muted groups stay silent, and so does everything during a call.
     */
    met(did: Did, text: string, body: string): void {
      const state = store.get();
      if (state.callUi || state.meetingUi || findContact(state.contacts, did)?.muted || isBeingRead(state, did)) return;
      // Behind the lock it would wait, and the meeting may be over by then.
      if (!selectIsLocked(state)) {
        const view = { label: translate('toast.friendActionView'), onPress: () => services.threads.openThread(did) };
        offered = { did, view };
        services.toast(text, MEETING_TOAST_MS, view);
      }
      playSound();
      void show(did, body);
    },

    /**
     * The conversation was read: nothing that was shown about it is news any more. A push may have marked the app's icon for a message
     * that is read as soon as it is here, and so never counted.
     */
    seen(did: Did): void {
      // It would lie above the button that leads into the meeting.
      if (offered?.did === did) store.set('appToast', (now) => (now?.action === offered?.view ? null : now));
      services.platformPush.clearChatNotifications(did).catch(ignore);
      showBadge(selectTotalUnread(store.get()));
    },
  };
}
