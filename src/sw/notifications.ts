/** Shows notifications for pushes while no page is in front, and opens the app when the user taps one. */
import {
  CALL_NOTIFICATION_TAG_PREFIX_BEFORE_CALLER_ID,
  callTag,
  type FromWorker,
  isCallTag,
  isMessageTag,
  MESSAGE_NOTIFICATION_TAG_PREFIX_BEFORE_CHAT_ID,
  messageTag,
  type PushPayload,
} from '../device/workerMessages';
import type { UncheckedAnswer } from '../foundation/gatewayRequests';
import { createQueues } from '../foundation/queues';
import { readFields, readText, readTime } from '../foundation/readers';
import { notif } from '../foundation/texts/notif';
import { buildNotificationCopy, type CopyInput, column, type NotificationCopy } from './buildNotificationCopy';
import type { Contacts } from './contacts';
import type { Inbox } from './inbox';

const PUSH_NOTIFICATION_ID_PATTERN = /^[\w-]{1,128}$/;
const MAX_PUSH_NOTIFICATION_IDS_KEPT_TO_DETECT_DUPLICATES = 120;
/** How long to wait for the gateway to name the sender. After that, the notification is shown without a sender. */
const NOTIFICATION_SENDER_LOOKUP_TIMEOUT_MS = 3_000;
/** How long a call rings. */
const IGNORE_DECLINE_IN_CALL_NOTIFICATION_AFTER_MS = 45_000;
/** How long to wait for a page to answer a message of the service worker. A busy page may need a moment. */
const PAGE_REPLY_TO_SERVICE_WORKER_TIMEOUT_MS = 2_000;
/** Notifications are shown one after the other. Each one waits at most this long until the browser has shown the one before. */
const MAX_WAIT_FOR_PREVIOUS_NOTIFICATION_MS = 1_000;
const NOTIFICATION_ICON = '/icon-192.png';

type AppWindow = {
  url: string;
  visibilityState: string;
  focused: boolean;
  focus(): Promise<unknown>;
  postMessage(message: FromWorker, ports: MessagePort[]): void;
};

export type NotificationsDeps = {
  /** Shows a notification. Browsers know more options than TypeScript's own type has. */
  show(
    title: string,
    options: NotificationOptions & { renotify?: boolean; vibrate?: number[]; actions?: object[] },
  ): Promise<void>;
  shown(): Promise<readonly Pick<Notification, 'tag' | 'close'>[]>;
  /** All windows of this origin, even those that show another page than the app. The one that was used last comes first. */
  windows(): Promise<readonly AppWindow[]>;
  openWindow(address: string): Promise<unknown>;
  fetch: typeof fetch;
  setBadge(): Promise<unknown> | undefined;
  contacts: Contacts;
  inbox: Pick<Inbox, 'add'>;
  /**
   * Makes the texts of a notification. The function comes from a separate script, which the operator of a gateway can replace. Missing if
   * that script could not be loaded.
   */
  buildCopy?(input: CopyInput): Partial<NotificationCopy> | undefined;
};

const isTrue = (value: unknown) => value === true;
const isCallPayload = ({ c, call, is_call }: PushPayload) => [c, call, is_call].some(isTrue);
const isAppPage = ({ url }: AppWindow) => ['/', '/index.html'].includes(new URL(url).pathname);

export function createNotifications(deps: NotificationsDeps) {
  const { windows, fetch, contacts, inbox } = deps;
  /** Showing notifications and listing them take turns, because Chromium loses a notification if all are listed while it is being shown. */
  const runInQueue = createQueues();
  function show(...notification: Parameters<typeof deps.show>): Promise<void> {
    return new Promise((resolve, reject) => {
      const isShown = () => deps.show(...notification).then(resolve, reject);
      // After a moment, go on even if this notification is not shown yet: its icon may load slowly, and must not delay the notification of
      // a call.
      void runInQueue('all', () =>
        Promise.race([isShown(), new Promise((pass) => setTimeout(pass, MAX_WAIT_FOR_PREVIOUS_NOTIFICATION_MS))]),
      );
    });
  }
  const shown = () => runInQueue('all', deps.shown);
  const handledPushes = new Set<string>();

  function safeBuildCopy(input: CopyInput): NotificationCopy {
    const own = buildNotificationCopy(input);
    try {
      const { title, body, isCall, callMode } = deps.buildCopy?.(input) ?? {};
      return title && body ? { ...own, title, body, isCall: own.isCall || isCall === true, callMode } : own;
    } catch {
      return own;
    }
  }

  async function closeAll(isMeant: (tag: string) => boolean): Promise<void> {
    for (const notification of await shown()) if (isMeant(notification.tag)) notification.close();
  }

  async function tellAll(message: FromWorker): Promise<void> {
    for (const window of await windows()) window.postMessage(message, []);
  }

  /**
   * If the user is looking at a window of the app, sends a message to all windows. Resolves to true if that window has answered. A window
   * that does not answer does not count as open, because browsers still list pages that are closing or frozen.
   */
  async function tellPageInFront(message: FromWorker): Promise<boolean> {
    const all = await windows().catch(() => []);
    const isInFront = (window: AppWindow) => window.visibilityState === 'visible' && window.focused;
    if (!all.some(isInFront)) return false;
    return new Promise((resolve) => {
      setTimeout(resolve, PAGE_REPLY_TO_SERVICE_WORKER_TIMEOUT_MS, false);
      for (const window of all) {
        const { port1, port2 } = new MessageChannel();
        port1.onmessage = () => {
          port1.close();
          if (isInFront(window)) resolve(true);
        };
        window.postMessage(message, [port2]);
      }
    });
  }

  /** Asks all pages which one has the call. Only the page with the call answers. */
  const findPageWithCall = (pages: readonly AppWindow[], chatWith: string) =>
    new Promise<AppWindow | undefined>((resolve) => {
      setTimeout(resolve, PAGE_REPLY_TO_SERVICE_WORKER_TIMEOUT_MS);
      for (const page of pages) {
        const { port1, port2 } = new MessageChannel();
        port1.onmessage = () => {
          port1.close();
          resolve(page);
        };
        page.postMessage({ type: 'OPEN_CALL', chatWith }, [port2]);
      }
    });

  /**
   * False if the same push was handled before. While a call rings, the gateway repeats its push with a new number `p`, and each of these
   * counts as new.
   */
  function isNewPush({ w, p }: PushPayload): boolean {
    if (typeof w !== 'string' || !w) return true;
    const key = typeof p === 'number' && p !== 0 ? `${w}:p${p}` : w;
    if (handledPushes.has(key)) return false;
    handledPushes.add(key);
    if (handledPushes.size > MAX_PUSH_NOTIFICATION_IDS_KEPT_TO_DETECT_DUPLICATES)
      handledPushes.delete(handledPushes.values().next().value!);
    return true;
  }

  /** Asks the gateway who has sent the message or call, because the push does not say it. */
  async function lookUpSender(wakeId: unknown): Promise<UncheckedAnswer<'GET /wake/*'> | null> {
    if (typeof wakeId !== 'string' || !PUSH_NOTIFICATION_ID_PATTERN.test(wakeId)) return null;
    const signal = AbortSignal.timeout(NOTIFICATION_SENDER_LOOKUP_TIMEOUT_MS);
    // First ask the gateway from which this service worker was loaded. If it is unreachable, ask the others, which know the sender, too.
    for (const origin of ['', ...(await contacts.lookupGateways())]) {
      const address = `${origin}/wake/${encodeURIComponent(wakeId)}`;
      const answer = await fetch(address, { cache: 'no-store', signal }).catch(() => null);
      if (answer && answer.status < 500) return answer.ok ? readFields(await answer.json()) : null;
    }
    return null;
  }

  async function resolveNotificationCopy(payload: PushPayload): Promise<NotificationCopy> {
    const locale = await contacts.lookupLocale();
    const wake = await lookUpSender(payload.w).catch(() => null);
    const copy = safeBuildCopy({
      locale,
      senderDid: wake?.sender_did,
      isCall: isCallPayload(payload) || wake?.is_call === true,
      callMode: readText(payload.m) || readText(payload.call_mode) || wake?.call_mode,
    });
    return copy.isCall && (await contacts.isStealthy()) ? { ...copy, body: notif.anyCall[column(locale)] } : copy;
  }

  async function notify(payload: PushPayload): Promise<void> {
    const { title, body, senderDid, isCall } = await resolveNotificationCopy(payload);
    if (senderDid && (await contacts.isMutedDid(senderDid))) return;
    const about = { icon: NOTIFICATION_ICON, badge: NOTIFICATION_ICON, renotify: true, requireInteraction: isCall };
    const data = { dateOfArrival: Date.now(), wakeId: payload.w, chatWith: senderDid, isCall };
    if (isCall) {
      // Close the notifications of earlier calls, because some systems would show them all.
      await closeAll(isCallTag);
      const at = column(await contacts.lookupLocale());
      const actions = [
        { action: 'accept', title: notif.accept[at] },
        { action: 'decline', title: notif.decline[at] },
      ];
      const tag = senderDid ? callTag(senderDid) : `${CALL_NOTIFICATION_TAG_PREFIX_BEFORE_CALLER_ID}active`;
      await show(title, { ...about, body, tag, data, actions, vibrate: [800, 300, 800, 300, 800] });
    } else
      await show(title, {
        ...about,
        body,
        tag: senderDid ? messageTag(senderDid) : MESSAGE_NOTIFICATION_TAG_PREFIX_BEFORE_CHAT_ID,
        data,
      });
    await deps.setBadge()?.catch(() => undefined);
  }

  /** Shows a notification without details after an error. Browsers withdraw the permission from apps that show nothing for a push. */
  async function notifyWithoutDetails(isCall: boolean): Promise<void> {
    const at = column(await contacts.lookupLocale());
    await show('Tillwick', {
      body: (isCall ? notif.call : notif.newMessage)[at],
      tag: isCall
        ? `${CALL_NOTIFICATION_TAG_PREFIX_BEFORE_CALLER_ID}active`
        : MESSAGE_NOTIFICATION_TAG_PREFIX_BEFORE_CHAT_ID,
      ...{ icon: NOTIFICATION_ICON, badge: NOTIFICATION_ICON, renotify: isCall, requireInteraction: isCall },
    });
  }

  return {
    /** Handles a push. `text` is its content, which the browser has already decrypted. */
    async push(text: string | undefined): Promise<void> {
      let payload: PushPayload | null = null;
      try {
        payload = readFields(JSON.parse(text ?? 'null'));
      } catch {
        // Notify the user even if the push is unreadable.
      }
      try {
        if (payload && !isNewPush(payload)) return;
        if (payload && !(typeof payload.p === 'number' && payload.p > 0))
          await inbox.add(payload).catch(() => undefined);
        if (await tellPageInFront({ type: 'PUSH_WAKE_SYNC', wakeId: readText(payload?.w) ?? null })) return;
        await notify(payload ?? {});
      } catch (error) {
        console.warn('[SW] push event error:', error);
        await notifyWithoutDetails(payload !== null && isCallPayload(payload)).catch(() => undefined);
      }
    },

    closeCalls: () => closeAll(isCallTag),

    /** Closes the notifications about messages of one conversation, or of all. */
    closeMessages(thread: unknown): Promise<void> {
      const about = readText(thread)?.trim();
      return closeAll(about ? (tag) => tag.toLowerCase() === messageTag(about) : isMessageTag);
    },

    async tap(notification: Pick<Notification, 'data' | 'close'>, action: string): Promise<void> {
      notification.close();
      const { chatWith: did, threadId, isCall, dateOfArrival } = readFields(notification.data) ?? {};
      const chatWith = readText(did) || readText(threadId) || '';
      if (isCall === true && action === 'decline') {
        await closeAll(isCallTag);
        // The call of an old notification has ended long ago. If a call is ringing now, it is another one, which must not be declined.
        if (Date.now() - (readTime(dateOfArrival) ?? Date.now()) > IGNORE_DECLINE_IN_CALL_NOTIFICATION_AFTER_MS) return;
        return tellAll({ type: 'DECLINE_CALL', chatWith });
      }
      const pages = (await windows()).filter(isAppPage);
      const open = (isCall === true && pages.length > 1 && (await findPageWithCall(pages, chatWith))) || pages[0];
      if (!open) {
        const about = new URLSearchParams({
          source: 'pwa',
          ...(chatWith && { chatWith }),
          ...(isCall === true && { call: '1' }),
        });
        return void (await deps.openWindow(`/?${about}`));
      }
      if (chatWith && isCall !== true) open.postMessage({ type: 'OPEN_CHAT', chatWith }, []);
      // The browser may refuse to bring the page to the front. The page then shows the right conversation as soon as the user opens it.
      await open.focus().catch(() => undefined);
    },
  };
}
