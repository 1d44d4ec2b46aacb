/**
 * Alerts the user to new messages and meetings by sound, vibration and notification. Only the leading tab does this. For a message, it
 * waits a moment, because the user may read the message in another tab meanwhile.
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

const NEW_MESSAGE_ALERT_DELAY_MS = 500;
/** How long a toast about a meeting stays: long enough to read which group meets, and to tap it. */
const GROUP_MEETING_TOAST_DURATION_MS = 6_000;
/** Phones accept no larger number as the id of a notification. */
const MAX_NOTIFICATION_ID = 2_147_483_647;

const notificationId = (id: MessageId): number => Math.abs(id) % MAX_NOTIFICATION_ID;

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
  /** New messages since the last alert, by the normalised DID of their conversation. */
  const waiting = new Map<Did, News[]>();
  const alertedAt = new Map<Did, number>();
  /** Messages for which a notification was shown, by the normalised DID of their conversation. */
  const shown = new Map<Did, Set<MessageId>>();
  let timer: ReturnType<typeof setTimeout> | undefined;
  /** The chat and the button of the latest toast about a meeting, so that the toast can be hidden when the chat is opened. */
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
    // No alerts during a call. The user finds the messages unread afterwards.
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
    /**
     * From now on, removes the notification of a message when its sender unsends it. Returns a function that stops this and cancels pending
     * alerts.
     */
    start(): () => void {
      const stop = store.subscribe(takeBackUnsent);
      return () => {
        stop();
        clearTimeout(timer);
        timer = undefined;
        for (const map of [waiting, alertedAt, shown]) map.clear();
      };
    },

    /** `did` is normalised. Muted conversations cause an alert only if the user is mentioned. */
    arrived(did: Did, news: News): void {
      const { isCryptoLeader, contacts } = store.get();
      if (!isCryptoLeader || (findContact(contacts, did)?.muted && !news.isMentioned)) return;
      // Ignore messages that were written before the last alert for their chat. They had waited at the gateway while the user was away, and
      // the first of them has already caused an alert.
      const last = alertedAt.get(did) ?? 0;
      // If the last alert is in the future, the clock was set back since, so that alert does not count.
      if (news.id <= last && last <= now()) return;
      waiting.set(did, [...(waiting.get(did) ?? []), news]);
      timer ??= setTimeout(alert, NEW_MESSAGE_ALERT_DELAY_MS);
    },

    /**
     * Announces a meeting in a group. `text` is for the app, `body` for the notification, which other people may read.
     * Silent in muted groups, during calls, and while the user looks at the group.
     */
    met(did: Did, text: string, body: string): void {
      const state = store.get();
      if (state.callUi || state.meetingUi || findContact(state.contacts, did)?.muted || isBeingRead(state, did)) return;
      // While the app is locked, show no toast about the meeting: it would appear only after unlocking, when the meeting may be over.
      if (!selectIsLocked(state)) {
        const view = { label: translate('toast.friendActionView'), onPress: () => services.threads.openThread(did) };
        offered = { did, view };
        services.toast(text, GROUP_MEETING_TOAST_DURATION_MS, view);
      }
      playSound();
      void show(did, body);
    },

    /**
     * Called when a conversation was read. Removes its notifications, and corrects the number on the app's icon: a push may have
     * counted a message there that was read as soon as it arrived.
     */
    seen(did: Did): void {
      // Hide the toast about the meeting, because it would cover the button that joins the meeting.
      if (offered?.did === did) store.set('appToast', (now) => (now?.action === offered?.view ? null : now));
      services.platformPush.clearChatNotifications(did).catch(ignore);
      showBadge(selectTotalUnread(store.get()));
    },
  };
}
