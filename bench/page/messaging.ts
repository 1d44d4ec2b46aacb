/** Runs in a browser page: stores a long history, and saves it again after each new message. */
import { kv } from '../../src/device/kv';
import type { ChatMessage, Conversations } from '../../src/foundation/records';
import { appendMessages } from '../../src/messaging/conversations';
import { createContactStore } from '../../src/messaging/stored/contactStore';
import { createHistoryStore } from '../../src/messaging/stored/historyStore';

/**
 * Keeps the current conversations in one variable and exchanges them with a history store on top
 * of kv. Each method replaces the variable with what the store returns, so the next save builds on
 * the last result. The variable is empty after every page load, so load() or fill() has to run
 * before saveOneMore() if the save is to cover the long history.
 */
const history = createHistoryStore({ kv, contactStore: createContactStore({ kv }), now: Date.now });
const TIMESTAMP_ID_OF_FIRST_TEST_MESSAGE = 1_767_254_400_000;
let conversations: Conversations = {};

const message = (id: number): ChatMessage => ({
  id,
  sender: 'Bea',
  senderDid: 'did:quor:0',
  text: `__hv:msg:v1:{"b":"A message of the usual length, number ${id}","i":${id}}`,
  time: '08:00',
  isSelf: id % 2 === 0,
  status: 'read',
});

export type MessagingBenchPage = {
  load(): Promise<void>;
  fill(chats: number, messages: number): Promise<void>;
  saveOneMore(): Promise<void>;
};

const page: MessagingBenchPage = {
  async load() {
    conversations = await history.loadConversations();
  },
  async fill(chats, messages) {
    // Message ids are one second apart and repeat in every chat, so they identify a message only
    // within its chat.
    const thread = () =>
      Array.from({ length: messages }, (_, i) => message(TIMESTAMP_ID_OF_FIRST_TEST_MESSAGE + i * 1_000));
    const filled = Object.fromEntries(Array.from({ length: chats }, (_, i) => [`did:quor:${i}`, thread()]));
    conversations = await history.saveConversations(filled);
  },
  async saveOneMore() {
    // Chat 7 exists once fill() has made at least eight chats. The new message then joins a thread
    // that is already long, instead of starting a new one.
    conversations = await history.saveConversations(appendMessages(conversations, 'did:quor:7', message(Date.now())));
  },
};
Object.assign(globalThis, { messagingBench: page });
