/** Pushes become notifications while no page is in front, and a tap on one leads back into the app. */
import {
  CALL_TAG,
  callTag,
  type FromWorker,
  isCallTag,
  isMessageTag,
  MESSAGE_TAG,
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

const WAKE_ID = /^[\w-]{1,128}$/;
const MOST_SEEN = 120;
/** A notification that waits for the sender's name to no end may never come. */
const LOOKUP_MS = 3_000;
/** After that nobody waits for an answer any more. */
const CALL_RINGS_MS = 45_000;
/** A busy page takes a moment to answer. */
const ANSWER_MS = 2_000;
/** Then others need not wait any longer. */
const SHOWING_MS = 1_000;
const ICON = '/icon-192.png';

type AppWindow = {
  url: string;
  visibilityState: string;
  focused: boolean;
  focus(): Promise<unknown>;
  postMessage(message: FromWorker, ports: MessagePort[]): void;
};

export type NotificationsDeps = {
  /** What browsers show beyond the standard's own type. */
  show(
    title: string,
    options: NotificationOptions & { renotify?: boolean; vibrate?: number[]; actions?: object[] },
  ): Promise<void>;
  shown(): Promise<readonly Pick<Notification, 'tag' | 'close'>[]>;
  /** Every window of the origin, the one used last first. */
  windows(): Promise<readonly AppWindow[]>;
  openWindow(address: string): Promise<unknown>;
  fetch: typeof fetch;
  setBadge(): Promise<unknown> | undefined;
  contacts: Contacts;
  inbox: Pick<Inbox, 'add'>;
  /** That of the script beside the worker, if it came. */
  buildCopy?(input: CopyInput): Partial<NotificationCopy> | undefined;
};

const isTrue = (value: unknown) => value === true;
const isCallPayload = ({ c, call, is_call }: PushPayload) => [c, call, is_call].some(isTrue);
const isAppPage = ({ url }: AppWindow) => ['/', '/index.html'].includes(new URL(url).pathname);

export function createNotifications(deps: NotificationsDeps) {
  const { windows, fetch, contacts, inbox } = deps;
  /** Chromium forgets a notification when somebody asks for all of them in the moment in which it is shown. */
  const inTurnOf = createQueues();
  function show(...notification: Parameters<typeof deps.show>): Promise<void> {
    return new Promise((resolve, reject) => {
      const isShown = () => deps.show(...notification).then(resolve, reject);
      // A picture that comes slowly holds up no call.
      void inTurnOf('all', () => Promise.race([isShown(), new Promise((pass) => setTimeout(pass, SHOWING_MS))]));
    });
  }
  const shown = () => inTurnOf('all', deps.shown);
  const seen = new Set<string>();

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
   * Tells all windows, and whether one in front has heard it. For a while the browser still names a page that is just closing, or
   * that the system has frozen.
   */
  async function tellWhoeverLooks(message: FromWorker): Promise<boolean> {
    const all = await windows().catch(() => []);
    const isInFront = (window: AppWindow) => window.visibilityState === 'visible' && window.focused;
    if (!all.some(isInFront)) return false;
    return new Promise((resolve) => {
      setTimeout(resolve, ANSWER_MS, false);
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

  /** Only one of several pages has the call. */
  const findRinging = (pages: readonly AppWindow[], chatWith: string) =>
    new Promise<AppWindow | undefined>((resolve) => {
      setTimeout(resolve, ANSWER_MS);
      for (const page of pages) {
        const { port1, port2 } = new MessageChannel();
        port1.onmessage = () => {
          port1.close();
          resolve(page);
        };
        page.postMessage({ type: 'OPEN_CALL', chatWith }, [port2]);
      }
    });

  /** False for one that was here before. A call that rings on counts anew each time. */
  function isNews({ w, p }: PushPayload): boolean {
    if (typeof w !== 'string' || !w) return true;
    const key = typeof p === 'number' && p !== 0 ? `${w}:p${p}` : w;
    if (seen.has(key)) return false;
    seen.add(key);
    if (seen.size > MOST_SEEN) seen.delete(seen.values().next().value!);
    return true;
  }

  /** Who is behind it: only the gateway knows. */
  async function lookUp(wakeId: unknown): Promise<UncheckedAnswer<'GET /wake/*'> | null> {
    if (typeof wakeId !== 'string' || !WAKE_ID.test(wakeId)) return null;
    const signal = AbortSignal.timeout(LOOKUP_MS);
    // First the one behind this page. The others know the same, and are asked while it is away.
    for (const origin of ['', ...(await contacts.lookupGateways())]) {
      const address = `${origin}/wake/${encodeURIComponent(wakeId)}`;
      const answer = await fetch(address, { cache: 'no-store', signal }).catch(() => null);
      if (answer && answer.status < 500) return answer.ok ? readFields(await answer.json()) : null;
    }
    return null;
  }

  async function resolveNotificationCopy(payload: PushPayload): Promise<NotificationCopy> {
    const locale = await contacts.lookupLocale();
    const wake = await lookUp(payload.w).catch(() => null);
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
    const about = { icon: ICON, badge: ICON, renotify: true, requireInteraction: isCall };
    const data = { dateOfArrival: Date.now(), wakeId: payload.w, chatWith: senderDid, isCall };
    if (isCall) {
      // Some systems would pile them up.
      await closeAll(isCallTag);
      const at = column(await contacts.lookupLocale());
      const actions = [
        { action: 'accept', title: notif.accept[at] },
        { action: 'decline', title: notif.decline[at] },
      ];
      const tag = senderDid ? callTag(senderDid) : `${CALL_TAG}active`;
      await show(title, { ...about, body, tag, data, actions, vibrate: [800, 300, 800, 300, 800] });
    } else await show(title, { ...about, body, tag: senderDid ? messageTag(senderDid) : MESSAGE_TAG, data });
    await deps.setBadge()?.catch(() => undefined);
  }

  /** Browsers take the permission away from whoever shows nothing for a push. */
  async function notifyPlainly(isCall: boolean): Promise<void> {
    const at = column(await contacts.lookupLocale());
    await show('Tillwick', {
      body: (isCall ? notif.call : notif.newMessage)[at],
      tag: isCall ? `${CALL_TAG}active` : MESSAGE_TAG,
      ...{ icon: ICON, badge: ICON, renotify: isCall, requireInteraction: isCall },
    });
  }

  return {
    /** `text` is what the gateway encrypted for this browser. */
    async push(text: string | undefined): Promise<void> {
      let payload: PushPayload | null = null;
      try {
        payload = readFields(JSON.parse(text ?? 'null'));
      } catch {
        // Somebody is to be woken all the same.
      }
      try {
        if (payload && !isNews(payload)) return;
        if (payload && !(typeof payload.p === 'number' && payload.p > 0))
          await inbox.add(payload).catch(() => undefined);
        if (await tellWhoeverLooks({ type: 'PUSH_WAKE_SYNC', wakeId: readText(payload?.w) ?? null })) return;
        await notify(payload ?? {});
      } catch (error) {
        console.warn('[SW] push event error:', error);
        await notifyPlainly(payload !== null && isCallPayload(payload)).catch(() => undefined);
      }
    },

    closeCalls: () => closeAll(isCallTag),

    /** Closes what is shown about one conversation, or about all. */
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
        // What rings by now is another call.
        if (Date.now() - (readTime(dateOfArrival) ?? Date.now()) > CALL_RINGS_MS) return;
        return tellAll({ type: 'DECLINE_CALL', chatWith });
      }
      const pages = (await windows()).filter(isAppPage);
      const open = (isCall === true && pages.length > 1 && (await findRinging(pages, chatWith))) || pages[0];
      if (!open) {
        const about = new URLSearchParams({
          source: 'pwa',
          ...(chatWith && { chatWith }),
          ...(isCall === true && { call: '1' }),
        });
        return void (await deps.openWindow(`/?${about}`));
      }
      if (chatWith && isCall !== true) open.postMessage({ type: 'OPEN_CHAT', chatWith }, []);
      // The browser may refuse; the conversation is open then when the user comes.
      await open.focus().catch(() => undefined);
    },
  };
}
