/*
 * Checks when the assistant treats a message as a question, and what becomes of its answer. The
 * first tests use `createAssistant` with empty services, and read the count in `openQuestions` to
 * see whether a message was heard. The later ones use `createAnswering` through `harness`, whose
 * fake agent holds its answer back until `finish` is called. In between, a test can change the
 * store, as if the user had acted while the assistant was thinking.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import type { AppState, Services } from '../foundation/app';
import type { ChatMessage } from '../foundation/records';
import { setLocale } from '../foundation/translate';
import { BEA, CAL, GROUP_DID, message, messagingStore, person, T } from '../messaging/testing/fixtures';
import { decodeEnvelope, encodeRichMessage } from '../protocol/messageEnvelope';
import { createAnswering } from './createAnswering';
import { AI_MENTION_PATTERN, createAssistant } from './createAssistant';

beforeEach(() => setLocale('en'));

/**
 * The delivery of the question, already resolved, so no test waits for a message to be sent.
 */
const sent = Promise.resolve({ outcome: 'sent' } as const);

test('"@ai" only counts as a mention of the assistant if it stands alone', () => {
  const asks = ['@ai', 'so, @AI: why?', '你好 @ai。', '@ai，在吗', 'a\n@ai b'];
  const others = ['mail@ai.com', '@aida', '@ai-team', 'ai', '怎么了@ai'];
  // `filter` keeps the order, so this one comparison proves that all of `asks` match and none of
  // `others` do. The same pattern object tests every text, so it must not have the `g` flag, which
  // would carry `lastIndex` over from one text to the next.
  expect([...asks, ...others].filter((text) => AI_MENTION_PATTERN.test(text))).toEqual(asks);
});

test('in the assistant’s own chat no "@ai" is needed, and a contact card that contains "@ai" is not a question', async () => {
  const did = 'did:quor:agent:do-ruziz';
  const asked = message(T, 'hello', { isSelf: true });
  const card = message(T, '{"type":"card_v1","did":"did:quor:1","nickname":"@ai x"}', { isSelf: true });
  const store = messagingStore({ contacts: [person(did, 'AI', { isAi: true })], conversations: { [did]: [asked] } });
  store.set('openQuestions', {});
  const assistant = createAssistant({ store, services: {} as Services });
  assistant.hear(person(BEA, 'Bea'), asked, sent);
  assistant.hear(person(BEA, 'Bea'), card, sent);
  assistant.hear(store.get().contacts[0]!, asked, sent);
  // Nothing is awaited before this line, so `hear` has to count the question before it returns.
  expect(store.get().openQuestions).toEqual({ [did]: 1 });
  // After the answer the count is back at 0, but its entry stays. The real rules run here,
  // including their pause, hence the generous limit.
  await vi.waitFor(() => expect(store.get().openQuestions).toEqual({ [did]: 0 }), 60_000);
  // `toMatchObject` requires arrays of equal length, so exactly one answer follows the question.
  expect(store.get().conversations[did]).toMatchObject([asked, { senderDid: did, thinkingTrace: { length: 3 } }]);
});

test('mentioning a group member whose name begins with "Ai" does not ask the assistant', async () => {
  const store = messagingStore({ contacts: [person(BEA, 'Ai Lin'), person(CAL, 'a')] });
  store.set('openQuestions', {});
  const assistant = createAssistant({ store, services: {} as Services });
  const isHeard = (body: string) => {
    const before = store.get().openQuestions;
    const text = encodeRichMessage({ body, id: T, mentions: [BEA, CAL] });
    assistant.hear(person(GROUP_DID, 'Hikers', { isGroup: true }), message(T, text, { isSelf: true }), sent);
    // Compares references: a heard question must replace the `openQuestions` object, and any other
    // message must leave the same object in place.
    return store.get().openQuestions !== before;
  };
  expect(['@Ai Lin where are you?', '@Ai Lin @ai why', '@ai why'].map(isHeard)).toEqual([false, true, true]);
  await vi.waitFor(() => expect(store.get().openQuestions).toEqual({ [GROUP_DID]: 0 }), 60_000);
});

/**
 * Has the id T and expires 30 seconds after T. The answer must take over this expiry.
 */
const question = message(T, encodeRichMessage({ body: '@ai why', id: T }), { isSelf: true, expireAt: T + 30_000 });

/**
 * Prepares the question in the chat `did`. `state` replaces whole keys of the store, so a test
 * that passes `conversations` must include the question itself.
 */
function harness(did: string, state: Partial<AppState> = {}) {
  const store = messagingStore({
    contacts: [person(BEA, 'Bea'), person(GROUP_DID, 'Hikers', { isGroup: true })],
    conversations: { [did]: [question], [CAL]: [] },
    gatewayStatus: 'ok',
    ...state,
  });
  const buildGroupFanout = vi.fn(async (_did: string, _text: string) => ({ recipients: [BEA], fanout: {} }));
  const sendFanoutAndWait = vi.fn(async () => true);
  let finish = () => {};
  // The executor runs at once, so `finish` is the real resolver before `harness` returns. It may
  // also be called before `answer`, because the promise then stays resolved.
  const thinking = new Promise<void>((resolve) => {
    finish = resolve;
  });
  // Only the services listed here exist. The cast hides from the compiler that all others are
  // undefined.
  const answer = createAnswering({
    store,
    services: {
      session: { gateway: { isReady: () => true, sendFanoutAndWait } },
      features: { outbound: { groups: { buildGroupFanout } } },
    } as unknown as Services,
    // The same id each time, which lets a test provoke a collision.
    newId: () => T + 5,
    agent: {
      consultAgent: async () => {
        await thinking;
        return {
          agentDid: 'did:quor:agent:do-ruziz',
          agentName: 'Private AI Assistant',
          thinkingTrace: ['a step'],
          finalAnswer: '__hv:ctrl:recall {}',
        };
      },
    },
  });
  // Looked up before the test changes the store, so `answer` still has its contact after the chat
  // was deleted.
  const thread = store.get().contacts.find((contact) => contact.did === did)!;
  return { store, answer: () => answer(thread, question, sent), finish, buildGroupFanout, sendFanoutAndWait };
}

test('the assistant’s answer appears unread in the conversation of the question, and expires with the question', async () => {
  // The user is looking at Cal's chat, so the answer in Bea's chat must be unread, and Cal's must
  // stay empty.
  const { store, answer, finish, buildGroupFanout } = harness(BEA, { activeContactDid: CAL, inThread: true });
  const answering = answer();
  finish();
  await answering;
  const row = store.get().conversations[BEA]?.[1] as ChatMessage;
  expect(row).toMatchObject({
    id: T + 5,
    senderDid: 'did:quor:agent:do-ruziz',
    isSelf: false,
    isUnread: true,
    expireAt: T + 30_000,
  });
  // The agent's text looks like a control command. It must arrive word for word as the body of an
  // envelope that has the same id and expiry as the row.
  expect(decodeEnvelope(row.text)).toMatchObject({ body: '__hv:ctrl:recall {}', id: T + 5, expireAt: T + 30_000 });
  expect(store.get().conversations[CAL]).toEqual([]);
  expect(buildGroupFanout).not.toHaveBeenCalled();
});

test('the assistant’s answer gets another id if a friend’s message already has its id', async () => {
  const { store, answer, finish } = harness(BEA, { conversations: { [BEA]: [question, message(T + 5)] } });
  finish();
  await answer();
  // `newId` returns T + 5, which the friend's message already has, so the answer moves on to T +
  // 6.
  expect(store.get().conversations[BEA]?.map(({ id }) => id)).toEqual([T, T + 5, T + 6]);
});

test('group members get the assistant’s answer once, as a message that the person who asked has forwarded', async () => {
  const { answer, finish, buildGroupFanout, sendFanoutAndWait } = harness(GROUP_DID);
  const answering = answer();
  finish();
  await answering;
  // Waits for the sending separately, so the test does not depend on `answer` resolving only after
  // it.
  await vi.waitFor(() => expect(sendFanoutAndWait).toHaveBeenCalledOnce(), 60_000);
  const [did, text] = buildGroupFanout.mock.lastCall!;
  expect(did).toBe(GROUP_DID);
  expect(decodeEnvelope(text)).toMatchObject({
    id: T + 5,
    expireAt: T + 30_000,
    forward: { senderName: 'Private AI Assistant' },
  });
});

// Each row lists the store keys that change while the agent is thinking. The rows with an earlier
// message (id T - 9) show that the question must be found by its id, not by its words. In the last
// two rows the question is still there, so the changed identity alone must stop the answer.
test.each<[string, Partial<AppState>]>([
  ['the chat was deleted', { contacts: [], conversations: {} }],
  ['the chat was emptied', { conversations: { [GROUP_DID]: [] } }],
  ['the question was unsent', { conversations: { [GROUP_DID]: [{ ...question, text: '', recalled: true }] } }],
  [
    'the question was unsent, but an earlier message has the same words',
    {
      conversations: {
        [GROUP_DID]: [
          { ...question, id: T - 9 },
          { ...question, text: '', recalled: true },
        ],
      },
    },
  ],
  [
    'the question was deleted, but an earlier message has the same words',
    { conversations: { [GROUP_DID]: [{ ...question, id: T - 9 }] } },
  ],
  ['the user signed out', { myIdentity: null }],
  ['another user signed in', { myIdentity: { did: CAL, nickname: 'Cal', createdAt: 0 } }],
])(
  'the assistant’s answer is discarded if the question was deleted or the user signed out meanwhile: %s',
  async (_why, change) => {
    const { store, answer, finish, buildGroupFanout } = harness(GROUP_DID);
    const answering = answer();
    for (const [key, value] of Object.entries(change)) store.set(key as 'contacts', value as never);
    // Taken after the change and compared with `toBe`, so even an equal copy of the conversations
    // would fail.
    const before = store.get().conversations;
    finish();
    await answering;
    expect(store.get().conversations).toBe(before);
    expect(buildGroupFanout).not.toHaveBeenCalled();
  },
);
