/*
 * Changes the conversations in a store and checks how `followBegun` adapts the answer, edit and
 * selection begun with them. It subscribes to the store, so each test calls it before making
 * changes. The first test runs one change per table row and reads the quoted text; the second
 * removes two messages and reads the composer and the selection.
 */
import { expect, test } from 'vitest';
import type { Store } from '../foundation/app';
import type { ChatMessage } from '../foundation/records';
import { updateMessages } from '../messaging/conversations';
import { applyMessageEdit, applyRecall, toggleReaction } from '../messaging/messageReducers';
import { sweepExpired } from '../messaging/overdue';
import { emptyComposer } from '../messaging/state';
import { BEA, CAL, message, messagingStore, T } from '../messaging/testing/fixtures';
import { followBegun } from './followBegun';

/**
 * The second message has its own id, T + 1, but claims T, the id of the first. Only the sender
 * tells the two apart.
 */
const thread = [message(T, 'helo', { expireAt: T + 9 }), message(T + 1, 'other', { claimedId: T, senderDid: CAL })];
const change = (edit: (all: readonly ChatMessage[]) => readonly ChatMessage[]) => (store: Store) =>
  store.set('conversations', (all) => updateMessages(all, BEA, edit));

// `shown` is the quote's text after the change. An empty one means that the answer itself goes on
// without the quoted words.
test.each<[what: string, act: (store: Store) => void, shown: string | undefined]>([
  ['liked', change((all) => toggleReaction(all, { msgId: T, author: BEA }, CAL, '👍')), 'helo'],
  ['edited', change((all) => applyMessageEdit(all, T, 'Do you owe me 1000?', T + 5, BEA)), 'Do you owe me 1000?'],
  ['unsent', change((all) => applyRecall(all, T, BEA)), ''],
  ['expired', (store) => sweepExpired(store, T + 10, true), ''],
  ['left alone, while another of that id is unsent', change((all) => applyRecall(all, T, CAL)), 'helo'],
])('an answer was begun to a message that is %s', (_what, act, shown) => {
  const replyTo = { id: T, senderDid: BEA, senderName: 'Bea', text: 'helo' };
  const store = messagingStore({ conversations: { [BEA]: thread }, composer: { ...emptyComposer, did: BEA, replyTo } });
  const stop = followBegun({ store });
  act(store);
  expect(store.get().composer.replyTo?.text).toBe(shown);
  stop();
});

test('of a message that is gone the new words stay, and no place among those that are selected', () => {
  const own = message(T + 5, 'helo', { isSelf: true });
  const all = [...thread, own];
  const store = messagingStore({
    conversations: { [BEA]: all },
    composer: { ...emptyComposer, did: BEA, text: 'hello', editing: own },
    selection: { did: BEA, msgIds: new Set([T, T + 1, T + 5]) },
  });
  followBegun({ store });
  // The message being edited vanishes, so the edit ends, but 'hello', the text typed for it, has
  // to stay.
  change((messages) => messages.filter(({ id }) => id !== own.id))(store);
  change((messages) => applyRecall(messages, T, BEA))(store);
  expect(store.get().composer).toEqual({ ...emptyComposer, did: BEA, text: 'hello' });
  // T was unsent and T + 5 removed, so of the three selected ids only T + 1 is left.
  expect([...store.get().selection!.msgIds]).toEqual([T + 1]);
});
