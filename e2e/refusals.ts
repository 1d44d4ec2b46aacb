/**
 * What people do every day, on a device and with a gateway that refuse some of it. Whoever adds something that says that it is done
 * adds it here, with what it cannot do without.
 */
import type { Page } from 'playwright';
import { appIn } from './appInPage';
import { attach, inMessageMenu, message, openSettings, openThread, share, write } from './steps';

/** Every request, every write, and whatever else the page has to ask for passes here. `refused` are the beginnings of names. */
type Gate = { asked: string[]; refused: string[]; said: string[] };
declare global {
  interface Window {
    /**
     * It lives on `window` because code passed to `page.evaluate` runs inside the page and can
     * reach only the page's globals.
     */
    gate: Gate;
  }
}

/** Runs in each page before the app does. */
export function standAtTheGate(): void {
  // Each page load starts with fresh lists, so a refusal that was set before a reload no longer
  // applies after it.
  const gate: Gate = { asked: [], refused: [], said: [] };
  window.gate = gate;
  // Notes the name first and decides afterwards, so refused names are listed in `asked` too. With
  // `refused` set to `['gateway GET /push']`, every GET whose path begins with `/push` is stopped,
  // while a POST to the same path passes.
  function pass(name: string): boolean {
    if (!gate.asked.includes(name)) gate.asked.push(name);
    return !gate.refused.some((start) => name.startsWith(start));
  }
  // Always throws, so it fits into either branch of a conditional expression without changing the
  // type of the result.
  const refuse = (why: 'QuotaExceededError' | 'NotAllowedError') => {
    throw new DOMException('Refused by the test', why);
  };

  const { fetch } = window;
  window.fetch = async (input, options) => {
    const { pathname } = new URL(input instanceof Request ? input.url : String(input), location.href);
    // Paths that end in an extension, such as `/app.js`, pass without being noted, so the page
    // itself can still load while the gateway refuses.
    const isFile = /\.\w+$/.test(pathname);
    if (isFile || pass(`gateway ${options?.method ?? 'GET'} ${pathname}`)) return fetch(input, options);
    // A refusal is an answer with status 503, not a rejected promise, so the app meets a gateway
    // that responds but does not serve.
    return Response.json({ error: 'refused by the test' }, { status: 503 });
  };
  const { put } = IDBObjectStore.prototype;
  // This must be a `function`, not an arrow function, because `this` is the object store that the
  // real `put` needs.
  IDBObjectStore.prototype.put = function (value, key) {
    // Only the part of the key before the first colon counts, so keys that differ after it share
    // one name in `asked`. A refusal throws from `put` itself, before there is a request.
    return pass(`disk ${String(key).split(':')[0]}`) ? put.call(this, value, key) : refuse('QuotaExceededError');
  };
  const { setItem } = Storage.prototype;
  // The prototype is shared, so this covers `localStorage` and `sessionStorage` alike. A key
  // without a colon is used whole: `halvex_app_lock_v1` becomes `settings halvex_app_lock_v1`.
  Storage.prototype.setItem = function (key, value) {
    return pass(`settings ${key.split(':')[0]}`) ? setItem.call(this, key, value) : refuse('QuotaExceededError');
  };
  function guard<T extends object>(owner: T, name: keyof T & string, as: string) {
    // Browser methods fail when they are called without their owner, hence `bind`.
    const real = (owner[name] as (...args: unknown[]) => unknown).bind(owner);
    // Being `async`, it turns the exception of `refuse` into a rejected promise, which is how
    // callers of these functions expect to learn of a failure.
    const guarded = async (...args: unknown[]) => (pass(as) ? real(...args) : refuse('NotAllowedError'));
    Object.defineProperty(owner, name, { value: guarded });
  }
  guard(navigator.clipboard, 'writeText', 'clipboard');
  // Requests for the camera go through the same function, so they also count as `microphone`.
  guard(navigator.mediaDevices, 'getUserMedia', 'microphone');
  const copy = document.execCommand.bind(document);
  // The older way to copy shares its name with `writeText`. Otherwise an app that falls back to it
  // would still succeed while the clipboard is refused. A refusal returns `false`, as
  // `execCommand` does when it fails.
  document.execCommand = (...command) => pass('clipboard') && copy(...command);
  const locate = navigator.geolocation.getCurrentPosition.bind(navigator.geolocation);
  // This function reports through callbacks, so a refusal calls `failed` instead of throwing. Code
  // 1 means that permission was denied.
  navigator.geolocation.getCurrentPosition = (done, failed, options) =>
    pass('place') ? locate(done, failed, options) : failed?.({ code: 1 } as GeolocationPositionError);

  // Some of it passes within seconds.
  const listen = () => {
    // Buttons are included because some of them tell the outcome by their label, such as "Turn off
    // notifications".
    for (const { textContent: text } of document.querySelectorAll('[role=alert], [role=status], button'))
      if (text && !gate.said.includes(text)) gate.said.push(text);
  };
  // Observes the document, since its body may not exist yet when this runs. `characterData` is
  // needed for texts that change in place.
  new MutationObserver(listen).observe(document, { subtree: true, childList: true, characterData: true });
}

type About = { friend: string; group: string };
/**
 * `without` has to be the beginning of a name that `pass` receives, such as `disk` or `gateway GET
 * /push`. Otherwise nothing is refused.
 */
type Task = {
  /** While nothing is refused yet. Begins at the list of chats. */
  prepare?(page: Page, about: About): Promise<unknown>;
  /** Up to the last press. */
  act(page: Page, about: About): Promise<unknown>;
  /** What the screen says once it is done. */
  done?: string;
  /** What it cannot do without, and what the screen says when that is refused. */
  without: string;
  refusal: string;
  /** Whether it is done after all, as the next page finds it. Where nothing can be found, it is done when nothing was refused. */
  isDone?(page: Page): Promise<boolean>;
};

/**
 * The name must match exactly, so that "Post" does not also find "Post Moment".
 */
const press = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).click();
/**
 * Searches the rows of all conversations, not only of the open one, and a part of the text is
 * enough.
 */
const hasRow = (text: string) => async (page: Page) =>
  (await appIn(page)).evaluate(
    ({ store }, text) =>
      Object.values(store.get().conversations).some((rows) => rows.some((row) => row.text.includes(text))),
    text,
  );
/**
 * If nothing is stored under the name, the optional call gives `undefined`, and the comparison
 * turns that into `false`.
 */
const isStored = (name: string, text: string) => (page: Page) =>
  page.evaluate(([name, text]) => localStorage.getItem(name!)?.includes(text!) === true, [name, text]);

/** Opens a sheet about the group whose thread is open. */
const openSheet = async (page: Page, name: 'groupLink' | 'whiteboard') =>
  (await appIn(page)).evaluate(({ store }, name) => {
    // The thread must already be open, because the sheet takes its group from there.
    const groupId = store.get().activeContactDid;
    // Replaces the whole list, so sheets that were open before are gone.
    store.set('openSheets', [{ id: 1, name, about: { groupId, chatId: groupId, chatName: 'Hikes' } } as never]);
  }, name);

const COPY_FAILED = 'Copy failed — long-press to select manually';
const NO_ROOM = 'This device has no room left. Free some space first';

export const everydayTasks: Readonly<Record<string, Task>> = {
  write: {
    async act(page, { friend }) {
      await openThread(page, friend);
      await write(page, 'first light');
    },
    without: 'disk',
    refusal: NO_ROOM,
    isDone: hasRow('first light'),
  },
  unsend: {
    // The message has to be written while the disk still works, or there would be nothing to
    // unsend.
    async prepare(page, { friend }) {
      await openThread(page, friend);
      await write(page, 'too early');
    },
    async act(page) {
      // Earlier rounds may have left the same text in the thread, so take the newest.
      await message(page, 'too early').last().click({ button: 'right' });
      await press(page, 'Unsend');
    },
    done: 'Unsent',
    without: 'disk',
    refusal: 'Unsend failed — they may still see it',
  },
  'copy a text': {
    async act(page, { friend }) {
      await openThread(page, friend);
      // Relies on a message "tea?" that is already in this thread, as the task has no `prepare`.
      await inMessageMenu(page, 'tea?', 'Copy');
    },
    done: 'Copied',
    without: 'clipboard',
    refusal: COPY_FAILED,
  },
  forward: {
    async act(page, { friend, group }) {
      await openThread(page, friend);
      await inMessageMenu(page, 'tea?', 'Forward');
      await page.getByRole('dialog').getByText(group).click();
    },
    done: 'Forwarded',
    without: 'disk',
    refusal: 'Forward failed',
  },
  'send a photo': {
    // A screenshot of the page serves as a real PNG. `isDone` looks for "sky." without the
    // extension, so it does not depend on the image format in the stored name.
    async act(page, { friend }) {
      await openThread(page, friend);
      await attach(page, 'Photos', { name: 'sky.png', mimeType: 'image/png', buffer: await page.screenshot() });
    },
    without: 'disk',
    refusal: NO_ROOM,
    isDone: hasRow('sky.'),
  },
  talk: {
    async act(page, { friend }) {
      await openThread(page, friend);
      await page.getByRole('button', { name: /^Hold to/ }).press('Enter');
    },
    without: 'microphone',
    refusal: 'Cannot access the microphone',
  },
  'share the place': {
    async act(page, { friend }) {
      await openThread(page, friend);
      await share(page, 'Share Location');
      // Looks only inside the dialog, because the thread has a "Send" button of its own.
      await page.getByRole('alertdialog').getByRole('button', { name: 'Send' }).click();
    },
    without: 'place',
    refusal: 'Location failed (please allow location access)',
  },
  schedule: {
    async act(page, { friend }) {
      await openThread(page, friend);
      await page.getByLabel('Message…').fill('Happy birthday!');
      // The right button opens the menu with "Schedule".
      await page.getByRole('button', { name: 'Send', exact: true }).click({ button: 'right' });
      await press(page, 'Schedule');
    },
    done: 'Added to schedule queue',
    without: 'disk',
    refusal: NO_ROOM,
  },
  'look for somebody': {
    async act(page) {
      await press(page, 'Add Friend');
      // Filling in the field is the last step, as the search needs no press. Here `done` means
      // that the gateway has answered that nobody has this handle, which must not be shown when it
      // could not be asked.
      await page.getByLabel('Enter QuorID').fill('nobody_here');
    },
    done: 'User not found',
    without: 'gateway GET /quorid',
    refusal: 'This could not be checked. Try again in a moment',
  },
  'copy the own handle': {
    async act(page) {
      await press(page, 'Add Friend');
      await press(page, 'Copy QuorID');
    },
    done: 'Copied',
    without: 'clipboard',
    refusal: COPY_FAILED,
  },
  'copy the link of a group': {
    async act(page, { group }) {
      await openThread(page, group);
      await openSheet(page, 'groupLink');
      await press(page, 'Copy invite link');
    },
    done: 'Copied',
    without: 'clipboard',
    refusal: COPY_FAILED,
  },
  draw: {
    async act(page, { group }) {
      await openThread(page, group);
      await openSheet(page, 'whiteboard');
      await press(page, '📤 Send snapshot to chat');
    },
    done: 'Whiteboard snapshot sent to chat',
    without: 'disk',
    refusal: NO_ROOM,
    isDone: hasRow('whiteboard-'),
  },
  'post a moment': {
    async act(page) {
      await page.getByRole('navigation').getByRole('button', { name: 'Discover' }).click();
      await page
        .getByRole('main')
        .getByRole('button', { name: /^Moments/ })
        .click();
      await page.getByRole('button', { name: 'Post Moment' }).first().click();
      await page.getByPlaceholder('Share a moment').fill('Lake day');
      await press(page, 'Post');
    },
    without: 'settings',
    refusal: 'This device has no room left, so nothing was posted',
    isDone: isStored('halvex_moments_posts_v1', 'Lake day'),
  },
  'lock the app': {
    // By the round before.
    prepare: (page) =>
      page.evaluate((key) => {
        localStorage.removeItem(key);
        // The browser sends `storage` events only to other pages of the same origin, so this page
        // has to be told of the removal by hand.
        dispatchEvent(new StorageEvent('storage', { key }));
      }, 'halvex_app_lock_v1'),
    async act(page) {
      await openSettings(page, 'App lock');
      await page.getByLabel('New PIN, 4–6 digits').fill('2468');
      await press(page, 'Turn on app lock');
    },
    without: 'settings',
    refusal: NO_ROOM,
    isDone: isStored('halvex_app_lock_v1', 'hash'),
  },
  'turn on notifications': {
    // The label of the button is the only sign of success: after the change it offers to turn
    // notifications off.
    async act(page) {
      await openSettings(page, 'Notifications');
      await press(page, 'Turn on notifications');
    },
    done: 'Turn off notifications',
    without: 'gateway GET /push',
    refusal: 'Gateway did not provide a VAPID public key',
  },
  'back up at the gateway': {
    // Only the upload is refused, so other requests to the gateway still work during the backup.
    async act(page) {
      await openSettings(page, 'Chat backup');
      await page.getByRole('button', { name: /^End-to-End Encrypted Cloud Backup/ }).click();
      await page.getByLabel('Enter encryption password').fill('long enough');
      await page.getByLabel('Confirm encryption password').fill('long enough');
      await press(page, 'Create Encrypted Backup');
    },
    done: 'Encrypted cloud backup completed successfully',
    without: 'gateway POST /backup/upload',
    refusal: 'Cloud backup failed — try again later',
    isDone: isStored('halvex_cloud_backup_meta_v1', 'did'),
  },
  'clear the cache': {
    // The method is part of the name, so only the HEAD requests for blobs fail, and other requests
    // to the same paths pass.
    async act(page) {
      await openSettings(page, 'Storage and cache');
      await press(page, 'Clear media cache');
    },
    without: 'gateway HEAD /blobs',
    refusal: 'stayed: the gateway did not confirm',
  },
};
