import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { stubPage } from '../../device/testing/stubPage';
import type { AppState } from '../../foundation/app';
import type { Did } from '../../foundation/records';
import { encodeExpireControl, encodePeerOfflineControl, parseControlMessage } from '../../protocol/controlMessage';
import { changeRows } from '../changeRows';
import { setOutgoingStatus } from '../conversations';
import { createMessageClock } from '../messageClock';
import { ProfileStore } from '../stored/profileStore';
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
import { forgetProfileSent } from './sentProfiles';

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
  const world = { isOnline: true, keyless: '', tries: 0, sent: [] as [Did, string][] };
  const send = async (to: Did, text: string) => {
    world.tries++;
    if (to === world.keyless) return { outcome: 'failed' as const, error: new Error('No keys') };
    if (world.isOnline) world.sent.push([to, text]);
    return { outcome: world.isOnline ? ('sent' as const) : ('failed' as const) };
  };
  const signals = createPeerSignals({
    store,
    services: {
      sendControl: send,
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
    world.sent.splice(0).map(([to, text]) => {
      const control = parseControlMessage(text);
      return `${to === BEA ? 'Bea' : to === CAL ? 'Cal' : to} ${control?.kind} ${control?.kind === 'typing' ? control.active : ''}`.trim();
    });
  return { store, world, signals, sentKinds };
}

test('a photo that arrives after later messages were read counts as read only when its reader has seen it', () => {
  const [photo, text] = [1, 2].map((id) => message(T + id, '', { isSelf: true, status: 'sent' }));
  const { store, signals } = open({ conversations: { [BEA]: [photo!, text!], [GROUP_DID]: [photo!, text!] } });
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

test('a message that was read before the gateway confirmed it is marked as read after the confirmation', () => {
  const thread = ['sending', 'sending', 'failed', 'sent'] as const;
  const rows = thread.map((status, i) => message(T + i, '', { isSelf: true, status }));
  const { store, signals } = open({ conversations: { [BEA]: rows } });
  signals.applyPeerReceipt(BEA, T + 3);
  signals.applyPeerDelivered(BEA, T + 3);
  const statuses = () => store.get().conversations[BEA]?.map(({ status }) => status);
  expect(statuses()).toEqual(['sending', 'sending', 'failed', 'read']);
  for (const [i, status] of (['sent', 'failed', 'sent'] as const).entries())
    store.set('conversations', (all) => setOutgoingStatus(all, BEA, T + i, status));
  expect(statuses()).toEqual(['read', 'failed', 'sent', 'read']);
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

describe('sending the user’s profile', () => {
  test('a friend who sends their profile gets the user’s at most every 8 s, and a broadcast skips friends who have its current version', async () => {
    const { signals, sentKinds } = open({ blockedPeers: [] });
    signals.maybeExchangeProfile(BEA);
    signals.maybeExchangeProfile(BEA);
    signals.maybeExchangeProfile(CAL);
    await vi.advanceTimersByTimeAsync(7_999);
    signals.maybeExchangeProfile(BEA);
    expect(sentKinds()).toEqual(['Bea profile']);
    signals.maybeExchangeProfile(BEA, true);
    await vi.advanceTimersByTimeAsync(1);
    signals.maybeExchangeProfile(BEA);
    expect(sentKinds()).toEqual(['Bea profile', 'Bea profile']);

    await signals.broadcastProfile();
    expect(sentKinds()).toEqual([]);
  });

  const DAY_MS = 86_400_000;
  const choose = (nickname: string) => ProfileStore.choose({ nickname });
  test.each<[what: string, meanwhile: () => unknown, isTold: boolean]>([
    ['nothing has changed', () => {}, false],
    ['the user has changed their name', () => choose('Two'), true],
    ['the user has changed their name and then returned to the old one', () => [choose('Two'), choose('One')], true],
    ['a friend has begun a new session, perhaps on a new phone', () => forgetProfileSent(BEA), true],
    ['the user was away for longer than gateways keep envelopes', () => vi.setSystemTime(T + 31 * DAY_MS), true],
    ['nothing is stored, as for a new friend', () => localStorage.clear(), true],
  ])(
    'after a restart, a friend gets the user’s profile again only if something has changed (%s)',
    async (_what, meanwhile, isTold) => {
      choose('One');
      const evening = open({ blockedPeers: [] });
      await evening.signals.broadcastProfile();
      expect(evening.sentKinds()).toEqual(['Bea profile']);
      meanwhile();
      const morning = open({ blockedPeers: [] });
      await morning.signals.broadcastProfile();
      expect(morning.sentKinds()).toEqual(isTold ? ['Bea profile'] : []);
    },
  );

  test('after a restart, the user’s profile is sent to friends who did not get it before, and to new friends', async () => {
    const contacts = [person(BEA, 'Bea'), person(CAL, 'Cal')];
    const first = open({ contacts, blockedPeers: [{ did: CAL } as never] });
    await first.signals.broadcastProfile();
    expect(first.sentKinds()).toEqual(['Bea profile']);
    const second = open({ contacts });
    await second.signals.broadcastProfile();
    expect(second.sentKinds()).toEqual(['Cal profile']);
  });

  test('if the user changes their profile twice within ten minutes after friends got it, it is sent only once more, when that time is over', async () => {
    const { signals, world, sentKinds } = open({ blockedPeers: [] });
    await signals.broadcastProfile();
    expect(sentKinds()).toEqual(['Bea profile']);
    for (const nickname of ['One', 'Two']) {
      await vi.advanceTimersByTimeAsync(60_000);
      ProfileStore.save({ nickname, avatarEmoji: '🙂' });
      await signals.broadcastProfile();
    }
    expect(sentKinds()).toEqual([]);
    await vi.advanceTimersByTimeAsync(480_000);
    expect(world.sent.map(([, text]) => parseControlMessage(text))).toMatchObject([{ nickname: 'Two' }]);
    await vi.advanceTimersByTimeAsync(3_600_000);
    expect(sentKinds()).toEqual(['Bea profile']);
  });

  test('if the user’s profile cannot be sent while the device is offline, it is sent later', async () => {
    const { signals, world, sentKinds } = open({ blockedPeers: [] });
    world.isOnline = false;
    const telling = signals.broadcastProfile();
    await vi.advanceTimersByTimeAsync(2_000);
    await telling;
    world.isOnline = true;
    await signals.broadcastProfile();
    expect(sentKinds()).toEqual(['Bea profile']);
  });

  test('if a friend’s keys cannot be fetched, only this friend gets the user’s profile again ten minutes later', async () => {
    const { signals, world, sentKinds } = open({ contacts: [person(BEA, 'Bea'), person(CAL, 'Cal')] });
    world.keyless = BEA;
    await signals.broadcastProfile();
    expect(sentKinds()).toEqual(['Cal profile']);
    world.keyless = '';
    // The app broadcasts the profile after each login, so this is the second broadcast.
    await signals.broadcastProfile();
    await vi.advanceTimersByTimeAsync(3_600_000);
    expect(sentKinds()).toEqual(['Bea profile']);
  });

  test('attempts to send the user’s profile to a friend who cannot be reached become rarer', async () => {
    const { signals, world } = open({ contacts: [person(BEA, 'Bea')] });
    world.keyless = BEA;
    await signals.broadcastProfile();
    await vi.advanceTimersByTimeAsync(30 * 86_400_000);
    expect(world.tries).toBeLessThan(50);
  });

  test.each([true, false])(
    'the user’s changed profile is sent ten minutes after the former one, even if the clock was set back (online at that time: %s)',
    async (isOnline) => {
      const { signals, world, sentKinds } = open({ blockedPeers: [] });
      await signals.broadcastProfile();
      ProfileStore.save({ nickname: 'One', avatarEmoji: '🙂' });
      await signals.broadcastProfile();
      sentKinds();
      world.isOnline = isOnline;
      vi.setSystemTime(T - 300_000);
      await vi.advanceTimersByTimeAsync(602_000);
      world.isOnline = true;
      await signals.broadcastProfile();
      expect(sentKinds()).toEqual(['Bea profile']);
    },
  );

  test('the user’s profile is sent at the third attempt if two have failed, and contains the stored name', async () => {
    ProfileStore.save({ nickname: 'Myself', avatarEmoji: '🙂' });
    const { signals, world } = open();
    world.isOnline = false;
    const sending = signals.sendProfileTo(BEA);
    await vi.advanceTimersByTimeAsync(450);
    world.isOnline = true;
    await vi.advanceTimersByTimeAsync(900);
    await sending;
    expect(world.sent.map(([, text]) => parseControlMessage(text))).toMatchObject([{ nickname: 'Myself' }]);
  });
});

test('a new timer for disappearing messages is stored, noted in the conversation, and sent to the other people there', async () => {
  const { store, signals, world } = open({
    contacts: [
      person(BEA, 'Bea'),
      person(GROUP_DID, 'Us', { isGroup: true, memberDids: [BEA, ME] }),
      person(CAL, 'Gone', { isGroup: true, groupClosed: true }),
    ],
  });
  for (const did of [BEA, GROUP_DID, CAL, ASSISTANT_DID]) await signals.sendExpireSetting(did, 300);
  const text = encodeExpireControl(300);
  expect(world.sent).toEqual([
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
  const { store, signals, world } = open({
    contacts: [person(BEA, 'Bea', { expireAfterSec: 300, expireSetAt: T + 9 })],
  });
  await signals.sendExpireSetting(BEA, 0);
  expect(store.get().contacts[0]?.expireAfterSec).toBe(0);
  expect(world.sent).toEqual([[BEA, encodeExpireControl(0, T + 10)]]);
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
