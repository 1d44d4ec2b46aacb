/** One person's browser: its tabs, its clock, its line to the gateway and its disk, all of which can fail. */
import type { Browser, BrowserContext, Page } from 'playwright';
import { appIn } from '../appInPage';
import { acceptFriend, askToBeFriend, openRestore, restoreByHandle, signUp } from '../steps';
import type { Line } from './line';

/** What stands in a thread. */
export type Row = {
  id: number;
  text: string;
  isMine: boolean;
  status?: string;
  isUnread?: boolean;
  /** Each with who reacted. */
  reactions: string[];
};
export type View = { rows: Row[]; unread: number; timer: number };
export type Device = Awaited<ReturnType<typeof createDevice>>;

declare const storm: { setClock(aheadMs: number): void };

/** Before the page's own scripts. A clock that is set wrong is so in every tab, and after a reload. */
function lendClock() {
  const TrueDate = Date;
  const stored = () => {
    try {
      return Number(localStorage.getItem('storm-clock'));
    } catch {
      return 0;
    }
  };
  let aheadMs = stored();
  // Also while the page is starting.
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
    },
  });
}

/** In the crypto worker: the disk has no room until then. */
function refuseWrites(forMs: number) {
  const until = performance.now() + forMs;
  const { put } = IDBObjectStore.prototype;
  IDBObjectStore.prototype.put = function (...record) {
    if (performance.now() < until) throw new DOMException('The disk is full', 'QuotaExceededError');
    IDBObjectStore.prototype.put = put;
    return put.apply(this, record);
  };
}

type Options = {
  browser: Browser;
  name: string;
  line: Line;
  /** A text stands in a tab of its reader, or its writer sees that it was read. `key` is the word that it begins with. */
  note(what: 'has' | 'read', key: string, at: number): void;
  log(line: string): void;
};

export async function createDevice({ browser, name, line, note, log }: Options) {
  async function openContext(): Promise<BrowserContext> {
    const opened = await browser.newContext({ locale: 'en-US', viewport: { width: 420, height: 800 } });
    opened.setDefaultTimeout(60_000);
    await opened.addInitScript(lendClock);
    await opened.exposeFunction('stormNote', note);
    return opened;
  }
  let context = await openContext();
  /** Those that have started. */
  const tabs: Page[] = [];
  let did = '';

  /** Resolves once the app shows what it had stored. */
  async function started(page: Page): Promise<Page> {
    await page.getByRole('heading', { name: /^Chats/ }).waitFor();
    await (await appIn(page)).evaluate(({ store }) => {
      const seen = new Set<string>();
      const tell = (what: string, text: string) => {
        const key = text.match(/(ada|ben)\d+/)?.[0];
        if (!key || seen.has(what + key)) return;
        seen.add(what + key);
        // The two pages' words reach this process in any order, and their clocks are set at will.
        const at = performance.timeOrigin + performance.now();
        // A tab that is closed at this moment may not get its word out.
        const kept = `storm-${what}-${key}`;
        if (!localStorage.getItem(kept)) localStorage.setItem(kept, String(at));
        void (globalThis as unknown as { stormNote(...note: unknown[]): void }).stormNote(what, key, at);
      };
      const look = () => {
        for (const thread of Object.values(store.get().conversations))
          for (const { text, isSelf, isSystem, status } of thread.slice(-60))
            if (!isSystem && (!isSelf || status === 'read')) tell(isSelf ? 'read' : 'has', text);
      };
      look();
      store.subscribe(look);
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
    /** The old phone is gone, with all that was on it. */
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
    ask: (other: string) => askToBeFriend(tabs[0]!, other),
    accept: (other: string) => acceptFriend(tabs[0]!, other),

    async open(): Promise<Page> {
      const page = await context.newPage();
      watch(page);
      await page.goto(line.origin);
      return started(page);
    },

    async reload(page: Page) {
      forget(page);
      // Within a moment of a new entry in its history Chromium loses its way back, and with it the app.
      await page.waitForTimeout(50);
      await page.reload();
      await started(page);
    },

    /** Without a word, as when the system needs the room. */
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
      await page.close();
    },

    /** What tabs had no time to say. */
    async noteKept() {
      const kept = await tabs[0]!.evaluate(() => Object.entries({ ...localStorage }) as [string, string][]);
      for (const [name, at] of kept) {
        const [, what, key] = /^storm-(has|read)-(.+)$/.exec(name) ?? [];
        if (key) note(what as 'has' | 'read', key, Number(at));
      }
    },

    async setClock(aheadMs: number) {
      await Promise.all(
        context.pages().map((page) => page.evaluate((ms) => storm.setClock(ms), aheadMs).catch(() => {})),
      );
    },

    async refuseWrites(forMs: number) {
      const workers = tabs.flatMap((page) => page.workers());
      await Promise.all(workers.map((worker) => worker.evaluate(refuseWrites, forMs).catch(() => {})));
    },

    /** The conversation with the other person, as a tab holds it. */
    async view(page: Page, otherDid: string): Promise<View> {
      return (await appIn(page)).evaluate(({ store }, did) => {
        const { conversations, contacts, unreadByDid } = store.get();
        const thread = conversations[did] ?? [];
        const bodyOf = (text: string) =>
          text.startsWith('__hv:msg:v1:') ? (JSON.parse(text.slice(12)).b as string) : text;
        return {
          rows: thread
            .filter(({ isSystem }) => !isSystem)
            .map(({ id, text, isSelf, status, isUnread, reactions = [] }) => ({
              id,
              text: bodyOf(text),
              isMine: isSelf,
              status,
              isUnread,
              reactions: reactions.flatMap(({ emoji, dids }) => dids.map((by) => `${emoji} ${by}`)).sort(),
            })),
          unread: unreadByDid[did] ?? 0,
          timer: contacts.find((contact) => contact.did === did)?.expireAfterSec ?? 0,
        };
      }, otherDid);
    },

    async end() {
      await context.close();
    },
  };
}
