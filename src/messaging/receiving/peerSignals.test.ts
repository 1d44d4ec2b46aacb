import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { stubPage } from '../../device/testing/stubPage';
import type { AppState } from '../../foundation/app';
import type { Did } from '../../foundation/records';
import { encodeExpireControl, encodePeerOfflineControl, parseControlMessage } from '../../protocol/controlMessage';
import { serializePendingMedia } from '../../protocol/media';
import { changeRows } from '../changeRows';
import { setOutgoingStatus } from '../conversations';
import { createMessageClock } from '../messageClock';
import {
  BEA,
  CAL,
  GROUP_DID,
  ME,
  message,
  messagingStore,
  notHiding,
  onlyDevice,
  person,
  T,
} from '../testing/fixtures';
import { createPeerSignals } from './peerSignals';

beforeEach(() => {
  stubPage();
  vi.useFakeTimers({ now: T });
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

const ASSISTANT_DID = 'did:quor:agent:helper';

function open(state: Partial<AppState> = {}) {
  const contacts = [
    person(BEA, 'Bea'),
    person(CAL, 'Cal', { unconfirmed: true }),
    person(GROUP_DID, 'Us', { isGroup: true }),
  ];
  const store = messagingStore({ contacts, activeContactDid: BEA, ...state });
  const sent: [Did, string][] = [];
  const signals = createPeerSignals({
    store,
    services: {
      sendControl: async (to, text) => {
        sent.push([to, text]);
        return { outcome: 'sent' };
      },
      presenceGuard: notHiding,
      otherDevice: onlyDevice,
      messageOutbox: { sendMissing: async () => {} },
      receipts: { closeGaps: () => {} },
      stateSaver: {
        reread: async () => {},
        changeMessages: (changes) => store.set('conversations', (all) => changeRows(all, changes)),
      },
    },
    now: Date.now,
    nextMessageId: createMessageClock(Date.now),
  });
  /** Each signal that was sent since this function was last called: its receiver and kind. */
  const sentKinds = () =>
    sent.splice(0).map(([to, text]) => {
      const control = parseControlMessage(text);
      return `${to === BEA ? 'Bea' : to === CAL ? 'Cal' : to} ${control?.kind} ${control?.kind === 'typing' ? control.active : ''}`.trim();
    });
  return { store, sent, signals, sentKinds };
}

test.each([true, false])(
  'a failed message that is sent again after later ones were read counts as read only when its reader has seen it (in the leading tab: %s)',
  (isCryptoLeader) => {
    const [again, text] = [1, 2].map((id) => message(T + id, '', { isSelf: true, status: 'sent' }));
    const conversations = { [BEA]: [again!, text!], [GROUP_DID]: [again!, text!] };
    const { store, signals } = open({ conversations, isCryptoLeader });
    const said = () => [BEA, GROUP_DID].map((did) => store.get().conversations[did]!.map(({ status }) => status));
    for (const group of [undefined, GROUP_DID]) signals.applyPeerReceipt(BEA, T + 2, group);
    const unseen = { stretches: [[T, T + 1] as const] };
    for (const group of [undefined, GROUP_DID]) signals.applyPeerReceipt(BEA, T + 2, group, unseen);
    expect(said()).toEqual([
      ['delivered', 'read'],
      ['sent', 'read'],
    ]);
    for (const group of [undefined, GROUP_DID]) signals.applyPeerReceipt(BEA, T + 2, group);
    expect(said()).toEqual([
      ['read', 'read'],
      ['read', 'read'],
    ]);
  },
);

test('a receipt for a text that was sent during the upload of a file does not count for the file', () => {
  const pending = { type: 'pending_media_v1', id: T + 1, mime: 'text/plain', size: 1, name: 'a', state: 'uploading' };
  const file = message(T + 1, JSON.stringify(pending), { isSelf: true, status: 'sending' });
  const text = message(T + 2, '', { isSelf: true, status: 'sent' });
  const { store, signals } = open({ conversations: { [BEA]: [file, text], [GROUP_DID]: [file, text] } });
  signals.applyPeerDelivered(BEA, T + 2);
  for (const group of [undefined, GROUP_DID]) signals.applyPeerReceipt(BEA, T + 2, group);
  // The upload ends, and the gateway accepts the file.
  for (const did of [BEA, GROUP_DID]) {
    store.set('conversations', (all) => setOutgoingStatus(all, did, file.id, 'sent'));
    const shown = store.get().conversations[did]!.map(({ status, readByDids }) => [status, readByDids?.length]);
    expect(shown).toEqual([
      ['sent', undefined],
      ['read', did === GROUP_DID ? 1 : undefined],
    ]);
  }
});

test('a receipt covers earlier messages that were sent, but an unconfirmed message only if the receipt names it', () => {
  const own = (id: number, status?: 'sent' | 'delivered' | 'read' | 'failed' | 'sending') =>
    message(T + id, '', { isSelf: true, status });
  const thread = [
    own(1, 'read'),
    own(2, 'sent'),
    own(3, 'failed'),
    message(T + 4),
    own(5, 'delivered'),
    own(6, 'sending'),
    own(7, 'sent'),
    message(T + 8, encodePeerOfflineControl('Bea'), { isSystem: true }),
  ];
  const { store, signals } = open({ conversations: { [BEA]: thread } });
  const statuses = () => store.get().conversations[BEA]?.map(({ status }) => status);

  signals.applyPeerDelivered(BEA, T + 5);
  expect(statuses()).toEqual(['read', 'delivered', 'failed', undefined, 'delivered', 'sending', 'sent']);
  signals.applyPeerReceipt(BEA, T + 6);
  expect(statuses()).toEqual(['read', 'read', 'failed', undefined, 'read', 'read', 'sent']);
  const before = store.get().conversations;
  signals.applyPeerReceipt(BEA, T + 6);
  signals.applyPeerDelivered(BEA, T + 6);
  expect(store.get().conversations).toBe(before);
});

test('a message that was read before the gateway confirmed it is marked as read after the confirmation, but not one whose file was still being uploaded', () => {
  const thread = ['sending', 'sending', 'failed', 'sent'] as const;
  const file = { type: 'pending_media_v1', id: T - 1, mime: 'image/png', size: 1, name: 'a', state: 'queued' } as const;
  const rows = [
    message(T - 1, serializePendingMedia(file), { isSelf: true, status: 'sending' }),
    ...thread.map((status, i) => message(T + i, '', { isSelf: true, status })),
  ];
  const { store, signals } = open({ conversations: { [BEA]: rows } });
  signals.applyPeerReceipt(BEA, T + 3);
  signals.applyPeerDelivered(BEA, T + 3);
  const statuses = () => store.get().conversations[BEA]?.map(({ status }) => status);
  expect(statuses()).toEqual(['sending', 'sending', 'sending', 'failed', 'read']);
  for (const [i, status] of (['sent', 'sent', 'failed', 'sent'] as const).entries())
    store.set('conversations', (all) => setOutgoingStatus(all, BEA, T + i - 1, status));
  expect(statuses()).toEqual(['sent', 'read', 'failed', 'sent', 'read']);
});

test('a group message lists the members who have read it', () => {
  const { store, signals } = open({
    conversations: { [GROUP_DID]: [message(T, '', { isSelf: true, status: 'sent' })] },
  });
  for (const reader of [BEA, CAL, BEA]) signals.applyPeerReceipt(reader, T, GROUP_DID);
  expect(store.get().conversations[GROUP_DID]).toMatchObject([{ status: 'read', readByDids: [BEA, CAL] }]);
});

test('group members do not count as readers of messages that were written while they were not in the group', () => {
  const own = (id: number) => message(T + id, '', { isSelf: true, status: 'sent' });
  const notice = (id: number, fields: object) =>
    message(T + id, JSON.stringify({ groupId: GROUP_DID, ...fields }), { isSystem: true });
  const thread = [
    own(1),
    notice(2, { kind: 'group_leave', leaverDid: CAL, leaverName: 'Cal' }),
    own(3),
    notice(4, { kind: 'group_add', added: [BEA, CAL], addedNames: ['Bea', 'Cal'], byName: 'Me' }),
    own(5),
  ];
  const { store, signals } = open({ conversations: { [GROUP_DID]: thread } });
  const readers = () => store.get().conversations[GROUP_DID]!.flatMap((row) => (row.isSystem ? [] : [row.readByDids]));
  signals.applyPeerReceipt(BEA, T + 5, GROUP_DID);
  signals.applyPeerReceipt(CAL, T + 5, GROUP_DID);
  expect(readers()).toEqual([[CAL], undefined, [BEA, CAL]]);
  // This message was written before Bea joined the group, but waited for a connection and was sent afterwards. The receipt names it, so
  // she has read it.
  signals.applyPeerReceipt(BEA, T + 3, GROUP_DID);
  expect(readers()).toEqual([[CAL], [BEA], [BEA, CAL]]);
});

test('the user’s typing is not shown to strangers, groups or the assistant', async () => {
  const { signals, sentKinds } = open({ activeContactDid: GROUP_DID });
  for (const did of [GROUP_DID, ASSISTANT_DID, CAL, '']) await signals.sendTypingSignal(did, true);
  signals.notifyTypingActivity();
  expect(sentKinds()).toEqual([]);
});

test('if the user sets a new timer for disappearing messages, it is stored, noted in the conversation, and sent to the other people there', async () => {
  const { store, signals, sent } = open({
    contacts: [
      person(BEA, 'Bea'),
      person(GROUP_DID, 'Us', { isGroup: true, memberDids: [BEA, ME] }),
      person(CAL, 'Gone', { isGroup: true, groupClosed: true }),
    ],
  });
  for (const did of [BEA, GROUP_DID, CAL, ASSISTANT_DID]) await signals.sendExpireSetting(did, 300);
  const text = encodeExpireControl(300);
  expect(sent).toEqual([
    [BEA, encodeExpireControl(300, T)],
    [GROUP_DID, encodeExpireControl(300, T + 1)],
  ]);
  expect(store.get().contacts.map(({ expireAfterSec }) => expireAfterSec)).toEqual([300, 300, undefined]);
  expect(store.get().conversations).toMatchObject({
    [BEA]: [{ text, isSelf: true, isSystem: true }],
    [GROUP_DID]: [{ text }],
  });
});

test('if two people change the timer of disappearing messages at the same time, the later choice counts for both', () => {
  const choices = [
    [300, T + 5],
    [60, T + 3],
    [30, T + 5],
  ] as const;
  for (const order of [choices, choices.toReversed()]) {
    const { store, signals } = open();
    for (const [seconds, setAt] of order) signals.applyExpireSetting(BEA, seconds, seconds === 60, setAt);
    expect(store.get().contacts[0]?.expireAfterSec).toBe(300);
    expect(store.get().conversations[BEA]?.map(({ id }) => id)).toEqual([T + 3, T + 5, T + 6]);
  }
});

test('a friend’s new timer for disappearing messages adds one notice at the time of its arrival, or at the time of the friend’s choice if the user has chosen another timer since', () => {
  const talk = [message(T, 'yesterday'), message(T + 50, 'today')];
  const { store, signals } = open({ conversations: { [BEA]: talk } });
  const shown = () =>
    store.get().conversations[BEA]?.map(({ id, isSystem }) => `${id - T}${isSystem ? ' notice' : ''}`);
  for (const arrivedAt of [T + 60, T + 70]) signals.applyExpireSetting(BEA, 1, true, T + 1, arrivedAt);
  expect(shown()).toEqual(['0', '50', '60 notice']);
  signals.applyExpireSetting(BEA, 300, false, T + 80);
  signals.applyExpireSetting(BEA, 2, true, T + 2, T + 90);
  expect(shown()).toEqual(['0', '2 notice', '50', '60 notice', '80 notice']);
});

test('a new timer for disappearing messages counts for both people even if the clock was set back since the last one', async () => {
  const { store, signals, sent } = open({
    contacts: [person(BEA, 'Bea', { expireAfterSec: 300, expireSetAt: T + 9 })],
  });
  await signals.sendExpireSetting(BEA, 0);
  expect(store.get().contacts[0]?.expireAfterSec).toBe(0);
  expect(sent).toEqual([[BEA, encodeExpireControl(0, T + 10)]]);
});

test('a typing signal is repeated every 2.5 s, ends 3 s after the last key, and goes to another person when the user changes the conversation', async () => {
  const { store, signals, sentKinds } = open({ contacts: [person(BEA, 'Bea'), person(CAL, 'Cal')] });
  for (const pauseMs of [0, 2_499, 1]) {
    await vi.advanceTimersByTimeAsync(pauseMs);
    signals.notifyTypingActivity();
  }
  expect(sentKinds()).toEqual(['Bea typing true', 'Bea typing true']);
  await vi.advanceTimersByTimeAsync(3_000);
  expect(sentKinds()).toEqual(['Bea typing false']);

  signals.notifyTypingActivity();
  store.set('activeContactDid', CAL);
  signals.notifyTypingActivity();
  signals.stopTypingSignal();
  signals.stopTypingSignal();
  await vi.advanceTimersByTimeAsync(10_000);
  expect(sentKinds()).toEqual(['Bea typing true', 'Bea typing false', 'Cal typing true', 'Cal typing false']);
});

test('a friend is shown as typing until they stop, or until their signal is not repeated', () => {
  const { store, signals } = open();
  signals.applyPeerTyping(BEA, true);
  signals.applyPeerTyping(CAL, true);
  signals.applyPeerTyping(CAL, false);
  expect(store.get().peerTyping).toEqual({ [BEA]: true });
  vi.advanceTimersByTime(3_500);
  signals.applyPeerTyping(BEA, true);
  vi.advanceTimersByTime(3_500);
  expect(store.get().peerTyping).toEqual({ [BEA]: true });
  vi.advanceTimersByTime(100);
  expect(store.get().peerTyping).toEqual({});
});
