/*
 * Runs the conversation actions on a real store and a real unread counter, while the other
 * services are stubs. Stubs that matter to a test write their name into `calls`, and the
 * confirmation dialog writes its title there, so one list shows both what was asked and what was
 * dropped. Most tests act on Bea and then check that Cal's data is untouched.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { stubPage } from '../../device/testing/stubPage';
import type { AppState } from '../../foundation/app';
import { setLocale } from '../../foundation/translate';
import { createUnread } from '../../messaging/receiving/unread';
import { BEA, CAL, ME, message, person, T } from '../../messaging/testing/fixtures';
import { shellStore } from '../testing/shellStore';
import { createConversationActions } from './conversationActions';

beforeEach(() => {
  setLocale('en');
  stubPage();
});
afterEach(() => void vi.unstubAllGlobals());

/**
 * Bea appears in each part of the state that deleting or blocking must clean up, and her chat is
 * the open one. Her remark 'Bee' differs from her name, which shows which of the two an action
 * uses.
 */
const everything: Partial<AppState> = {
  contacts: [person(BEA, 'Bea', { remark: 'Bee' }), person(CAL, 'Cal')],
  conversations: {
    [BEA]: [1, 2, 3, 4, 5].map((n) => message(T + n, '', { isUnread: true })),
    [CAL]: [message(T, '', { isUnread: true })],
  },
  drafts: { [BEA]: 'dear', [CAL]: 'hi' },
  verifiedPeers: { [BEA]: { digits: '1', verifiedAt: 1 } },
  friendReqs: [{ did: BEA, name: 'Bea', avatarEmoji: '', direction: 'in', status: 'pending', ts: 1 }],
  activeContactDid: BEA,
  inThread: true,
  composer: { did: BEA, text: 'dear', replyTo: null, editing: null },
};

function start({ agrees = true, state = everything } = {}) {
  const store = shellStore(state);
  const calls: string[] = [];
  const note = (name: string) => async () => void calls.push(name);
  const services = {
    historyStore: { clearVerified: note('verified') },
    stateSaver: { deleteMessages: async () => {}, onSaved: () => {} },
    overlays: {
      confirm: async ({ title }: { title: string }) => {
        // The title is noted before the answer is given, so a refused question is also in `calls`.
        calls.push(title);
        return agrees;
      },
    },
    otherTabs: { postRead: () => {} },
    incoming: { seen: () => {} },
    toast: () => {},
    session: { crypto: { dropSession: note('session') } },
    messageOutbox: { dropConversation: note('outbox') },
    scheduledMessages: { dropConversation: note('scheduled') },
    groupLogs: { waitsToBeLetIn: () => false, withdraw: async () => false },
  };
  // `everything` holds no unread counts. The counter derives them from the `isUnread` flags, here
  // 5 for Bea and 1 for Cal, and the actions need it to clear a chat.
  const unread = createUnread({ store, services } as never);
  unread.start();
  return { store, calls, actions: createConversationActions({ store, services: { ...services, unread } } as never) };
}

test('a chat is not deleted, cleared or blocked until the user confirms it', async () => {
  const { store, calls, actions } = start({ agrees: false });
  const before = store.get();
  await actions.deleteConversationLocal(BEA);
  await actions.clearChatLocal(BEA);
  await actions.blockContact(BEA);
  // `toBe` compares the state object itself, so even writing equal values back would fail here.
  expect(store.get()).toBe(before);
  expect(calls).toHaveLength(3);
  for (const question of calls) expect(question).toContain('“Bee”');
});

test('if the storage is full, a person is not blocked and their chat stays', async () => {
  const { store, actions } = start();
  const before = store.get();
  // Without `localStorage` the new block list cannot be saved. `blockContact` must save it before
  // it removes the friend request and the chat, so that a failure leaves everything in place.
  vi.stubGlobal('localStorage', undefined);
  await actions.blockContact(BEA);
  expect(store.get()).toBe(before);
});

const left = (state: Readonly<AppState>) => ({
  contacts: state.contacts.map(({ did }) => did),
  conversations: Object.keys(state.conversations),
  unread: state.unreadByDid,
  drafts: state.drafts,
  isOpen: state.inThread,
  typed: state.composer.text,
});
/**
 * Bea's chat was open with 'dear' typed, so removing her also closes the thread and empties the
 * composer.
 */
const onlyCal = {
  contacts: [CAL],
  conversations: [CAL],
  unread: { [CAL]: 1 },
  drafts: { [CAL]: 'hi' },
  isOpen: false,
  typed: '',
};

test('deleting a chat also deletes its draft, its waiting messages and its encryption session', async () => {
  const { store, calls, actions } = start();
  // The DID is passed in capitals to check that all lookups and removals ignore case.
  await actions.deleteConversationLocal(BEA.toUpperCase());
  expect(left(store.get())).toEqual(onlyCal);
  expect(store.get().verifiedPeers).toEqual({});
  // `calls` also holds the title of the question, and the drops run side by side, so neither the
  // full list nor its order is compared.
  expect(calls).toEqual(expect.arrayContaining(['outbox', 'verified', 'session']));
});

test('blocking a friend deletes their chat and friend request, but keeps the encryption session', async () => {
  const { store, calls, actions } = start();
  await actions.blockContact(BEA);
  expect(left(store.get())).toEqual(onlyCal);
  expect([store.get().friendReqs, store.get().blockedPeers]).toEqual([
    [],
    [{ did: BEA, name: 'Bee', updatedAt: expect.any(Number) }],
  ]);
  expect(calls).not.toContain('session');
  actions.unblockContact(BEA);
  expect(store.get().blockedPeers).toEqual([]);
});

test('a cleared chat stays in the list without messages', async () => {
  const { store, calls, actions } = start();
  await actions.clearChatLocal(BEA);
  expect(store.get().conversations).toEqual({ [BEA]: [], [CAL]: everything.conversations?.[CAL] });
  expect(left(store.get())).toMatchObject({ contacts: [BEA, CAL], unread: { [CAL]: 1 }, drafts: { [CAL]: 'hi' } });
  expect(calls).toContain('outbox');
});

test('a chat can be pinned, muted, archived, and marked as read or unread', () => {
  const { store, actions } = start();
  const bea = () => store.get().contacts[0];
  actions.togglePinContact(BEA);
  actions.toggleMuteContact(BEA);
  actions.toggleArchiveContact(BEA);
  expect(bea()).toMatchObject({ pinned: true, pinnedAt: expect.any(Number), muted: true, archived: true });
  actions.togglePinContact(BEA);
  expect(bea()).toMatchObject({ pinned: false, pinnedAt: undefined });

  actions.toggleUnreadContact(BEA);
  // A chat without unread messages has no entry at all, not a count of 0.
  expect(store.get().unreadByDid).toEqual({ [CAL]: 1 });
  actions.toggleUnreadContact(BEA);
  // Marking as unread gives a count of 1, not the 5 that Bea began with.
  expect(store.get().unreadByDid).toEqual({ [BEA]: 1, [CAL]: 1 });
  actions.clearAllUnread();
  expect(store.get().unreadByDid).toEqual({});
  // An empty chat has no message that could carry the mark, so the action sets `isUnread` on the
  // contact instead. That also counts as 1, and the next toggle must remove it.
  store.set('conversations', { [BEA]: [] });
  actions.toggleUnreadContact(BEA);
  expect(store.get().unreadByDid).toEqual({ [BEA]: 1 });
  actions.toggleUnreadContact(BEA);
  expect(store.get().unreadByDid).toEqual({});
  const unread = store.get().unreadByDid;
  actions.clearUnread(ME);
  // Clearing a chat that has nothing unread must keep the same object, not replace it with an
  // equal one.
  expect(store.get().unreadByDid).toBe(unread);
});
