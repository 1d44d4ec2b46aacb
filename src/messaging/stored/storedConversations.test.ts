import { expect, test } from 'vitest';
import type { ChatMessage, MessageStatus } from '../../foundation/records';
import { decodeEnvelope, encodeRichMessage } from '../../protocol/messageEnvelope';
import { setOutgoingStatus } from '../conversations';
import { applyMessageEdit, applyRecall } from '../messageReducers';
import { BEA, CAL, ME, message, T } from '../testing/fixtures';
import { joinThread, normalizeConversations, toStoredThread } from './storedConversations';

type ChatMessages = readonly ChatMessage[];

/** A conversation of one message, with a reaction of each given person. */
const row = (reactions: Record<string, string>, more: Partial<ChatMessage> = {}): ChatMessage[] => [
  {
    ...message(1, 'text'),
    reactions: Object.entries(reactions).map(([did, emoji]) => ({ emoji, dids: [did] })),
    ...more,
  },
];
const reactionsIn = (thread: readonly ChatMessage[] = []) =>
  Object.fromEntries(thread.flatMap(({ reactions = [] }) => reactions).flatMap((r) => r.dids.map((d) => [d, r.emoji])));

test('reactions and read marks from several tabs are joined person by person', () => {
  const join = (before: Record<string, string> | undefined, theirs: object, mine: object) =>
    reactionsIn(joinThread(before && row(before), row({ ...theirs }), row({ ...mine })));
  expect(join({}, { [BEA]: '👍' }, { [ME]: '❤️' })).toEqual({ [BEA]: '👍', [ME]: '❤️' });
  expect(join(undefined, { [BEA]: '👍' }, { [ME]: '❤️' })).toEqual({ [BEA]: '👍', [ME]: '❤️' });
  expect(join({ [BEA]: '👍', [ME]: '👍' }, { [ME]: '👍' }, { [BEA]: '👍', [ME]: '❤️' })).toEqual({ [ME]: '❤️' });
  expect(join({ [BEA]: '👍', [ME]: '👍' }, { [BEA]: '😂', [ME]: '👍' }, { [BEA]: '👍' })).toEqual({ [BEA]: '😂' });

  const read = joinThread(row({}), row({}, { readByDids: [BEA] }), row({}, { readByDids: [CAL] }));
  expect(read?.[0]?.readByDids?.toSorted()).toEqual([BEA, CAL].toSorted());
  expect(reactionsIn(joinThread(row({}), row({}, { recalled: true }), row({ [ME]: '❤️' })))).toEqual({ [ME]: '❤️' });
});

test('of two reactions that a person has chosen in two tabs, the last one stays, whichever tab stores it first', () => {
  const none = row({});
  const early = row({ [ME]: '👍' }, { reactedAt: { [ME]: T } });
  const removed = row({}, { reactedAt: { [ME]: T + 1 } });
  const late = row({ [ME]: '❤️' }, { reactedAt: { [ME]: T + 2 } });
  const latest = (theirs: ChatMessages, mine: ChatMessages) => {
    const joined = joinThread(none, theirs, mine);
    return [reactionsIn(joined), joined?.[0]?.reactedAt?.[ME]];
  };
  for (const [one, other, ...expected] of [
    [early, late, { [ME]: '❤️' }, T + 2],
    [removed, late, { [ME]: '❤️' }, T + 2],
    [early, removed, {}, T + 1],
  ] as const)
    expect([latest(one, other), latest(other, one)]).toEqual([expected, expected]);
});

test('a tab with an older build keeps fields of a message that it does not know, and takes over changes of these fields', () => {
  const of = (stars: number, more: Partial<ChatMessage> = {}) => [{ ...message(T, 'tea'), stars, ...more }];
  expect(toStoredThread(of(1, { recalledText: 'only shown' }))).toEqual(
    toStoredThread([message(T, 'tea')]).map((one) => ({ ...one, stars: 1 })),
  );
  expect(joinThread(of(1), of(2), of(1, { pinned: true }))).toMatchObject([{ stars: 2, pinned: true }]);
});

test('the latest edit or unsending wins, even if another tab stored the message without it', () => {
  const first = [message(T, 'first')];
  const edited = (text: string, editedAt: number) => applyMessageEdit(first, T, text, editedAt, BEA, editedAt);
  const [second, third] = [edited('second', T + 2), edited('third', T + 3)];
  const unsent = applyRecall(first, T, BEA);
  const unseen = [message(T, 'second', { editedAt: T + 2 })];
  const cases: [string, ChatMessages | undefined, ChatMessages, ChatMessages, ChatMessages][] = [
    ['edited as soon as it came', undefined, first, second, second],
    ['edited before it left', undefined, first, unseen, unseen],
    ['edited before it left, as the other one knows', undefined, unseen, first, unseen],
    ['edited twice', first, second, third, third],
    ['edited twice, as the other one knows', first, third, second, third],
    ['unsent as soon as it came', undefined, first, unsent, unsent],
    ['unsent after it was edited', first, second, unsent, unsent],
    ['edited in vain: it came too late', second, first, second, first],
    ['unsent in vain', unsent, first, unsent, first],
  ];
  const said = (thread: ChatMessages = []) =>
    thread.map(({ text, recalled, editedAt }) => [recalled ? null : decodeEnvelope(text).body, editedAt]);
  for (const [what, before, theirs, mine, expected] of cases)
    expect(said(joinThread(before, theirs, mine)), what).toEqual(said(expected));
});

test('a message of the user counts as read, although the tab that got the receipt did not know yet that the message was sent', () => {
  const own = (status: MessageStatus, reported?: 'delivered' | 'read') => [
    message(T, 'mine', { isSelf: true, senderDid: ME, status, reported }),
  ];
  const cases: [ChatMessages, ChatMessages, MessageStatus][] = [
    [own('sent'), own('sending', 'read'), 'read'],
    [own('sending', 'read'), own('sent'), 'read'],
    [own('delivered'), own('sending', 'read'), 'read'],
    [own('read'), own('sending', 'delivered'), 'read'],
    [own('sending', 'read'), own('sending'), 'sending'],
  ];
  for (const [theirs, mine, expected] of cases)
    expect(joinThread(own('sending'), theirs, mine)?.[0]?.status).toBe(expected);
});

test('a photo that one tab has sent shows once and as sent, although another tab still shows it as waiting', () => {
  const photo = (body: object, more: Partial<ChatMessage> = {}) => [
    message(T, encodeRichMessage({ id: T, body: JSON.stringify({ name: 'tea.png', mime: 'image/png', ...body }) }), {
      isSelf: true,
      ...more,
    }),
  ];
  const waiting = (size: number) => photo({ type: 'pending_media_v1', id: T, size, state: 'queued' });
  const sent = photo({ type: 'media_v1', cid: 'c', key: 'k', iv: 'i', size: 5 }, { expireAt: T + 9 });
  // After an upload that was overtaken by other messages, readers know the photo by a new id.
  const renamed = sent.map((row) => ({
    ...row,
    text: encodeRichMessage({ ...decodeEnvelope(row.text), id: T + 100 }),
    claimedId: T + 100,
  }));
  for (const before of [undefined, waiting(9)])
    for (const done of [sent, renamed])
      for (const [theirs, mine] of [
        [done, waiting(5)],
        [waiting(5), done],
      ])
        expect(joinThread(before, theirs, mine)).toEqual(done);
});

test('a message of the user to which two tabs gave different ids is kept once, and a received message with the same id is not lost', () => {
  const text = (id: number, body: string, more: Partial<ChatMessage> = {}) =>
    message(id, encodeRichMessage({ body, id: T }), { ...(id !== T && { claimedId: T }), ...more });
  const own = (id: number, status: MessageStatus) => text(id, 'mine', { isSelf: true, senderDid: ME, status });
  const shown = (thread: readonly ChatMessage[] = []) =>
    thread.map(({ text, status }) => [decodeEnvelope(text).body, status]).sort();
  const both = [
    ['mine', 'sent'],
    ['theirs', undefined],
  ];
  // One tab has just received a message with the id that the other tab has given to a message of the user.
  const writer = [own(T, 'sent'), text(T + 1, 'theirs')];
  expect(shown(joinThread([], [text(T, 'theirs')], writer))).toEqual(both);
  // Each of the two tabs has given the user's message a new id, because another message had the same one.
  const filed = joinThread([own(T, 'sending')], [own(T + 5, 'sending')], [own(T + 9, 'sent')]);
  expect(filed).toEqual([own(T + 5, 'sent')]);

  // The user's message has got a new id, because another message has its former one. But the outbox still knows it by the former id.
  expect(shown(setOutgoingStatus({ [BEA]: [text(T, 'theirs'), own(T + 1, 'sending')] }, BEA, T, 'sent')[BEA])).toEqual(
    both,
  );
});

test('a group message that can finally be decrypted is kept once, although a second tab reads its placeholder only after the message', () => {
  const placeholder = message(T, '', { canSyncGroup: true });
  const opened = message(T, 'Hello', { claimedId: T - 3_600_000 });
  const storedBySecondTab = joinThread([], [placeholder], [opened]);
  expect(joinThread([placeholder], storedBySecondTab, [opened])).toEqual([opened]);

  // This message has the same id by chance, so the placeholder stays.
  const own = message(T, 'mine', { isSelf: true, senderDid: ME });
  expect(joinThread([], [placeholder], [own])).toContainEqual(placeholder);
});

test('a stored message with an impossible time is left out', () => {
  const rows = [-1e300, T, T + 0.5, 1e300].map((id) => message(id));
  expect(normalizeConversations({ [BEA]: rows })[BEA]?.map(({ id }) => id)).toEqual([T, T + 0.5]);
});
