import { expect, test } from 'vitest';
import type { Store } from '../foundation/app';
import type { ChatMessage } from '../foundation/records';
import { updateMessages } from './conversations';
import { applyMessageEdit, applyRecall, toggleReaction } from './messageReducers';
import { sweepExpired } from './overdue';
import { quoteOf } from './quoteOf';
import { BEA, CAL, message, messagingStore, person, T } from './testing/fixtures';

const thread = [message(T, 'helo', { expireAt: T + 9 }), message(T + 1, 'other', { claimedId: T, senderDid: CAL })];
const change = (edit: (all: readonly ChatMessage[]) => readonly ChatMessage[]) => (store: Store) =>
  store.set('conversations', (all) => updateMessages(all, BEA, edit));

test.each<[what: string, act: (store: Store) => void, shown: string]>([
  ['liked', change((all) => toggleReaction(all, { msgId: T, author: BEA }, CAL, '👍')), 'helo'],
  ['edited', change((all) => applyMessageEdit(all, T, 'Do you owe me 1000?', T + 5, BEA)), 'Do you owe me 1000?'],
  ['unsent', change((all) => applyRecall(all, T, BEA)), ''],
  ['expired', (store) => sweepExpired(store, T + 10, true), ''],
  ['not changed, while another message with the same id was unsent', change((all) => applyRecall(all, T, CAL)), 'helo'],
])('a reply shows the current text of the quoted message, which was %s', (_what, act, text) => {
  const store = messagingStore({ contacts: [person(BEA, 'Bea')], conversations: { [BEA]: thread } });
  act(store);
  const quote = (told?: 'told') => quoteOf(store.get(), BEA, { msgId: T, author: BEA }, told);
  expect(quote()).toEqual({ id: T, senderDid: BEA, senderName: 'Bea', text });
  // A quote that is sent to others must not contain text that will disappear.
  expect(quote('told').text).toBe('');
});
