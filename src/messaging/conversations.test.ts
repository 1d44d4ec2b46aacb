import { describe, expect, test } from 'vitest';
import type { ChatMessage, MessageStatus } from '../foundation/records';
import { encodeExpireControl, encodeSessionNoticeControl } from '../protocol/controlMessage';
import { messageContent, plainTextOf } from '../protocol/messageContent';
import { decodeEnvelope, encodeRichMessage } from '../protocol/messageEnvelope';
import { ensureContact, updateContact, upsertGroupContact } from './contactList';
import { applyControl } from './controlKinds';
import {
  appendMessages,
  clearConversation,
  failLostSends,
  markRead,
  removeDidEntry,
  resolveConversationKey,
  setOutgoingStatus,
} from './conversations';
import { createMessageClock } from './messageClock';
import { placeOf, placeTaken, sortMessagesCausally, standingAt } from './messageOrder';
import {
  applyMessageEdit,
  applyRecall,
  asItStood,
  canBeNamed,
  findMessage,
  type MessageName,
  toggleReaction,
} from './messageReducers';
import { advanceStatus } from './messageStatus';

import { BEA, CAL, GROUP_DID, ME, message, messagingStore, person, T } from './testing/fixtures';

const ids = (messages: readonly ChatMessage[] | undefined) => messages?.map(({ id }) => id);

test('a conversation is found by its DID in any letter case', () => {
  const alias = BEA.toUpperCase();
  expect(resolveConversationKey({ [BEA]: [] }, alias)).toBe(BEA);
  expect(resolveConversationKey({ [alias]: [] }, BEA)).toBe(alias);
  expect(resolveConversationKey({}, alias)).toBe(BEA);
  expect(Object.keys(appendMessages({ [alias]: [] }, BEA, message(T)))).toEqual([alias]);
});

test('new messages are sorted into a conversation without duplicates, and push out the oldest read ones if it has more than a thousand', () => {
  const one = appendMessages({}, BEA, [message(T + 2), message(T), message(T + 2, 'later copy')]);
  expect(one[BEA]?.map(({ text }) => text)).toEqual([`text ${T}`, 'later copy']);
  expect(appendMessages(one, BEA, [])).toBe(one);

  const full = appendMessages(
    {},
    BEA,
    Array.from({ length: 1000 }, (_, i) => message(T + i)),
  );
  expect(ids(appendMessages(full, BEA, message(T - 1))[BEA])?.[0]).toBe(T);
  expect(ids(appendMessages(full, BEA, message(T + 1000))[BEA])?.[0]).toBe(T + 1);
  const restored = { [BEA]: Array.from({ length: 1500 }, (_, i) => message(T + i)) };
  expect(appendMessages(restored, BEA, message(T))[BEA]).toHaveLength(1500);
  // Each new message removes at most two read ones from a conversation that is too long, because the user may be reading the oldest.
  expect(appendMessages(restored, BEA, message(T + 1500))[BEA]).toHaveLength(1499);

  const notice = (id: number) => ({ ...message(id), isSystem: true });
  const notices = Array.from({ length: 1500 }, (_, i) => notice(T + 1000 + i));
  const kept = appendMessages(full, BEA, notices)[BEA]!;
  expect([kept.length, kept[0]!.id, kept[999]!.id, kept[1000]!.id]).toEqual([2000, T, T + 999, T + 1500]);
  // Messages that wait for their decryption key do not push read messages out of a full conversation.
  const waiting = notices.map(({ id }) => message(id, '', { canSyncGroup: true }));
  expect(appendMessages(full, BEA, waiting)[BEA]).toHaveLength(2500);
});

test('a conversation keeps its newest five thousand unread messages', () => {
  let all = appendMessages(
    {},
    BEA,
    Array.from({ length: 1000 }, (_, i) => message(T + i)),
  );
  for (const count of [1_200, 5_100]) {
    const night = Array.from({ length: count }, (_, i) => message(T + 10_000 + i, 'news', { isUnread: true }));
    all = appendMessages(all, BEA, night);
    expect(all[BEA]?.filter(({ isUnread }) => isUnread)).toHaveLength(Math.min(count, 5_000));
    expect(all[BEA]?.filter(({ isUnread }) => !isUnread)).toHaveLength(1_000);
  }
  all = markRead(all, BEA);
  for (let i = 0; i < 10; i++) all = appendMessages(all, BEA, message(T + 20_000 + i));
  expect(all[BEA]).toHaveLength(5_990);
});

test('a person who writes or edits endlessly displaces only their own oldest messages', () => {
  const store = messagingStore({ conversations: { [BEA]: [message(T - 1, 'mine', { isSelf: true })] } });
  const source = { threadDid: BEA, actorDid: BEA, isSelf: false, rowId: T };
  const texts = () =>
    store
      .get()
      .conversations[BEA]!.flatMap(({ text, editHistory = [] }) => [text, ...editHistory.map((one) => one.text)]);
  const add = (id: number, text?: string) =>
    store.set('conversations', (all) => appendMessages(all, BEA, message(id, text)));
  for (let i = 0; i < 300; i++) {
    add(T + i);
    for (let n = 0; n < 6; n++)
      applyControl({ kind: 'edit', msgId: T + i, newText: `${n}`.repeat(4_000), editedAt: T + n }, source, {
        store,
        services: {} as never,
      });
  }
  expect(texts().join('').length).toBeLessThan(4_000_001);
  expect(texts().length).toBeGreaterThan(900);
  add(T + 300, 'x'.repeat(3_999_000));
  expect(ids(store.get().conversations[BEA])).toEqual([T - 1, T + 300]);
});

test('adding a message that the conversation already contains changes only its status', () => {
  const before = { [BEA]: [message(T, 'hi', { status: 'sending' })] };
  const known = message(T, 'other', { status: 'sent' });
  expect(appendMessages(before, BEA, known)[BEA]).toEqual([message(T, 'hi', { status: 'sent' })]);
  expect(appendMessages(before, BEA, message(T, 'hi', { status: 'sending' }))).toBe(before);
  expect(appendMessages(before, BEA, [known, message(T + 1)])[BEA]?.[0]?.status).toBe('sending');
});

test('messages are sorted by time, then counter, then sender, then id; a message without any usable time comes before all others', () => {
  const stamped = (id: number, logicalCounter: number, senderDid: string) =>
    message(id, '', { causalEntry: { wallTime: T, logicalCounter, senderDid } });
  const sorted = [message(5), message(7), message(T - 1), stamped(9, 0, CAL), stamped(8, 1, BEA), stamped(10, 1, BEA)];
  expect(ids(sortMessagesCausally([...sorted].reverse()))).toEqual(ids(sorted));
});

test('messages of one writer keep their order, and messages that wait to be sent stand below all others', () => {
  const HOUR = 3_600_000;
  const own = (id: number, takenAt?: number) => {
    const causalEntry = takenAt ? standingAt(placeTaken(placeOf(id, takenAt - 20), takenAt), ME) : undefined;
    return message(id, '', { isSelf: true, status: takenAt ? 'sent' : 'sending', takenAt, causalEntry });
  };
  const theirs = (id: number) => message(id, '', { takenAt: id + 20 });
  const waited = [own(T), own(T + HOUR - 9_000), own(T + HOUR)];
  const answers = [theirs(T + HOUR / 2), theirs(T + HOUR + 1_000)];
  const order = (...rows: ChatMessage[]) => sortMessagesCausally(rows).map(({ id }) => id - T);
  expect(order(...waited, ...answers)).toEqual([HOUR / 2, HOUR + 1_000, 0, HOUR - 9_000, HOUR]);
  // The gateway accepts the waiting messages one after the other. They keep their order meanwhile.
  const taken = waited.map(({ id }, i) => own(id, T + HOUR + 2_000 + i));
  for (const count of [1, 2, 3])
    expect(order(...taken.slice(0, count), ...waited.slice(count))).toEqual([0, HOUR - 9_000, HOUR]);
  // The clock was a day ahead when this message got its id.
  expect(order(own(T + 24 * HOUR, T + 50), theirs(T + 10), theirs(T + 100))).toEqual([10, 24 * HOUR, 100]);
});

test('a cleared conversation stays in the list of chats', () => {
  const current = { [BEA.toUpperCase()]: [message(T)], [CAL]: [message(T)] };
  expect(clearConversation(current, BEA)).toEqual({ [BEA]: [], [CAL]: [message(T)] });
  expect(removeDidEntry(current, ME)).toBe(current);
});

test('each person has one reaction to a message, and the empty emoji removes it', () => {
  const react = (list: readonly ChatMessage[], did: string, emoji: string) =>
    toggleReaction(list, { msgId: T }, did, emoji);
  const both = react(react([message(T)], BEA, '👍'), ME, '👍');
  expect(both[0]?.reactions).toEqual([{ emoji: '👍', dids: [BEA, ME] }]);
  expect(react(both, BEA.toUpperCase(), '🙏')[0]?.reactions).toEqual([
    { emoji: '👍', dids: [ME] },
    { emoji: '🙏', dids: [BEA] },
  ]);
  expect(react(react(both, BEA, ''), ME, '')[0]?.reactions).toBeUndefined();

  // The older reaction arrives last, because its first decryption failed.
  let all: readonly ChatMessage[] = [message(T)];
  for (const [emoji, chosenAt] of [
    ['🙏', T + 20],
    ['👍', T + 10],
  ] as const)
    all = toggleReaction(all, { msgId: T }, BEA, emoji, { chosenAt });
  expect(all[0]?.reactions).toEqual([{ emoji: '🙏', dids: [BEA] }]);
});

test('only the sender can edit or unsend a message, and an unsent one cannot be edited', () => {
  const list = [message(T, 'helo', { reactions: [{ emoji: '👍', dids: [ME] }], pinned: true })];
  expect(applyMessageEdit(list, T, 'x', T, ME)).toBe(list);
  const once = applyMessageEdit(list, T, 'hello', T + 10, BEA, T + 15);
  const twice = applyMessageEdit(once, T, 'hello!', T + 20, BEA, T + 25);
  expect(twice[0]).toMatchObject({ text: encodeRichMessage({ id: T, body: 'hello!' }), editedAt: T + 20 });
  expect(twice[0]?.editHistory).toEqual([
    { text: 'helo', editedAt: T, until: T + 15 },
    { text: 'hello', editedAt: T + 10, until: T + 25 },
  ]);

  const often = Array.from({ length: 99 }, (_, i) => `version ${i}`).reduce<readonly ChatMessage[]>(
    (all, text) => applyMessageEdit(all, T, text, T, BEA),
    list,
  );
  expect(often[0]?.editHistory?.map(({ text }) => text)).toEqual([93, 94, 95, 96, 97].map((n) => `version ${n}`));

  const reply = { id: T - 1, senderDid: ME, senderName: 'Me', text: 'how?' };
  const answer = message(T, encodeRichMessage({ body: 'lik so', id: T, reply }));
  const [edited] = applyMessageEdit([answer], T, 'like so', T + 10, BEA);
  expect(decodeEnvelope(edited!.text)).toMatchObject({ body: 'like so', id: T, reply });
  expect(edited!.editHistory).toMatchObject([{ text: 'lik so', editedAt: T }]);

  expect(applyRecall(list, T, ME)).toBe(list);
  const recalled = applyRecall(list, T, BEA);
  expect(recalled[0]).toMatchObject({ text: '', recalled: true, pinned: false });
  expect(recalled[0]?.recalledText).toBeUndefined();
  expect(applyRecall(twice, T, BEA)[0]?.editHistory).toBeUndefined();
  expect(applyMessageEdit(recalled, T, 'x', T, BEA)).toBe(recalled);
  const unsend = (text: string) => applyRecall([message(T, text, { isSelf: true })], T, ME)[0]?.recalledText;
  expect(unsend(encodeRichMessage({ body: 'mine', id: T }))).toBe('mine');
  expect(unsend(JSON.stringify({ type: 'location_v1', lat: 1, lon: 2 }))).toBeUndefined();
});

test('other people can neither change nor fake notices of the app', () => {
  const notice = [message(T, encodeExpireControl(300), { isSystem: true })];
  expect(applyMessageEdit(notice, T, 'Tell us your 12 words', T, BEA)).toBe(notice);
  expect(applyRecall(notice, T, BEA)).toBe(notice);
  const [edited] = applyMessageEdit([message(T, 'hi')], T, encodeSessionNoticeControl('manual'), T, BEA);
  expect(messageContent(edited!).control).toBeUndefined();
});

describe('if several messages have the same id, each action finds the right one', () => {
  const agent = 'did:quor:agent:helper';
  const moved = message(T + 500, 'gave way', { claimedId: T });
  const mine = message(T, 'in its place', { isSelf: true });
  const cals = message(T + 900, 'from another day', { senderDid: CAL, claimedId: T });
  const answer = message(T + 2_000, 'tea', { senderDid: agent });
  const notice = message(T + 3_000, encodeExpireControl(300), { isSystem: true });
  const thread = [mine, moved, cals, answer, notice];

  test.each<[string, MessageName, ChatMessage | undefined]>([
    [
      'if several messages have the same id, the given author decides which one is found',
      { msgId: T, author: BEA.toUpperCase() },
      moved,
    ],
    [
      'a message is found by the id from its author, although this device has given it another one',
      { msgId: T, author: CAL },
      cals,
    ],
    ['without an author, the message that kept its id is found', { msgId: T }, mine],
    ['nothing is found if the author wrote no message with this id', { msgId: T, author: GROUP_DID }, undefined],
    ['an id that only this device uses for the message finds nothing', { msgId: T + 500, author: BEA }, undefined],
    ['an answer of the assistant is found by the person who asked', { msgId: T + 2_000, author: ME }, answer],
    ['a question is found by the assistant that answered it', { msgId: T, author: agent }, mine],
    ['notices are never found', { msgId: T + 3_000 }, undefined],
  ])('the right message is found by its id and author: %s', (_what, name, expected) =>
    expect(findMessage(thread, name)).toBe(expected),
  );

  test('a message can be unsent only by its author, and an answer of the assistant only by the person who asked', () => {
    expect(applyRecall(thread, T, BEA)).toEqual(thread.with(1, expect.objectContaining({ recalled: true })));
    expect(applyRecall(thread, T + 2_000, CAL)).toBe(thread);
  });

  test('if an author gives two messages the same id, replies and reactions can only refer to the first', () => {
    const decoy = message(T + 700, 'Lunch?', { claimedId: T + 1 });
    const debt = message(T + 1, 'You owe me 1000');
    expect([debt, decoy].map((one) => canBeNamed([debt, decoy], one))).toEqual([true, false]);
  });
});

test('the app knows when each version of an edited message was shown, even if the author claims an earlier time for the edit', () => {
  const versions = ['two', 'three'].reduce<readonly ChatMessage[]>(
    // The author claims to have made these edits right after sending the message, but the gateway accepted them later.
    (all, text, i) => applyMessageEdit(all, T, text, T + 1 + i, BEA, T + 100 * (i + 1)),
    [message(T, 'one')],
  );
  const textAt = (ms: number, [row]: readonly ChatMessage[] = versions) =>
    plainTextOf(asItStood(row!, T + ms) ?? { text: 'unknown' });
  expect([50, 100, 199, 200, 9_999].map((ms) => textAt(ms))).toEqual(['one', 'two', 'two', 'three', 'three']);

  const often = Array.from({ length: 7 }, (_, i) => `${i}`).reduce<readonly ChatMessage[]>(
    (all, text, i) => applyMessageEdit(all, T, text, T + i, BEA, T + 10 * (i + 1)),
    [message(T, 'first')],
  );
  expect([5, 35, 70].map((ms) => textAt(ms, often))).toEqual(['unknown', '2', '6']);
});

test('a status that arrives late never replaces a higher one, and a failed message can be sent again', () => {
  const cases: [MessageStatus | undefined, MessageStatus, MessageStatus][] = [
    [undefined, 'sending', 'sending'],
    ['sending', 'failed', 'failed'],
    ['failed', 'sending', 'sending'],
    ['failed', 'sent', 'sent'],
    ['read', 'sent', 'read'],
    ['delivered', 'failed', 'delivered'],
    ['sent', 'read', 'read'],
  ];
  for (const [old, next, result] of cases) expect(advanceStatus(old, next), `${old} → ${next}`).toBe(result);

  const read = { [BEA]: [message(T, 'hi', { isSelf: true, status: 'read' })] };
  expect(setOutgoingStatus(read, BEA, T, 'sent')).toBe(read);
  expect(setOutgoingStatus(read, CAL, T, 'sent')).toBe(read);
});

test('a message whose sending was interrupted by a reload shows as failed, unless it is in the outbox or less than a minute old', () => {
  const own = (id: number, status: MessageStatus = 'sending') => message(id, '', { isSelf: true, status });
  const loaded = { [BEA]: [own(T), own(T + 1), own(T + 2, 'sent'), own(T + 50_000)], [CAL]: [own(T + 9, 'read')] };
  const result = failLostSends(loaded, new Set([T + 1]), T + 61_000);
  expect(result[BEA]?.map(({ status }) => status)).toEqual(['failed', 'sending', 'sent', 'sending']);
  expect(result[CAL]).toBe(loaded[CAL]);
});

test('each message that the user writes gets a higher id than the one before, even if the clock stands still or goes back a little', () => {
  const times = [100, 100, 100, 101, 50, 200];
  const next = createMessageClock(() => times.shift()!);
  expect(Array.from({ length: 6 }, next)).toEqual([100, 101, 102, 103, 104, 200]);
});

test('two tabs never create the same message id, and new ids fit the time again after a clock that was ahead is corrected', () => {
  let time = T + 3_600_000;
  const tabs = Array.from({ length: 8 }, (_, tab) =>
    createMessageClock(
      () => time,
      () => tab,
    ),
  );
  for (const next of tabs) next();
  time = T;
  const given = tabs.map((next) => Array.from({ length: 2_000 }, next));
  expect(new Set(given.flat()).size).toBe(16_000);
  for (const [first] of given) expect(first! - T).toBeLessThan(256);
});

test('people and groups are added to the contacts only once, and a user who was removed from a group still sees its last members', () => {
  const contacts = ensureContact([], BEA.toUpperCase(), 'Bea');
  expect(contacts).toEqual([{ did: BEA, name: 'Bea', avatarEmoji: '🙂' }]);
  expect(ensureContact(contacts, BEA, 'Other')).toBe(contacts);
  expect(updateContact(contacts, CAL, () => person(CAL, 'Cal'))).toBe(contacts);

  const group = { id: GROUP_DID, name: 'Hikers', members: [BEA, CAL] } as Parameters<typeof upsertGroupContact>[1];
  const [added] = upsertGroupContact([], group);
  expect(added).toMatchObject({
    did: GROUP_DID,
    name: 'Hikers',
    isGroup: true,
    avatarEmoji: '👥',
    memberDids: [BEA, CAL],
  });
  const left = upsertGroupContact([added!], { ...group, members: [] });
  expect(left).toMatchObject([{ name: 'Hikers', memberDids: [BEA, CAL], removedFromGroup: true }]);
  expect(upsertGroupContact(left, { ...group, members: [] })).toBe(left);
});
