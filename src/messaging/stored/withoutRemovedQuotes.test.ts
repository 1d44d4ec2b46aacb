import { expect, test } from 'vitest';
import { createMemoryKv } from '../../device/testing/memoryKv';
import type { ChatMessage } from '../../foundation/records';
import { encodeRichMessage } from '../../protocol/messageEnvelope';
import { applyRecall } from '../messageReducers';
import { BEA, CAL, message, T } from '../testing/fixtures';
import { createContactStore } from './contactStore';
import { createHistoryStore } from './historyStore';

const secret = message(T, 'the PIN is 4711');
const answer = (id: number) =>
  message(
    id,
    encodeRichMessage({ id, body: 'ok', reply: { id: T, senderDid: BEA, senderName: 'Bea', text: secret.text } }),
    {
      senderDid: CAL,
    },
  );
const gone = () => [];

const cases: [
  what: string,
  original: ChatMessage,
  then: (all: readonly ChatMessage[]) => readonly ChatMessage[],
  stays: boolean,
][] = [
  ['disappears from replies after the message was unsent', secret, (all) => applyRecall(all, T, BEA), false],
  ['disappears from replies after the message has expired', { ...secret, expireAt: T + 9 }, gone, false],
  ['stays in replies after the message was deleted only on this device', secret, gone, true],
];

test.each(cases)(
  'replies do not show the text of a message that was unsent or has expired: the quoted text %s',
  async (_, original, then, stays) => {
    const kv = createMemoryKv();
    const history = createHistoryStore({ kv, contactStore: createContactStore({ kv }), now: () => T });
    const emptied: string[] = [];
    history.onQuotesEmptied((did) => emptied.push(did));
    const hasWords = async () => JSON.stringify([...(await kv.getMany({ prefix: '' as never }))]).includes('4711');
    await history.loadConversations();

    await history.saveConversations({ [BEA]: [original, answer(T + 1)] });
    const changed = then([original]);
    await history.saveConversations({ [BEA]: [...changed, answer(T + 1)] });
    expect(await hasWords()).toBe(stays);
    expect(emptied.length > 0).toBe(!stays);

    // Later, a second reply quotes the same message. If the quote in the first reply was emptied, the new quote is emptied, too, even if
    // the quoted message is not in the conversation any more.
    await history.saveConversations({ [BEA]: [answer(T + 1)] });
    const { [BEA]: thread } = await history.saveConversations({ [BEA]: [answer(T + 1), answer(T + 2)] });
    expect(await hasWords()).toBe(stays);
    expect(JSON.stringify(thread).includes('4711')).toBe(stays);
    expect((await history.findGone())(BEA, original)).toBe(!stays);
    expect((await history.findGone())(BEA, answer(T + 1))).toBe(false);
  },
);
