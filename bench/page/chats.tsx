/** Runs in a browser page: shows a list of 100 chats, and lets messages arrive. */
import { createRoot } from 'react-dom/client';
import { AppContext, type Services } from '../../src/foundation/app';
import { LocaleProvider } from '../../src/foundation/LocaleProvider';
import { addTexts } from '../../src/foundation/texts/catalogs';
import { sessionTexts } from '../../src/foundation/texts/sessionTexts';
import { appendMessages } from '../../src/messaging/conversations';
import { message, person } from '../../src/messaging/testing/fixtures';
import { ChatsTab } from '../../src/shell/home/ChatsTab';
import { shellStore } from '../../src/shell/testing/shellStore';
import { createOverlays, OverlayRoot } from '../../src/ui';
import { painted } from './painted';

/**
 * Fills a store with 100 chats of 200 messages and renders the chat list on top of it. receive()
 * changes that same store, so a new message reaches the screen through the store and React,
 * without a direct call to the list. The contacts and the conversations share their ids through
 * didOf(), which ties each chat to a friend's name.
 */
const TIMESTAMP_ID_OF_FIRST_TEST_MESSAGE = 1_767_254_400_000;
const CHATS_IN_TEST_ACCOUNT = 100;
const MESSAGES_PER_TEST_CHAT = 200;

/**
 * Writes the number in hexadecimal, padded to 32 digits: chat 37 ends in 25.
 */
const didOf = (chat: number) => `did:quor:${chat.toString(16).padStart(32, '0')}`;
const chats = Array.from({ length: CHATS_IN_TEST_ACCOUNT }, (_, chat) => chat);
/**
 * Messages of a chat are a minute apart, and the chat's number is added in milliseconds. Message 1
 * of chat 2 gets the first id plus 60,002, so no two chats share an id.
 */
const textsOf = (chat: number) =>
  Array.from({ length: MESSAGES_PER_TEST_CHAT }, (_, i) =>
    message(TIMESTAMP_ID_OF_FIRST_TEST_MESSAGE + i * 60_000 + chat, `Shall we meet at the station at ${i}?`, {
      senderDid: didOf(chat),
    }),
  );

addTexts(sessionTexts);
const store = shellStore({
  gatewayStatus: 'ok',
  activeBanners: {},
  contacts: chats.map((chat) => person(didOf(chat), `Friend ${chat}`)),
  conversations: Object.fromEntries(chats.map((chat) => [didOf(chat), textsOf(chat)])),
});
const overlays = createOverlays();
/**
 * Overlays are the only service here. The cast hides this from the type checker, so a component
 * that needs another service must get it added.
 */
const services = { overlays } as Services;

/**
 * Higher than every id in the test history, whose last message lies one minute earlier plus at
 * most 99 ms.
 */
let lastId = TIMESTAMP_ID_OF_FIRST_TEST_MESSAGE + MESSAGES_PER_TEST_CHAT * 60_000;

const page = {
  /** Adds messages of different friends, one at a time. Waits for each until it is on the screen. */
  async receive(count: number) {
    for (let i = 0; i < count; i++) {
      // 37 and 100 have no common divisor, so the order 0, 37, 74, 11 and so on reaches each chat
      // once in 100 messages. Every call starts again at chat 0.
      const did = didOf((i * 37) % CHATS_IN_TEST_ACCOUNT);
      const news = message(++lastId, 'Running late, ten minutes', { senderDid: did, isUnread: true });
      // Both changes happen before the wait, so one paint can show the new message together with
      // its unread count.
      store.set('conversations', (all) => appendMessages(all, did, news));
      store.set('unreadByDid', (all) => ({ ...all, [did]: (all[did] ?? 0) + 1 }));
      await painted();
    }
  },
};
export type ChatsBenchPage = typeof page;
Object.assign(globalThis, { chatsBench: page });

const root = document.getElementById('root');
if (root)
  createRoot(root).render(
    <LocaleProvider>
      <AppContext value={{ store, services }}>
        <OverlayRoot overlays={overlays}>
          <ChatsTab />
        </OverlayRoot>
      </AppContext>
    </LocaleProvider>,
  );
