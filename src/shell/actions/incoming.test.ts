/*
 * Checks when the service from `createIncoming` alerts the user to messages and meetings, and when
 * it takes an alert back. Tests report events through `arrived`, `met` and `seen`, or change the
 * store and expect the service to notice, while fakes record sounds, toasts, notifications and
 * badge counts. Time is faked throughout: an alert for a message comes 500 ms after its arrival,
 * so a test has to advance the clock before it can expect one.
 */
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import type { AppState } from '../../foundation/app';
import { markRead } from '../../messaging/conversations';
import { BEA, CAL, GROUP_DID, message, person, T } from '../../messaging/testing/fixtures';
import { shellStore } from '../testing/shellStore';
import { createIncoming } from './incoming';
import type { ToastAction } from './toast';

beforeEach(() => {
  vi.useFakeTimers({ now: T });
  return () => vi.useRealTimers();
});

function start(state: Partial<AppState> = {}) {
  // `state` is spread last, so a case can replace these defaults. A case that passes `contacts`
  // replaces the whole list, including BEA and CAL.
  const store = shellStore({ isCryptoLeader: true, contacts: [person(BEA, 'Bea'), person(CAL, 'Cal')], ...state });
  const shown: { id: number; threadId?: string; body: string }[] = [];
  const takenBack: number[] = [];
  const platformPush = {
    showNotification: async (request: never) => void shown.push(request),
    cancelNotification: async (id: number) => void takenBack.push(id),
    clearChatNotifications: async () => {},
  };
  const playSound = vi.fn();
  const toasts: string[] = [];
  // Also writes to `appToast`, as the real store entry is what `seen` has to clear or leave alone.
  const toast = (text: string, _ms?: number, action?: ToastAction) => {
    toasts.push(text);
    store.set('appToast', { text, action });
  };
  const services = { platformPush, toast };
  // `Date.now` is read after the fake timers are installed, so the service's clock follows
  // `advanceTimersByTime` and `setSystemTime`.
  const incoming = createIncoming({ store, services, playSound, now: Date.now } as never);
  /** Adds an unread message to a chat, and reports it to the service that alerts the user. */
  const arrive = (did: string, id = Date.now(), isMentioned = false) => {
    const unreadMessage = { ...message(id), isUnread: true } as const;
    store.set('conversations', (all) => ({ ...all, [did]: [...(all[did] ?? []), unreadMessage] }));
    incoming.arrived(did, { id, isMentioned });
  };
  return { store, shown, toasts, takenBack, playSound, incoming, arrive };
}

test('200 messages from 20 senders that waited overnight cause 20 notifications, and a new message causes one more', () => {
  const { shown, playSound, arrive } = start();
  const night = Date.now() - 8 * 3_600_000;
  // Each sender gets ten messages, 400 ms apart. Sender 3, for example, writes at 60 ms and last
  // at 3,660 ms, far longer than the 500 ms wait, and still causes only one notification.
  for (let i = 0; i < 200; i++) {
    arrive(`did:quor:${i % 20}`, night + i);
    vi.advanceTimersByTime(20);
  }
  vi.advanceTimersByTime(500);
  expect([new Set(shown.map(({ threadId }) => threadId)).size, shown.length]).toEqual([20, 20]);
  expect(playSound.mock.calls.length).toBeLessThan(5);
  arrive('did:quor:3');
  vi.advanceTimersByTime(500);
  expect(shown.length).toBe(21);
  // The device's clock, which was a day ahead until now, is set right. New messages must still cause notifications.
  vi.setSystemTime(T - 86_400_000);
  // This message's id is the corrected time, a day before `T` and thus lower than even the ids
  // from the night. Alerting only for ids above the highest one so far would silence it.
  arrive('did:quor:3');
  vi.advanceTimersByTime(500);
  expect(shown.length).toBe(22);
});

test.each([
  ['a sound and a notification in an ordinary chat', {}, BEA, false, 1],
  ['neither sound nor notification in a tab that is not the leading one', { isCryptoLeader: false }, BEA, false, 0],
  ['neither sound nor notification during a call', { callUi: {} as never }, BEA, false, 0],
  [
    'neither sound nor notification if its sender is muted',
    { contacts: [person(BEA, 'Bea', { muted: true })] },
    BEA,
    false,
    0,
  ],
  [
    'neither sound nor notification in a muted group',
    { contacts: [person(GROUP_DID, 'Flat', { muted: true })] },
    GROUP_DID,
    false,
    0,
  ],
  [
    'a sound and a notification in a muted group if it mentions the user',
    { contacts: [person(GROUP_DID, 'Flat', { muted: true })] },
    GROUP_DID,
    true,
    1,
  ],
])(
  'a new message causes a sound and a notification, but not during a call, nor in a muted chat unless it mentions the user: %s',
  (_what, state, did, isMentioned, count) => {
    const { shown, playSound, arrive } = start(state);
    arrive(did, T, isMentioned);
    // Stopping at 499 ms and then adding one more pins the delay to exactly 500 ms.
    vi.advanceTimersByTime(499);
    expect(shown).toEqual([]);
    vi.advanceTimersByTime(1);
    expect([shown.length, playSound.mock.calls.length]).toEqual([count, count]);
    if (isMentioned) expect(shown[0]!.body).toContain('@');
  },
);

test.each<[string, Partial<AppState>, inApp: number, outside: number]>([
  ['a toast and a notification', {}, 1, 1],
  [
    'only a notification while the app is locked, even if the group was open',
    { inThread: true, appLocked: true, vaultUnlocked: true },
    0,
    1,
  ],
  ['neither toast nor notification while the user looks at the group', { inThread: true }, 0, 0],
  [
    'neither toast nor notification in a muted group',
    { contacts: [person(GROUP_DID, 'Flat', { isGroup: true, muted: true })] },
    0,
    0,
  ],
  ['neither toast nor notification during a call', { callUi: {} as never }, 0, 0],
  ['neither toast nor notification during another meeting', { meetingUi: {} as never }, 0, 0],
])(
  'a new meeting in a group is announced, unless the user is in a call or has muted the group: %s',
  (_what, state, inApp, outside) => {
    // The group is the active chat in every case, so `inThread` and the lock decide whether the
    // user is really looking at it.
    const { incoming, shown, toasts, playSound } = start({ activeContactDid: GROUP_DID, ...state });
    incoming.met(GROUP_DID, 'Flat: Video meeting by Bea', 'Video meeting');
    // No time has passed since `met`, so a meeting is announced at once, unlike a message. The
    // sound goes with the notification, not with the toast.
    expect([toasts.length, shown.length, playSound.mock.calls.length]).toEqual([inApp, outside, outside]);
    // Other people may see the notification, so its text names nobody.
    for (const { body } of shown) expect(body).toBe('Video meeting');
  },
);

test('opening a group removes the toast about its meeting, but no other toast', () => {
  const { store, incoming } = start();
  incoming.met(GROUP_DID, 'Flat: Video meeting by Bea', 'Video meeting');
  incoming.seen(BEA);
  expect(store.get().appToast?.text).toBe('Flat: Video meeting by Bea');
  incoming.seen(GROUP_DID);
  expect(store.get().appToast).toBeNull();
  store.set('appToast', { text: 'Copied' });
  incoming.seen(GROUP_DID);
  expect(store.get().appToast?.text).toBe('Copied');
});

test('there is no alert for a message that another tab has read meanwhile, and none after signing out', () => {
  const { store, shown, playSound, incoming, arrive } = start();
  const stop = incoming.start();
  arrive(BEA);
  store.set('conversations', (all) => markRead(all, BEA));
  vi.advanceTimersByTime(600);
  // This alert is still pending when `stop` runs, so `stop` has to cancel it.
  arrive(CAL);
  stop();
  vi.advanceTimersByTime(600);
  expect([shown, playSound.mock.calls]).toEqual([[], []]);
});

test('unsending a message removes its notification, and no other', () => {
  const { store, shown, takenBack, incoming, arrive } = start();
  const stop = incoming.start();
  for (const did of [BEA, BEA, CAL]) {
    vi.advanceTimersByTime(1_000);
    arrive(did);
  }
  vi.advanceTimersByTime(600);
  // Recalls only BEA's first message, whose notification is `shown[0]`. Marking the chat as read
  // afterwards must not take back the second one.
  store.set('conversations', (all) => ({
    ...all,
    [BEA]: all[BEA]!.map((row, i) => (i ? row : { ...row, recalled: true })),
  }));
  store.set('conversations', (all) => markRead(all, BEA));
  expect([shown.length, takenBack]).toEqual([3, [shown[0]!.id]]);
  stop();
});

test('reading a chat corrects the number on the app’s icon, which a push may have increased', () => {
  const badges: number[] = [];
  vi.stubGlobal('navigator', {
    setAppBadge: async (count: number) => void badges.push(count),
    clearAppBadge: async () => void badges.push(0),
  });
  onTestFinished(() => void vi.unstubAllGlobals());
  const { store, incoming } = start();
  incoming.seen(BEA);
  // The unread messages are CAL's, while BEA's chat is the one being read. The badge must
  // therefore show the count across chats, here 2.
  store.set('unreadByDid', { [CAL]: 2 });
  incoming.seen(BEA);
  expect(badges).toEqual([0, 2]);
});
