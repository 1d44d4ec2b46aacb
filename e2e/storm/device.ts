/** One person's browser with several tabs. Its clock, connection and disk can fail. */
import type { Browser, BrowserContext, Page } from 'playwright';
import type { Did } from '../../src/foundation/records';
import { appIn } from '../appInPage';
import { openRestore, restoreByHandle, signUp } from '../steps';
import type { Line } from './line';

/** A message as the app shows it in one browser tab. */
export type Row = {
  id: number;
  /** The message's text. A photo has its file name here. */
  text: string;
  /** The message's text after the last edit. */
  edit: string;
  by: Did;
  isMine: boolean;
  /** When the gateway accepted the message, by the gateway's clock. */
  takenAt?: number;
  status?: string;
  /** In a group, the members who have read the message. */
  readBy: Did[];
  isUnread?: boolean;
  /** Each reaction with the person who added it. */
  reactions: string[];
};
export type View = { rows: Row[]; unread: number; timer: number };
export type Device = Awaited<ReturnType<typeof createDevice>>;

const SET_CLOCK_TIMEOUT_MS = 5_000;

declare const storm: { setClock(aheadMs: number): void; textOf(sent: string): string; editOf(sent: string): string };

/** Runs in each page before the app. Lets the test change the clock for all tabs, also after a reload. */
function prepare() {
  const TrueDate = Date;
  const stored = () => {
    try {
      return Number(localStorage.getItem('storm-clock'));
    } catch {
      return 0;
    }
  };
  let aheadMs = stored();
  // Follows changes of the simulated clock in other tabs, even while the page is still loading.
  addEventListener('storage', ({ key }) => {
    if (key === 'storm-clock') aheadMs = stored();
  });
  globalThis.Date = class extends TrueDate {
    constructor(...given: []) {
      super(...((given.length ? given : [TrueDate.now() + aheadMs]) as []));
    }
    static override now = () => TrueDate.now() + aheadMs;
  } as DateConstructor;
  Object.assign(globalThis, {
    storm: {
      setClock(next: number) {
        aheadMs = next;
        localStorage.setItem('storm-clock', String(next));
      },
      textOf(sent: string) {
        const body: string = sent.startsWith('__hv:msg:v1:') ? JSON.parse(sent.slice(12)).b : sent;
        return body.startsWith('{') ? JSON.parse(body).name.replace(/\.\w+$/, '') : body.split('~')[0]!;
      },
      editOf(sent: string) {
        return /~\d+/.exec(sent)?.[0] ?? '';
      },
    },
  });
}

/** Runs in the crypto worker, and simulates a full disk for some time. */
function refuseWrites(forMs: number) {
  const until = performance.now() + forMs;
  const { put } = IDBObjectStore.prototype;
  IDBObjectStore.prototype.put = function (...record) {
    if (performance.now() < until) throw new DOMException('The disk is full', 'QuotaExceededError');
    IDBObjectStore.prototype.put = put;
    return put.apply(this, record);
  };
}

/** Sends a small picture, whose colour depends on its name. Returns false if the app refused it. */
export const sendPicture = async (page: Page, did: Did, name: string): Promise<boolean> =>
  (await appIn(page)).evaluate(
    async ({ services }, [did, name]) => {
      const canvas = new OffscreenCanvas(8, 8);
      const pen = canvas.getContext('2d')!;
      pen.fillStyle = `hsl(${(Number(name.match(/\d+/)) * 47) % 360} 90% 50%)`;
      pen.fillRect(0, 0, 8, 8);
      const picture = new File([await canvas.convertToBlob()], `${name}.png`, { type: 'image/png' });
      return services.attachments.send(did, [picture]);
    },
    [did, name] as const,
  );

type Options = {
  browser: Browser;
  name: string;
  line: Line;
  /** Records when a message first shows in a tab of its reader, and when its writer sees it as read. */
  note(what: 'has' | 'read', key: string, reader: Did, at: number): void;
  log(line: string): void;
};

export async function createDevice({ browser, name, line, note, log }: Options) {
  async function openContext(): Promise<BrowserContext> {
    const opened = await browser.newContext({ locale: 'en-US', viewport: { width: 420, height: 800 } });
    opened.setDefaultTimeout(60_000);
    await opened.addInitScript(prepare);
    await opened.exposeFunction('stormNote', note);
    return opened;
  }
  let context = await openContext();
  /** The open tabs in which the app has started. */
  const tabs: Page[] = [];
  let did = '';

  /** Resolves when the app shows its stored chats. */
  async function started(page: Page): Promise<Page> {
    await page.getByRole('heading', { name: /^Chats/ }).waitFor();
    await (await appIn(page)).evaluate(({ store }) => {
      const known = new WeakSet<object>();
      const tell = (what: string, text: string, reader = '', isFirst = false) => {
        const kept = `storm ${what} ${text} ${reader}`;
        if (!/^[a-z]{3}\d+$/.test(text) || localStorage.getItem(kept)) return;
        // Send the time at which the message showed, because the test receives these reports in any order. Take it from `performance`,
        // because the test changes the clocks.
        const at = performance.timeOrigin + (isFirst ? 0 : performance.now());
        // Also write the time to local storage: a tab that is just closing may not be able to tell the test when the message showed.
        localStorage.setItem(kept, String(at));
        void (globalThis as unknown as { stormNote(...note: unknown[]): void }).stormNote(what, text, reader, at);
      };
      // Messages that are there when this script first looks at the page may have arrived earlier. So their reported time is that at which
      // the page began to load.
      const look = (isFirst = false) => {
        const { conversations, myIdentity } = store.get();
        for (const [did, thread] of Object.entries(conversations))
          for (const row of thread) {
            if (row.isSystem || known.has(row)) continue;
            known.add(row);
            const text = storm.textOf(row.text);
            if (!row.isSelf) tell('has', text, myIdentity?.did, isFirst);
            else if (row.status === 'read') for (const reader of row.readByDids ?? [did]) tell('read', text, reader);
          }
      };
      look(true);
      store.subscribe(() => look());
    });
    tabs.push(page);
    return page;
  }

  function watch(page: Page) {
    page.on('console', (message) => {
      if (message.type() !== 'info') log(`${name} ${message.type()}: ${message.text()}`);
    });
    page.on('pageerror', (error) => log(`${name} threw: ${error.message}`));
  }

  const forget = (page: Page) => void (tabs.includes(page) && tabs.splice(tabs.indexOf(page), 1));

  return {
    name,
    line,
    tabs,
    get did() {
      return did;
    },

    async signUp() {
      const page = await context.newPage();
      watch(page);
      await page.goto(line.origin);
      await signUp(page, name);
      await started(page);
      did = await (await appIn(page)).evaluate(({ store }) => store.get().myIdentity!.did);
    },
    /** Simulates that the phone is lost with all its data. */
    async lose() {
      tabs.length = 0;
      await context.close();
    },
    async comeBack() {
      context = await openContext();
      const page = await context.newPage();
      watch(page);
      await page.goto(line.origin);
      await openRestore(page);
      await restoreByHandle(page, name);
      await started(page);
    },

    async open(): Promise<Page> {
      const page = await context.newPage();
      watch(page);
      await page.goto(line.origin);
      return started(page);
    },

    async reload(page: Page) {
      forget(page);
      // Wait for a moment in the page before reloading. If the app has just added an entry to the browser's history, Chromium would
      // otherwise lose the entries before it.
      await page.evaluate(() => new Promise((done) => setTimeout(done, 500)));
      await page.reload();
      await started(page);
    },

    /** Crashes the page without warning, as when the system needs memory. */
    async crash(page: Page) {
      forget(page);
      const devtools = await context.newCDPSession(page);
      const crashed = page.waitForEvent('crash');
      devtools.send('Page.crash').catch(() => {});
      await crashed;
      await page.close();
    },

    async close(page: Page) {
      forget(page);
      const devtools = await context.newCDPSession(page).catch(() => undefined);
      // Ask Chromium again to close the page, because it sometimes forgets to do so.
      const again = setInterval(() => devtools?.send('Page.close').catch(() => {}), 5_000);
      await page.close().finally(() => clearInterval(again));
    },

    /**
     * Reads from local storage the times at which messages first showed in tabs that are closed now. Such a tab may not have been able to
     * send them to the test.
     */
    async noteKept() {
      const kept = await tabs[0]!.evaluate(() => Object.entries({ ...localStorage }) as [string, string][]);
      for (const [name, at] of kept) {
        const [, what, key, reader] = /^storm (has|read) (\S+) (\S+)$/.exec(name) ?? [];
        if (key && reader) note(what as 'has' | 'read', key, reader, Number(at));
      }
    },

    async setClock(aheadMs: number) {
      const set = Promise.all(
        context.pages().map((page) => page.evaluate((ms) => storm.setClock(ms), aheadMs).catch(() => {})),
      );
      // A page that is being opened when another tab crashes may never answer.
      await Promise.race([set, new Promise((resolve) => setTimeout(resolve, SET_CLOCK_TIMEOUT_MS))]);
    },

    async refuseWrites(forMs: number) {
      const workers = tabs.flatMap((page) => page.workers());
      await Promise.all(workers.map((worker) => worker.evaluate(refuseWrites, forMs).catch(() => {})));
    },

    /** What the app has stored about sent and pending receipts, for the log of the test. */
    receipts: (): Promise<string> =>
      tabs[0]!.evaluate(() =>
        Object.entries({ ...localStorage })
          .filter(([name]) => /^halvex_(due_receipts|last_receipt|other_device)/.test(name))
          .map((entry) => entry.join(' '))
          .join('; '),
      ),

    /** A conversation as the app shows it in this browser tab. */
    async view(page: Page, did: Did): Promise<View> {
      return (await appIn(page)).evaluate(({ store }, did) => {
        const { conversations, contacts, unreadByDid } = store.get();
        return {
          rows: (conversations[did] ?? [])
            .filter(({ isSystem, recalled }) => !isSystem && !recalled)
            .map(({ id, text, senderDid, isSelf, takenAt, status, isUnread, readByDids = [], reactions = [] }) => ({
              ...{
                id,
                text: storm.textOf(text),
                edit: storm.editOf(text),
                by: senderDid,
                isMine: isSelf,
                takenAt,
                status,
                isUnread,
              },
              readBy: readByDids,
              reactions: reactions.flatMap(({ emoji, dids }) => dids.map((by) => `${emoji} ${by}`)).sort(),
            })),
          unread: unreadByDid[did] ?? 0,
          timer: contacts.find((contact) => contact.did === did)?.expireAfterSec ?? 0,
        };
      }, did);
    },

    /** Finds the newest message that this browser tab shows in a conversation. */
    newest: async (page: Page, did: Did, by?: 'user' | 'others'): Promise<{ id: number; key: string } | undefined> =>
      (await appIn(page)).evaluate(
        ({ store }, [did, by]) => {
          const message = store
            .get()
            .conversations[did]?.filter(({ isSystem, recalled }) => !isSystem && !recalled)
            .findLast(({ isSelf }) => !by || isSelf === (by === 'user'));
          return message && { id: message.id, key: storm.textOf(message.text) };
        },
        [did, by] as const,
      ),

    /** Returns a hash of the photo's content on this device, to compare it with the hashes on other people's devices. */
    async photo(page: Page, did: Did, id: number): Promise<string> {
      return (await appIn(page)).evaluate(
        async ({ store, services }, [did, id]) => {
          const { text } = store.get().conversations[did]!.find((row) => row.id === id)!;
          const media = JSON.parse(JSON.parse(text.slice(12)).b);
          const content = await services.mediaFiles.load(media, true);
          if (typeof content === 'string') return content;
          const hash = await crypto.subtle.digest('SHA-256', await content.arrayBuffer());
          return Array.from(new Uint8Array(hash).slice(0, 8), (byte) => byte.toString(16)).join(' ');
        },
        [did, id] as const,
      );
    },

    async end() {
      await context.close();
    },
  };
}
