/**
 * A person with a long history opens a second tab again and again, while a friend writes all the time. Both tabs must always show the same
 * messages and unread counts, also after a reload.
 */
import type { Browser, Page } from 'playwright';
import type { Did } from '../../src/foundation/records';
import { appIn } from '../appInPage';
import { createDevice, type Device } from './device';
import { openGateway } from './gateway';
import { openLine } from './line';
import { openRooms } from './rooms';

const [CHATS, MESSAGES] = [100, 1_000];
const PAUSE_BETWEEN_TEST_MESSAGES_MS = 30;
/** How long it may take until both tabs show the same messages. */
const SAME_MESSAGES_IN_BOTH_TABS_TIMEOUT_MS = 60_000;

async function fillHistory({ tabs, did: me }: Device) {
  await (await appIn(tabs[0]!)).evaluate(
    async ({ store, services }, [me, chats, messages]) => {
      const now = Date.now();
      const dids = Array.from({ length: chats }, (_, i) => `did:quor:${i.toString(16).padStart(32, '0')}`);
      const threads = dids.map((did, chat) => {
        const row = (i: number) => {
          const isSelf = (i + chat) % 3 === 0;
          const body = `text ${i} of a long talk with friend ${chat}`;
          return { id: now - i * 60_000, sender: '', senderDid: isSelf ? me : did, text: body, time: '08:00', isSelf };
        };
        return [did, Array.from({ length: messages }, (_, i) => row(messages - i))] as const;
      });
      store.set('contacts', (all) => [...all, ...dids.map((did, i) => ({ did, name: `Friend ${i}` }))]);
      store.set('conversations', (all) => ({ ...all, ...Object.fromEntries(threads) }));
      await services.stateSaver.save();
    },
    [me, CHATS, MESSAGES] as const,
  );
}

/** Describes a tab's connection and number of messages, to help find the cause of a fault. */
const stateOf = async (page: Page, did: Did) =>
  (await appIn(page)).evaluate(async ({ store, services }, did) => {
    const { isCryptoLeader, gatewayStatus, conversations } = store.get();
    const stored = (await services.historyStore.loadConversations())[did]?.length;
    const role = services.session?.gateway.role;
    return JSON.stringify({ isCryptoLeader, role, gatewayStatus, shown: conversations[did]?.length, stored });
  }, did);

/** Returns how often a tab lacked messages or showed a wrong unread count. */
export async function secondTab(browser: Browser, times: number, log: (line: string) => void): Promise<number> {
  const gateway = await openGateway();
  const open = async (name: string) =>
    createDevice({ browser, name, line: await openLine(gateway.port), note: () => {}, log });
  const [ada, ben] = [await open('ada_t'), await open('ben_t')];
  let failed = 0;
  try {
    await Promise.all([ada.signUp(), ben.signUp()]);
    await openRooms([ada, ben]);
    await fillHistory(ben);

    let written = 0;
    let isWriting = false;
    const write = async () => {
      const app = await appIn(ada.tabs[0]!);
      while (isWriting) {
        const body = `ada${++written}`;
        await app.evaluate(({ services }, [did, body]) => void services.messageSender.send(did, { body }), [
          ben.did,
          body,
        ] as const);
        await new Promise((done) => setTimeout(done, PAUSE_BETWEEN_TEST_MESSAGES_MS));
      }
    };
    /** Waits until both tabs show the same messages and unread counts. If this takes too long, returns what is wrong with them. */
    const difference = async () => {
      const end = Date.now() + SAME_MESSAGES_IN_BOTH_TABS_TIMEOUT_MS;
      for (;;) {
        const views = await Promise.all(ben.tabs.map((page) => ben.view(page, ada.did)));
        const all = Array.from({ length: Math.min(written, MESSAGES) }, (_, i) => `ada${written - i}`).reverse();
        const wrong = views.flatMap(({ rows, unread }, i) => {
          const texts = rows.map(({ text }) => text);
          const missing = all.filter((text) => !texts.includes(text));
          const isInOrder = texts.join() === all.join();
          return isInOrder && unread === all.length
            ? []
            : `tab ${i + 1} lacks [${missing}], ${isInOrder ? 'in order' : 'out of order'}, counts ${unread} of ${all.length}`;
        });
        if (!wrong.length || Date.now() > end) return wrong.join('; ');
        await new Promise((done) => setTimeout(done, 200));
      }
    };

    for (let i = 1; i <= times; i++) {
      isWriting = true;
      const writing = write();
      await ben.open();
      await new Promise((done) => setTimeout(done, 300));
      isWriting = false;
      await writing;
      const atOnce = await difference();
      if (atOnce) for (const page of ben.tabs) log(await stateOf(page, ada.did));
      await ben.reload(ben.tabs[1]!);
      const later = await difference();
      if (atOnce || later) failed++;
      log(`start ${i}, ${written} texts: ${atOnce || 'the same'}; after a reload: ${later || 'the same'}`);
      // Close the newer tab in one round and the older one in the next, to test both.
      await ben.close(ben.tabs[i % 2]!);
    }
  } finally {
    for (const person of [ada, ben]) {
      person.line.close();
      await person.end();
    }
    await gateway.stop();
  }
  return failed;
}
