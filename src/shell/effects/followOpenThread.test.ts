/*
 * Checks how a tab reacts when another one changes drafts, contacts or messages of the open chat.
 * A helper opens a chat with Bea on a test store, and the tests then write to that store as a
 * change from another tab would. The mocked services change the store too, so the follower also
 * sees the effects of its own calls.
 */
import { expect, test, vi } from 'vitest';
import type { App } from '../../foundation/app';
import type { Did } from '../../foundation/records';
import { openSheet } from '../../foundation/sheets';
import { appendMessages, countUnread, markRead, markUnread, messagesOf } from '../../messaging/conversations';
import { emptyComposer } from '../../messaging/state';
import { BEA, CAL, message, messagingStore, person, T } from '../../messaging/testing/fixtures';
import { followOpenThread } from './followOpenThread';

function open(text: string) {
  const contacts = [person(BEA, 'Bea'), person(CAL, 'Cal')];
  const composer = { ...emptyComposer, did: BEA, text };
  const store = messagingStore({
    contacts,
    inThread: true,
    activeContactDid: BEA,
    composer,
    drafts: { [BEA]: 'tea?' },
  });
  const exitThreadView = vi.fn(() => store.set('inThread', false));
  // This lowers the unread count and notifies the follower again. That second run finds no
  // increase and stops.
  const clearUnread = vi.fn((did: Did) => store.set('conversations', (all) => markRead(all, did)));
  const unread = { maybeSendReceiptForThread: vi.fn() };
  followOpenThread({
    store,
    services: { threads: { exitThreadView }, conversationActions: { clearUnread }, unread },
  } as unknown as App);
  return { store, exitThreadView, ...unread };
}

// The columns are the typed text, the drafts after the change and the text expected in the
// composer. The stored draft starts as "tea?", so "tea? or" counts as writing in this tab and is
// kept.
test.each([
  ['another tab sends the draft of this chat', 'tea?', {}, ''],
  ['another tab continues the draft of this chat', 'tea?', { [BEA]: 'tea or coffee?' }, 'tea or coffee?'],
  ['another tab sends the draft while the user is writing in this tab', 'tea? or', {}, 'tea? or'],
])(
  'the text in the composer follows the draft in another tab, unless the user is writing in this tab: %s',
  (_what, text, drafts, left) => {
    const { store } = open(text);
    store.set('drafts', drafts);
    expect(store.get().composer.text).toBe(left);
  },
);

test('when another tab deletes a chat or a contact, this tab closes the chat and the sheets about the contact', () => {
  const { store, exitThreadView } = open('tea?');
  // This sheet has to close when Cal is deleted from the contacts. Otherwise it would open again if Cal became a contact later.
  openSheet(store, 'remark', { did: CAL });
  openSheet(store, 'attach', { did: BEA });
  // Bea is still a contact, so the thread stays open and only the sheet about Cal closes.
  store.set('contacts', (all) => all.filter(({ did }) => did !== CAL));
  expect([exitThreadView.mock.calls, store.get().openSheets]).toMatchObject([[], [{ name: 'attach' }]]);
  // Now Bea is gone too, so the thread is left once and the composer is emptied.
  store.set('contacts', []);
  expect([exitThreadView.mock.calls.length, store.get().composer.text]).toEqual([1, '']);
});

test('new messages that another tab adds to the open chat are marked as read, but messages that the user has marked as unread stay unread', () => {
  const { store, maybeSendReceiptForThread } = open('');
  // Before the stored state is loaded, new messages do not count as something to read.
  store.set('storedStateLoaded', true);
  store.set('conversations', { [BEA]: [message(T)] });
  // The count rises and the unread id is new, so the chat is marked as read and one receipt is
  // requested.
  store.set('conversations', (all) => appendMessages(all, BEA, message(T + 1, 'tea?', { isUnread: true })));
  const unread = () => countUnread(messagesOf(store.get().conversations, BEA));
  expect([unread(), maybeSendReceiptForThread.mock.calls]).toEqual([0, [[BEA]]]);
  // The count rises again, but the ids are already known. The chat therefore stays unread and no
  // second receipt is requested.
  store.set('conversations', (all) => markUnread(all, BEA));
  expect([unread(), maybeSendReceiptForThread.mock.calls.length]).toEqual([1, 1]);
});
