/*
 * Checks how the app's state becomes the rows of the chat list: the preview line, drafts,
 * mentions, order, time, and which strangers appear. Tests describe a partial state, let `rowsOf`
 * complete it through a store, and compare only the fields that matter to the case. The last test
 * looks at object identity instead, because unchanged rows are expected to be reused between
 * calls.
 */
import { beforeEach, expect, test } from 'vitest';
import type { AppState } from '../../foundation/app';
import type { ChatMessage, FriendRequest } from '../../foundation/records';
import { setLocale, translate } from '../../foundation/translate';
import { BEA, CAL, GROUP_DID, ME, message, person, T } from '../../messaging/testing/fixtures';
import { clockTimeLabel } from '../../messaging/wording/timeLabels';
import { encodeExpireControl, encodeSessionNoticeControl, encodeTypingControl } from '../../protocol/controlMessage';
import { encodeRichMessage } from '../../protocol/messageEnvelope';
import { shellStore } from '../testing/shellStore';
import { archivedCount, archivedUnread, type ChatListView, chatRows } from './chatRows';

// The locale outlives a test, and the last test switches it to Chinese. The previews below are
// written out in English, so they depend on this reset.
beforeEach(() => setLocale('en'));

const flat = person(GROUP_DID, 'Flat', { isGroup: true });
const view: ChatListView = { showArchived: false, today: T, locale: 'en' };
/**
 * `state` is spread after the default contact, so a test that passes `contacts` replaces Bea
 * instead of adding to her. `more` overrides the view in the same way.
 */
const rowsOf = (state: Partial<AppState>, more: Partial<ChatListView> = {}) =>
  chatRows(shellStore({ contacts: [person(BEA, 'Bea')], ...state }).get(), { ...view, ...more });

const own = { isSelf: true };
const system = { isSystem: true };
const forward = { senderName: 'Cal' };

// A case consists of its name, the messages in the chat with Bea, and the expected preview.
// Previews are cut after 42 characters and get an ellipsis: 43 times `x` becomes 42 and `…`, and
// the sentence about the timer ends in "Lat…" for the same reason.
test.each<[string, ChatMessage[], string]>([
  ['an empty chat', [], 'Tap to start chatting'],
  ['a message that a signal follows', [message(T, 'tea?'), message(T + 1, encodeTypingControl(true))], 'tea?'],
  [
    'a message that a notice about new keys follows',
    [message(T, 'tea?'), message(T + 1, encodeSessionNoticeControl('auto'), system)],
    'tea?',
  ],
  ['a text of 43 characters', [message(T, 'x'.repeat(43))], `${'x'.repeat(42)}…`],
  ['an unsent message', [message(T, '', { recalled: true })], 'Message unsent'],
  ['a message that the user has unsent', [message(T, '', { recalled: true, ...own })], 'You unsent a message'],
  ['a message that mentions the user', [message(T, encodeRichMessage({ body: 'you', mentions: [ME] }))], '[@me] you'],
  ['a forwarded message', [message(T, encodeRichMessage({ body: 'look', forward }))], '[Fwd] look'],
  ['a reply by the assistant', [message(T, 'tea', { senderDid: 'did:quor:agent:x' })], 'Private AI Assistant: tea'],
  [
    'a chat whose new messages are on another device',
    [message(T, 'tea?'), message(T + 1, encodeSessionNoticeControl('elsewhere'), system)],
    'More on your other device',
  ],
  [
    'a change of the timer for disappearing messages',
    [message(T, encodeExpireControl(0), system)],
    'They turned off disappearing messages. Lat…',
  ],
])('the chat list shows the last message of each chat in one short line: %s', (_what, messages, preview) => {
  // Matching against an array also checks its length, so there must be exactly one row.
  expect(rowsOf({ conversations: { [BEA]: messages } })).toMatchObject([{ preview, isDraft: false }]);
});

test('the chat list shows a draft in place of the last message, unless the draft is blank', () => {
  const conversations = { [BEA]: [message(T, 'tea?')] };
  // The draft is trimmed for the preview. One of spaces only has nothing left, so the last message
  // shows again.
  expect(rowsOf({ conversations, drafts: { [BEA]: ' yes ' } })).toMatchObject([{ preview: 'yes', isDraft: true }]);
  expect(rowsOf({ conversations, drafts: { [BEA]: '  ' } })).toMatchObject([{ preview: 'tea?', isDraft: false }]);
});

test('a group in the chat list names the sender, and says if unread messages mention the user or everybody', () => {
  const called = encodeRichMessage({ body: '@all tea', mentions: [ME, CAL] });
  const row = (texts: string[], unread: number) => {
    // The last `unread` texts are marked as unread: of two texts with `unread` = 1, only index 1
    // is.
    const messages = texts.map((text, i) =>
      message(T + i, text, { senderDid: BEA, isUnread: i >= texts.length - unread || undefined }),
    );
    // The last message is a notice by the app, which does not count as unread.
    messages.push(message(T + 10, encodeSessionNoticeControl('auto'), system));
    const group = { ...flat, memberDids: [BEA, CAL] };
    // Both members are archived, so the group's row is the only one in the list and index 0 finds
    // it.
    const contacts = [group, person(BEA, 'Bea', { archived: true }), person(CAL, 'Melanie', { archived: true })];
    return rowsOf({ contacts, conversations: { [GROUP_DID]: messages }, unreadByDid: { [GROUP_DID]: unread } })[0];
  };
  expect(row(['hi'], 0)).toMatchObject({ preview: 'Bea: hi', unreadMention: null });
  // The mention is not in the newest message, but it is among the two unread ones.
  expect(row([called, 'hi'], 2)).toMatchObject({ unreadMention: 'all' });
  const toMe = encodeRichMessage({ body: 'hi @Me', mentions: [ME] });
  // A mention of the user outranks one of everybody, even though both are unread.
  expect(row([called, toMe, 'so'], 3)).toMatchObject({ unreadMention: 'me' });
  // Only "so" is unread here. The mention before it has been read and no longer counts.
  expect(row([toMe, 'so'], 1)).toMatchObject({ unreadMention: null });
  // The user's name is "Me", so "@Melanie" must not count as "@Me".
  expect(row(['hi @Melanie'], 1)).toMatchObject({ unreadMention: null });
  const [withMe, withMelanie] = ['@all, @Me first', '@all, @Melanie first'].map((body) =>
    encodeRichMessage({ body, mentions: [ME, CAL] }),
  );
  expect(row([withMe!], 1)).toMatchObject({ unreadMention: 'me' });
  expect(row([withMelanie!], 1)).toMatchObject({ unreadMention: 'all' });
});

test('the chat list shows the latest pinned chat first, then the chat with the newest message; archived chats are separate', () => {
  const [d, e, f, g] = ['d', 'e', 'f', 'g'].map((digit) => `did:quor:${digit.repeat(32)}`) as [
    string,
    string,
    string,
    string,
  ];
  const contacts = [
    person(BEA, 'old'),
    person(CAL, 'new'),
    person(d, 'pinned first', { pinned: true, pinnedAt: 1 }),
    person(e, 'pinned last', { pinned: true, pinnedAt: 2 }),
    person(f, 'archived', { archived: true }),
    person(g, 'blocked', { archived: true }),
  ];
  // Cal's conversation is stored under an upper-case key. It must still be found, or "new" would
  // not come before "old" by its message at T + 1.
  const state = {
    contacts,
    conversations: { [BEA]: [message(T)], [CAL.toUpperCase()]: [message(T + 1)], [d]: [message(T + 9)] },
    blockedPeers: [{ did: g, name: '' }],
  };
  const names = (showArchived: boolean) => rowsOf(state, { showArchived }).map((row) => row.contact.name);
  // Among pinned chats, `pinnedAt` decides: "pinned last" leads without any message, although
  // "pinned first" has the newest message of all.
  expect(names(false)).toEqual(['pinned last', 'pinned first', 'new', 'old']);
  expect(names(true)).toEqual(['archived']);
  expect(archivedCount(state)).toBe(1);
  // Bea's 1 is not archived and the blocked contact's 4 is left out, so only the 2 of the archived
  // chat remain.
  expect(archivedUnread({ ...state, unreadByDid: { [BEA]: 1, [f]: 2, [g]: 4 } })).toBe(2);
});

test('a message that arrived while the gateway’s clock was 40 days ahead is listed with its real time', () => {
  // The timestamp lies 40 days of 86,400,000 ms ahead, while `wallTime` holds T. Sorted by the
  // timestamp, Bea would come first; by the real time, Cal's message at T + 1 does.
  const ahead = message(T + 40 * 86_400_000, 'tea?', {
    causalEntry: { wallTime: T, logicalCounter: 0, senderDid: BEA },
  });
  const contacts = [person(BEA, 'Bea'), person(CAL, 'Cal')];
  const rows = rowsOf({ contacts, conversations: { [BEA]: [ahead], [CAL]: [message(T + 1)] } });
  expect(rows.map(({ contact, time }) => [contact.name, time])).toEqual([
    ['Cal', clockTimeLabel(T + 1)],
    ['Bea', clockTimeLabel(T)],
  ]);
});

test('a stranger is not in the chat list if the chat contains only notices and the user has begun nothing there', () => {
  const contacts = [person(BEA, 'Bea'), person(CAL, 'User cccccc', { unconfirmed: true })];
  const names = (conversations: AppState['conversations']) =>
    rowsOf({ contacts, conversations }).map((row) => row.contact.name);
  // Bea has no messages either, but she is not `unconfirmed`, so she stays listed.
  expect(names({ [CAL]: [message(T, '', { isSystem: true })] })).toEqual(['Bea']);
  expect(names({ [CAL]: [message(T)] })).toEqual(['User cccccc', 'Bea']);
});

test('a stranger stays in the chat list if the user has a draft or a scheduled message for them, or has sent them a friend request', () => {
  const contacts = [person(CAL, 'Cal', { unconfirmed: true })];
  const asked: FriendRequest = { did: CAL, name: 'Cal', avatarEmoji: '', direction: 'out', status: 'pending', ts: T };
  // The upper-case id checks that scheduled messages are matched to contacts regardless of case.
  const scheduled = { id: T, conversationId: CAL.toUpperCase(), text: 'tea?', scheduledForMs: T };
  const previews = (state: Partial<AppState>, more?: Partial<ChatListView>) =>
    rowsOf({ contacts, ...state }, more).map((row) => row.preview);
  // A blank draft and an incoming request do not count as something the user has begun.
  expect(previews({ drafts: { [CAL]: ' ' } })).toEqual([]);
  expect(previews({ friendReqs: [{ ...asked, direction: 'in' }] })).toEqual([]);
  expect(previews({ drafts: { [CAL]: 'tea?' } })).toEqual(['tea?']);
  // While the chat is open, its row stays in the list but no longer shows the draft.
  expect(previews({ drafts: { [CAL]: 'tea?' } }, { openDid: CAL })).toEqual(['Tap to start chatting']);
  expect(previews({ scheduledMessages: [scheduled] })).toEqual(['Scheduled messages: 1']);
  expect(previews({ friendReqs: [asked] })).toEqual(['Waiting for acceptance']);
  expect(previews({ friendReqs: [{ ...asked, unsent: true }] })).toEqual(['Saved — will send when online']);
});

test('in the chat list, a new message changes only the row of its own chat, but a new day or another language changes all rows', () => {
  const contacts = [person(BEA, 'Bea'), person(CAL, 'Cal')];
  const conversations = { [BEA]: [message(T)], [CAL]: [message(T - 9)] };
  // Both states share one identity object, so that the conversations are the only intended
  // difference between them.
  const { myIdentity } = shellStore().get();
  const before = rowsOf({ myIdentity, contacts, conversations });
  const after = rowsOf({ myIdentity, contacts, conversations: { ...conversations, [BEA]: [message(T + 1)] } });
  expect(after[0]).not.toBe(before[0]);
  // `toBe` compares the objects themselves: Cal's messages are the same array as before, so his
  // row must be the same object too.
  expect(after[1]).toBe(before[1]);

  // The message stays at T while `today` moves on by one day, so its label changes from a clock
  // time to "yesterday".
  const tomorrow = rowsOf({ contacts, conversations }, { today: T + 86_400_000 });
  expect([before[0]?.time, tomorrow[0]?.time]).toEqual([clockTimeLabel(T), translate('time.yesterday')]);
  setLocale('zh');
  expect(rowsOf({ contacts }, { locale: 'zh' })[0]?.preview).toBe(translate('chats.startChat'));
});
