import { expect, test } from 'vitest';
import type { Store } from '../foundation/app';
import type { ChatMessage } from '../foundation/records';
import { updateMessages } from '../messaging/conversations';
import { applyRecall } from '../messaging/messageReducers';
import { emptyComposer } from '../messaging/state';
import { BEA, CAL, message, messagingStore, T } from '../messaging/testing/fixtures';
import { unselectRemovedMessages } from './unselectRemovedMessages';

const thread = [message(T, 'helo', { expireAt: T + 9 }), message(T + 1, 'other', { claimedId: T, senderDid: CAL })];
const change = (edit: (all: readonly ChatMessage[]) => readonly ChatMessage[]) => (store: Store) =>
  store.set('conversations', (all) => updateMessages(all, BEA, edit));

test('a removed message is no longer selected, and an unfinished edit of that message becomes a draft', () => {
  const own = message(T + 5, 'helo', { isSelf: true });
  const all = [...thread, own];
  const store = messagingStore({
    conversations: { [BEA]: all },
    composer: { ...emptyComposer, did: BEA, text: 'hello', editing: own },
    selection: { did: BEA, msgIds: new Set([T, T + 1, T + 5]) },
  });
  unselectRemovedMessages({ store });
  change((messages) => messages.filter(({ id }) => id !== own.id))(store);
  change((messages) => applyRecall(messages, T, BEA))(store);
  expect(store.get().composer).toEqual({ ...emptyComposer, did: BEA, text: 'hello' });
  expect([...store.get().selection!.msgIds]).toEqual([T + 1]);
  change(() => [])(store);
  expect(store.get().selection).toBeNull();
});
