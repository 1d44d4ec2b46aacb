import { expect, onTestFinished, test, vi } from 'vitest';
import type { AppState } from '../../foundation/app';
import type { Contact, MessageId } from '../../foundation/records';
import { isSheetVisible, markSheetBegun, openSheet } from '../../foundation/sheets';
import { createUnread } from '../../messaging/receiving/unread';
import { emptyComposer } from '../../messaging/state';
import { BEA, CAL, GROUP_DID, ME, message, person, T } from '../../messaging/testing/fixtures';
import { encodeCallLogControl, encodeTypingControl } from '../../protocol/controlMessage';
import { firstUnreadId } from '../../thread/list/unreadMessages';
import { chatRows } from '../home/chatRows';
import { selectTotalUnread } from '../state/selectTotalUnread';
import { shellStore } from '../testing/shellStore';
import { createThreads } from './threads';

function start(state: Partial<AppState> = {}, isVisible = () => true) {
  const store = shellStore({
    storedStateLoaded: true,
    contacts: [person(BEA, 'Bea'), person(CAL, 'Cal'), person(GROUP_DID, 'Flat', { isGroup: true })],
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

test('a draft appears only in its own chat, and is there again when the user returns', () => {
  const { store, threads, type } = start();
  threads.openThread(BEA);
  type('dear Bea');
  // Open the other chat without leaving the first one, as a tap on a notification does.
  threads.openThread(CAL);
  expect(store.get().composer).toEqual({ ...emptyComposer, did: CAL });
  type('hi Cal');
  threads.exitThreadView();
  expect(store.get()).toMatchObject({ composer: emptyComposer, drafts: { [BEA]: 'dear Bea', [CAL]: 'hi Cal' } });
  threads.openThread(BEA.toUpperCase());
  expect(store.get()).toMatchObject({ activeContactDid: BEA, composer: { did: BEA, text: 'dear Bea' } });
});

test('a chat that the user opened and left while messages were loading does not open again after that', () => {
  const { store, threads } = start({ storedStateLoaded: false, wantedThread: BEA });
  threads.showThread(BEA);
  threads.exitThreadView();
  threads.openWanted();
  expect(store.get().inThread).toBe(false);
});

test('tapping a chat while the app starts replaces the chat that a notification was about to open', () => {
  vi.stubGlobal('location', new URL(`https://example.org/?chatWith=${CAL}&source=pwa`));
  const history = { state: null, replaceState: vi.fn() };
  vi.stubGlobal('history', history);
  onTestFinished(() => void vi.unstubAllGlobals());
  const { store, threads } = start({ openingLink: { kind: 'chat', did: CAL } });
  threads.wantThread(BEA);
  expect(store.get()).toMatchObject({ wantedThread: BEA, openingLink: null });
  // The user has opened another chat instead, so the page's address no longer names that of the notification. Otherwise a reload would open
  // it.
  expect(history.replaceState).toHaveBeenCalledWith(null, '', '/');
  // Tapping a chat does not cancel a link that adds a friend, because the user still has to answer whether to add them.
  store.set('openingLink', { kind: 'befriend', did: CAL });
  threads.wantThread(BEA);
  expect(store.get().openingLink).not.toBeNull();
});

test('going to another chat or tab hides the open sheets, and returning shows those with unfinished input again', () => {
  const { store, threads } = start({ activeTab: 'chats', callUi: { phase: 'connected' } as never, meetingUi: null });
  const names = () => store.get().openSheets.flatMap((sheet) => (isSheetVisible(store.get(), sheet) ? sheet.name : []));
  openSheet(store, 'call', {});
  openSheet(store, 'newGroup', {});
  markSheetBegun(store, store.get().openSheets.at(-1)!);
  threads.openThread(BEA);
  openSheet(store, 'attach', { did: BEA });
  openSheet(store, 'offerFiles', { did: BEA, files: [] });
  // Open another chat directly, as a tap on a notification does.
  threads.openThread(CAL);
  expect([names(), store.get().callMinimized]).toEqual([['call'], true]);
  threads.openThread(BEA);
  expect(names()).toEqual(['call', 'offerFiles']);
  threads.exitThreadView();
  expect(names()).toEqual(['call', 'newGroup']);
  store.set('callUi', { phase: 'incoming' } as never);
  store.set('callMinimized', false);
  threads.openTab('profile', 'storage');
  // A call that is still ringing is not minimised when the user opens the settings.
  expect(store.get()).toMatchObject({ callMinimized: false, activeTab: 'profile', settingsSection: 'storage' });
});

test('an unfinished edit and the draft of the same chat are both kept while another chat is open', () => {
  const editing = message(Date.now() - 1_000, 'helo', { isSelf: true });
  const { store, threads } = start({ drafts: { [BEA]: 'later' }, conversations: { [BEA]: [editing] } });
  threads.openThread(BEA);
  store.set('composer', (now) => ({ ...now, text: 'hello', editing }));
  // The user taps a notification for the chat that is open already, then one for another chat, and then goes back to the first chat.
  for (const did of [BEA, CAL, BEA]) threads.openThread(did);
  expect(store.get()).toMatchObject({ composer: { did: BEA, text: 'hello', editing }, drafts: { [BEA]: 'later' } });
});

/** A conversation whose last `unread` messages are unread. Notices by the app never count as messages. */
const talk = (unread: number) =>
  [
    message(T),
    message(T + 1, 'mine', { isSelf: true }),
    message(T + 2),
    message(T + 3, '@all tea?'),
    message(T + 4, encodeCallLogControl({ reason: 'missed_remote' }), { isSystem: true }),
  ].map((row, i) => (!row.isSelf && !row.isSystem && i >= 4 - unread ? { ...row, isUnread: true } : row));

test.each([
  ['a chat without new messages opens at its end', talk(0), {}, null, null],
  ['a new message mentions the user', talk(2), {}, T + 2, T + 3],
  ['no new message mentions the user', talk(2).slice(0, 3), {}, T + 2, T + 2],
  ['a link opens the chat at an older message', talk(2), { focusMsgId: T }, T + 2, T],
])(
  'a chat opens at the message that a link names, or else at the newest unread mention, or else at the first unread message: %s',
  (_what, messages, options, unreadDividerId, focusMsgId) => {
    const { store, threads } = start({ conversations: { [BEA]: messages } });
    threads.openThread(BEA, options);
    expect(store.get()).toMatchObject({ inThread: true, unreadDividerId, focusMsgId });
  },
);

test('only messages that the user has seen in this tab are marked as read in the other tabs', () => {
  const texts = [message(T + 1, 'a', { senderDid: BEA }), message(T, 'b', { senderDid: CAL })];
  const { threads, unread, otherTabs } = start({ conversations: { [GROUP_DID]: texts }, isCryptoLeader: true });
  threads.openThread(GROUP_DID);
  unread.bumpUnread(GROUP_DID, { id: T + 1 });
  unread.maybeSendReceiptForThread(GROUP_DID);
  // Cal's message has a smaller id than Bea's, but is only just arriving, so the user has not seen it. It must not be marked as read.
  expect(otherTabs.postRead.mock.calls).toEqual([[GROUP_DID, [T + 1]]]);
});

test('read receipts cover only messages that the user has seen, and are not sent while the page is hidden or locked', async () => {
  vi.useFakeTimers();
  try {
    let isVisible = false;
    const group = [message(T), message(T + 1, 'x', { senderDid: CAL }), message(T + 2, encodeTypingControl(true))];
    const late = message(T + 5, 'written before the others', { claimedId: T - 5 });
    // The assistant's reply is the latest message, but the friend did not write it. So the read receipt to the friend must not refer to it.
    const answer = message(T + 9, 'the assistant’s', { senderDid: 'did:quor:agent:x' });
    const conversations = { [BEA]: [...talk(0), late, answer], [GROUP_DID]: group };
    const { store, receipts, threads, unread } = start({ conversations, appLocked: true }, () => isVisible);
    threads.openThread(BEA);
    vi.runAllTimers();
    isVisible = true;
    unread.maybeSendReceiptForThread(BEA);
    expect(receipts).toEqual([]);
    store.set('appLocked', false);
    unread.maybeSendReceiptForThread(BEA);
    threads.openThread(GROUP_DID);
    vi.runAllTimers();
    expect(receipts).toEqual([
      [BEA, T + 3, undefined],
      [CAL, T + 1, GROUP_DID],
      [BEA, T, GROUP_DID],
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
  ['while the chat list is shown', { inThread: false }, true, unseen],
  ['while the app is locked', { appLocked: true }, true, unseen],
  ['while the privacy shield covers the chat', { isShielded: true }, true, unseen],
  ['while a call covers the chat', { isCovered: true }, true, unseen],
  ['while the page is hidden', {}, false, unseen],
  // This test also counts an alert for a muted chat. In the app, the service that gets the alerts leaves out muted chats.
  ['in a muted chat', { inThread: false, ...bea({ muted: true }) }, true, { ...unseen, onIcon: 0 }],
  ['in an archived chat', { inThread: false, ...bea({ archived: true }) }, true, unseen],
])(
  'the chat list, the number on the icon, alerts and read receipts agree whether the user has read a new message: %s',
  (_where, state, isVisible, shown) => {
    const { store, alerts, receipts, unread } = start(
      { inThread: true, activeContactDid: BEA, conversations: { [BEA]: [message(T)] }, ...bea({}), ...state },
      () => isVisible,
    );
    const stop = unread.start();
    unread.bumpUnread(BEA, { id: T });
    // A message about a missed call does not count as unread.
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
  },
);

test('new messages count as unread in chats that are not open, and bring a chat back from the archive', () => {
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
  // While the page is hidden, new messages in the open chat count as unread, too.
  isVisible = false;
  unread.bumpUnread(CAL, { id: T });
  expect(store.get().unreadByDid).toEqual({ [BEA]: 2, [CAL]: 1 });
  // While the app is locked, opening a chat does not mark it as read.
  store.set('appLocked', true);
  threads.openThread(BEA);
  expect(store.get().unreadByDid).toEqual({ [BEA]: 2, [CAL]: 1 });
  stop();
});
