import { expect, onTestFinished, test, vi } from 'vitest';
import type { AppState } from '../../foundation/app';
import type { Contact, MessageId } from '../../foundation/records';
import { isHere, markBegun, openSheet } from '../../foundation/sheets';
import { createUnread } from '../../messaging/receiving/unread';
import { emptyComposer } from '../../messaging/state';
import { BEA, CAL, GROUP, ME, message, person, T } from '../../messaging/testing/fixtures';
import { encodeCallLogControl, encodeTypingControl } from '../../protocol/controlMessage';
import { firstUnreadId } from '../../thread/list/unreadMessages';
import { chatRows } from '../home/chatRows';
import { selectTotalUnread } from '../state/selectTotalUnread';
import { shellStore } from '../testing/shellStore';
import { createThreads } from './threads';

function start(state: Partial<AppState> = {}, isVisible = () => true) {
  const store = shellStore({
    storedStateLoaded: true,
    contacts: [person(BEA, 'Bea'), person(CAL, 'Cal'), person(GROUP, 'Flat', { isGroup: true })],
    ...state,
  });
  const receipts: unknown[][] = [];
  const alerts: string[] = [];
  const services = {
    peerSignals: { maybeExchangeProfile: () => {} },
    receipts: {
      readAll: (read: ReadonlyMap<string, number>, groupId?: string) =>
        void receipts.push(...[...read].map((receipt) => [...receipt, groupId])),
    },
    otherTabs: { postRead: vi.fn() },
    offlineCatchUp: { countMessage: () => {} },
    incoming: { arrived: (did: string) => void alerts.push(did), seen: () => {} },
    conversationActions: { clearUnread: (did: string) => store.set('unreadByDid', ({ [did]: _, ...rest }) => rest) },
  };
  const all = Object.assign(services, {
    unread: createUnread({ store, services, isVisible } as never),
  });
  const type = (text: string) => store.set('composer', (now) => ({ ...now, text }));
  return { store, type, ...all, receipts, alerts, threads: createThreads({ store, services: all } as never) };
}

test('what is written for one never shows in another, and comes back', () => {
  const { store, threads, type } = start();
  threads.openThread(BEA);
  type('dear Bea');
  // From a notification, without leaving the first.
  threads.openThread(CAL);
  expect(store.get().composer).toEqual({ ...emptyComposer, did: CAL });
  type('hi Cal');
  threads.exitThreadView();
  expect(store.get()).toMatchObject({ composer: emptyComposer, drafts: { [BEA]: 'dear Bea', [CAL]: 'hi Cal' } });
  threads.openThread(BEA.toUpperCase());
  expect(store.get()).toMatchObject({ activeContactDid: BEA, composer: { did: BEA, text: 'dear Bea' } });
});

test('a thread that was opened before all were read, and left again, does not come back', () => {
  const { store, threads } = start({ storedStateLoaded: false, wantedThread: BEA });
  threads.showThread(BEA);
  threads.exitThreadView();
  threads.openWanted();
  expect(store.get().inThread).toBe(false);
});

test('whoever taps a chat while the app starts is not led to the one that a notification had opened it for', () => {
  vi.stubGlobal('location', new URL(`https://example.org/?chatWith=${CAL}&source=pwa`));
  const history = { state: null, replaceState: vi.fn() };
  vi.stubGlobal('history', history);
  onTestFinished(() => void vi.unstubAllGlobals());
  const { store, threads } = start({ openingLink: { kind: 'chat', did: CAL } });
  threads.wantThread(BEA);
  expect(store.get()).toMatchObject({ wantedThread: BEA, openingLink: null });
  // Nor after a reload.
  expect(history.replaceState).toHaveBeenCalledWith(null, '', '/');
  // An invitation still asks.
  store.set('openingLink', { kind: 'befriend', did: CAL });
  threads.wantThread(BEA);
  expect(store.get().openingLink).not.toBeNull();
});

test('whoever is led elsewhere sees what they are led to, and finds again what they had begun', () => {
  const { store, threads } = start({ activeTab: 'chats', callUi: { phase: 'connected' } as never, meetingUi: null });
  const names = () => store.get().openSheets.flatMap((sheet) => (isHere(store.get(), sheet) ? sheet.name : []));
  openSheet(store, 'call', {});
  openSheet(store, 'newGroup', {});
  markBegun(store, store.get().openSheets.at(-1)!);
  threads.openThread(BEA);
  openSheet(store, 'attach', { did: BEA });
  openSheet(store, 'offerFiles', { did: BEA, files: [] });
  // By a notification.
  threads.openThread(CAL);
  expect([names(), store.get().callMinimized]).toEqual([['call'], true]);
  threads.openThread(BEA);
  expect(names()).toEqual(['call', 'offerFiles']);
  threads.exitThreadView();
  expect(names()).toEqual(['call', 'newGroup']);
  store.set('callUi', { phase: 'incoming' } as never);
  store.set('callMinimized', false);
  threads.openTab('profile', 'storage');
  // It rings on in full size.
  expect(store.get()).toMatchObject({ callMinimized: false, activeTab: 'profile', settingsSection: 'storage' });
});

test('an edit goes on after another chat was open, and the draft waits behind it', () => {
  const editing = message(Date.now() - 1_000, 'helo', { isSelf: true });
  const { store, threads } = start({ drafts: { [BEA]: 'later' }, conversations: { [BEA]: [editing] } });
  threads.openThread(BEA);
  store.set('composer', (now) => ({ ...now, text: 'hello', editing }));
  // A notification of the same chat, and one of another.
  for (const did of [BEA, CAL, BEA]) threads.openThread(did);
  expect(store.get()).toMatchObject({ composer: { did: BEA, text: 'hello', editing }, drafts: { [BEA]: 'later' } });
});

/** So many are unread. What the app says by itself never is. */
const talk = (unread: number) =>
  [
    message(T),
    message(T + 1, 'mine', { isSelf: true }),
    message(T + 2),
    message(T + 3, '@all tea?'),
    message(T + 4, encodeCallLogControl({ reason: 'missed_remote' }), { isSystem: true }),
  ].map((row, i) => (!row.isSelf && !row.isSystem && i >= 4 - unread ? { ...row, isUnread: true } : row));

test.each([
  ['nothing new', talk(0), {}, null, null],
  ['new ones, one of which calls everybody', talk(2), {}, T + 2, T + 3],
  ['one new one that calls nobody', talk(2).slice(0, 3), {}, T + 2, T + 2],
  ['a message asked for', talk(2), { focusMsgId: T }, T + 2, T],
])('a thread opens with %s', (_what, messages, options, unreadDividerId, focusMsgId) => {
  const { store, threads } = start({ conversations: { [BEA]: messages } });
  threads.openThread(BEA, options);
  expect(store.get()).toMatchObject({ inThread: true, unreadDividerId, focusMsgId });
});

test('what comes before the eyes of the user here is read in every tab, and nothing else', () => {
  const texts = [message(T + 1, 'a', { senderDid: BEA }), message(T, 'b', { senderDid: CAL })];
  const { threads, unread, otherTabs } = start({ conversations: { [GROUP]: texts }, isCryptoLeader: true });
  threads.openThread(GROUP);
  unread.bumpUnread(GROUP, { id: T + 1 });
  unread.maybeSendReceiptForThread(GROUP);
  // The other one is just arriving, though its id is smaller.
  expect(otherTabs.postRead.mock.calls).toEqual([[GROUP, [T + 1]]]);
});

test('the senders learn how far was read, and nothing while nobody can see it', async () => {
  vi.useFakeTimers();
  try {
    let isVisible = false;
    const group = [message(T), message(T + 1, 'x', { senderDid: CAL }), message(T + 2, encodeTypingControl(true))];
    const late = message(T + 5, 'written before the others', { claimedId: T - 5 });
    // Newer than what the friend has just written, and nobody has seen.
    const answer = message(T + 9, 'the assistant’s', { senderDid: 'did:quor:agent:x' });
    const conversations = { [BEA]: [...talk(0), late, answer], [GROUP]: group };
    const { store, receipts, threads, unread } = start({ conversations, appLocked: true }, () => isVisible);
    threads.openThread(BEA);
    vi.runAllTimers();
    isVisible = true;
    unread.maybeSendReceiptForThread(BEA);
    expect(receipts).toEqual([]);
    store.set('appLocked', false);
    unread.maybeSendReceiptForThread(BEA);
    threads.openThread(GROUP);
    vi.runAllTimers();
    expect(receipts).toEqual([
      [BEA, T + 3, undefined],
      [CAL, T + 1, GROUP],
      [BEA, T, GROUP],
    ]);
    expect(store.get().myIdentity?.did).toBe(ME);
  } finally {
    vi.useRealTimers();
  }
});

type Shown = { inList: number; onIcon: number; line: MessageId | null; alerts: number; isTold: boolean };
const seen: Shown = { inList: 0, onIcon: 0, line: null, alerts: 0, isTold: true };
const unseen: Shown = { inList: 1, onIcon: 1, line: T, alerts: 1, isTold: false };
const bea = (more: Partial<Contact>) => ({ contacts: [person(BEA, 'Bea', more)] });
test.each<[where: string, state: Partial<AppState>, isVisible: boolean, shown: Shown]>([
  ['in the open chat', {}, true, seen],
  ['while another chat is open', { activeContactDid: CAL }, true, unseen],
  ['behind the list', { inThread: false }, true, unseen],
  ['behind the lock', { appLocked: true }, true, unseen],
  ['behind the shield', { isShielded: true }, true, unseen],
  ['behind a call in full size', { isCovered: true }, true, unseen],
  ['in a hidden page', {}, false, unseen],
  // Whether a muted chat makes a sound is decided where the alert is made.
  ['in a muted chat', { inThread: false, ...bea({ muted: true }) }, true, { ...unseen, onIcon: 0 }],
  ['in an archived chat', { inThread: false, ...bea({ archived: true }) }, true, unseen],
])('a text that arrives %s is read, or unread, in all places alike', (_where, state, isVisible, shown) => {
  const { store, alerts, receipts, unread } = start(
    { inThread: true, activeContactDid: BEA, conversations: { [BEA]: [message(T)] }, ...bea({}), ...state },
    () => isVisible,
  );
  const stop = unread.start();
  unread.bumpUnread(BEA, { id: T });
  // What comes after it without being news.
  const missed = message(T + 1, encodeCallLogControl({ reason: 'missed_remote' }), { isSystem: true });
  store.set('conversations', (all) => ({ [BEA]: [...all[BEA]!, missed] }));
  unread.maybeSendReceiptForThread(BEA);
  const [row] = chatRows(store.get(), { showArchived: false, today: T, locale: 'en' });
  expect({
    inList: row?.unread,
    onIcon: selectTotalUnread(store.get()),
    line: firstUnreadId(store.get().conversations[BEA]!),
    alerts: alerts.length,
    isTold: receipts.length > 0,
  }).toEqual(shown);
  stop();
});

test('new messages are counted where they are not read, and bring a chat back from the archive', () => {
  let isVisible = true;
  const contacts = [person(BEA, 'Bea', { archived: true }), person(CAL, 'Cal')];
  const conversations = { [BEA]: [message(T), message(T + 1)], [CAL]: [message(T)] };
  const { store, threads, unread } = start({ contacts, conversations }, () => isVisible);
  const stop = unread.start();
  threads.openThread(CAL);
  for (const did of [BEA, CAL, '']) unread.bumpUnread(did, { id: T });
  for (let i = 0; i < 2; i++) unread.bumpUnread(BEA.toUpperCase(), { id: T + 1 });
  expect(store.get().unreadByDid).toEqual({ [BEA]: 2 });
  expect(store.get().contacts[0]?.archived).toBe(false);
  // The title of a page in the background tells of what came in there.
  isVisible = false;
  unread.bumpUnread(CAL, { id: T });
  expect(store.get().unreadByDid).toEqual({ [BEA]: 2, [CAL]: 1 });
  // Opened from a notification, behind the lock.
  store.set('appLocked', true);
  threads.openThread(BEA);
  expect(store.get().unreadByDid).toEqual({ [BEA]: 2, [CAL]: 1 });
  stop();
});
