/** Many people double-click everything. A double click must do the same as a single click. */
import { expect, test } from 'vitest';
import { appIn } from './appInPage';
import { everyScreen, everySignInScreen, type Screen, signInWithExamples } from './everyScreen';
import { clickAt, signOut } from './steps';
import { startAppForFile } from './testApp';

const app = await startAppForFile();
// Block the service worker, because it could reload the page even after `stay` has blocked reloads.
const { page } = await signInWithExamples(app, { viewport: { width: 390, height: 800 }, serviceWorkers: 'block' });
const devTools = await page.context().newCDPSession(page);
page.on('filechooser', () => {});
page.context().on('page', (other) => void other.close());

/** Prepares the app for testing all its buttons. Sends a new message, because the buttons that are tested last delete it. */
async function begin() {
  const running = await appIn(page);
  await page.waitForFunction(({ store }) => store.get().gatewayStatus === 'ok', running);
  const did = await running.evaluate(async ({ store, services }) => {
    const { did } = store.get().contacts.find(({ isGroup }) => !isGroup)!;
    // The message is long enough to cover the place where the list of chats was clicked. So the second click of a double click hits the
    // message.
    await services.messageSender.send(did, { body: Array(40).fill('Or coffee?').join('\n') });
    return did;
  });
  await page.waitForFunction(
    ({ running, did }) => running.store.get().conversations[did]!.at(-1)!.status === 'delivered',
    { running, did },
  );
  return stay();
}

/** Prevents reloads from here on, counts clicks, and remembers the app's state, so that `show` can restore it. */
async function stay() {
  const running = await appIn(page);
  await page.route(`${app.origin}/**`, (route) =>
    route.request().isNavigationRequest() ? route.fulfill({ status: 204 }) : route.continue(),
  );
  const clicks = await page.evaluateHandle(() => {
    const clicks = { count: 0 };
    const count = () => {
      clicks.count++;
    };
    document.addEventListener('click', count, true);
    return clicks;
  });
  return { running, clicks, before: await running.evaluateHandle(({ store }) => store.get()) };
}
let stage: Awaited<ReturnType<typeof stay>>;

/** Buttons that delete the message or friend for which their sheet was opened. They are tested last. */
const BUTTONS_TESTED_LAST_BECAUSE_THEY_DELETE = /Unsend|Delete \(this device\)|Remove ben_k/;

/**
 * Brings the app back into the state that `stay` has remembered, and opens a screen. Meanwhile closes dialogs that the previous click still
 * opens.
 */
async function show(open: () => Promise<void>): Promise<void> {
  const { running, before } = stage;
  const silence = await running.evaluateHandle(({ services: { overlays } }) => {
    const drop = () => {
      for (const { id } of overlays.questions.get()) overlays.questions.remove(id);
    };
    drop();
    return { end: overlays.questions.subscribe(drop) };
  });
  await running.evaluate(async ({ store, services }, before) => {
    // Delete scheduled messages from the database, too. Otherwise they would return after some seconds.
    for (const did of new Set(store.get().scheduledMessages.map((one) => one.conversationId)))
      await services.scheduledMessages.dropConversation(did);
    store.together(() => {
      for (const [name, value] of Object.entries(before)) store.set(name as 'appToast', value as never);
      store.set('leaving', 'clearing');
    });
    await new Promise(requestAnimationFrame);
    store.set('leaving', null);
    await new Promise(requestAnimationFrame);
  }, before);
  await open();
  // Wait for the safety number, because everything below it moves when it appears.
  await page.getByText('Calculating…').waitFor({ state: 'detached' });
  await silence.evaluate(({ end }) => end());
}

/**
 * Controls that change with each click, or ignore the second click on purpose. The test does not compare a double click on them with a
 * single one.
 */
const TOGGLING_CONTROLS =
  '[role=switch], [role=checkbox], [role=radio], [role=tab], [role=option], [aria-pressed], input';

type Control = { key: string; name: string; counts: boolean; x: number; y: number };

/**
 * Finds all controls that a mouse can reach, in the top dialog if one is open. With `only`, returns only the control with this `key`, and
 * scrolls to it. If a list has several such controls, returns the middle one: when its row disappears, another row moves under the mouse.
 */
const controls = (only?: string) =>
  page.evaluate(
    async ([TOGGLING_CONTROLS, only]) => {
      const isEndless = (motion: Animation) => motion.effect?.getTiming().iterations === Number.POSITIVE_INFINITY;
      await Promise.allSettled(document.getAnimations().map((motion) => isEndless(motion) || motion.finished));
      const layers = document.querySelectorAll('[role=dialog], [role=alertdialog]');
      const found = ([...layers].at(-1) ?? document).querySelectorAll<HTMLElement>('a[href], button, summary, input');
      const nameOf = (control: HTMLElement) => (control.ariaLabel ?? control.textContent ?? '').slice(0, 40);
      const keyOf = (control: HTMLElement) => `${control.className} ${nameOf(control)}`;
      const usable = [...found].filter((control) => control.checkVisibility() && !control.matches(':disabled'));
      const wanted = usable.filter((control) => keyOf(control) === only);
      return (only ? wanted.slice(wanted.length >> 1).slice(0, 1) : usable).flatMap((control): Control[] => {
        control.scrollIntoView({ block: 'nearest' });
        const { left, top, width, height } = control.getBoundingClientRect();
        const [x, y] = [left + width / 2, top + height / 2];
        const hit = document.elementFromPoint(x, y);
        if (!hit || !control.contains(hit)) return [];
        return [{ key: keyOf(control), name: nameOf(control), counts: control.matches(TOGGLING_CONTROLS), x, y }];
      });
    },
    [TOGGLING_CONTROLS, only] as const,
  );

/** Clicks a control `clickCount` times, and returns how many of these clicks reached an element. */
async function press(open: () => Promise<void>, key: string, clickCount: number): Promise<number> {
  await show(open);
  const [control] = await controls(key);
  if (!control) return 0;
  const { clicks } = stage;
  const before = await clicks.evaluate(({ count }) => count);
  await clickAt(devTools, control, clickCount, () => outcome(4));
  return (await clicks.evaluate(({ count }) => count)) - before;
}

/**
 * The app's state and text, after they have not changed for this many animation frames. Times and ids are replaced, because they always
 * differ.
 */
const outcome = (frames: number) =>
  stage.running.evaluate(async ({ store, services }, frames) => {
    const look = () => {
      const asked = services.overlays.questions.get().map(({ options }) => options);
      const state = JSON.stringify({ ...store.get(), asked }, (_name, value) =>
        value instanceof Map || value instanceof Set ? [...value] : value,
      );
      return `${state}\n${document.body.textContent}`.replace(/[\w+/=-]{12,}|\d+/g, '#');
    };
    let seen = look();
    for (let quiet = 0, all = 0; quiet < frames && all < 10 * frames; all++) {
      await new Promise(requestAnimationFrame);
      const now = look();
      quiet = now === seen ? quiet + 1 : 0;
      seen = now;
    }
    return seen;
  }, frames);

/**
 * Compares a double click with a single one. Returns null if they end alike. Tries again with longer waits, because a busy machine may need
 * seconds.
 */
async function difference(open: () => Promise<void>, key: string): Promise<string | null> {
  let found = '';
  for (const frames of [5, 20, 60, 240, 240]) {
    await press(open, key, 2);
    const twice = await outcome(frames);
    await press(open, key, 1);
    const once = await outcome(frames);
    if (once === twice) return null;
    let at = 0;
    while (once[at] === twice[at]) at++;
    found = [once, twice].map((seen) => seen.slice(Math.max(0, at - 60), at + 60)).join(' | ');
  }
  return found;
}

/** Stop after this many faults, because each one takes a long time to confirm. */
const STOP_TEST_AFTER_DOUBLE_CLICK_FAULTS = 8;

async function walk(screens: readonly Screen[], lastOne = 0): Promise<number> {
  const known = new Set<string>();
  const faults: string[] = [];
  const last: (() => Promise<void>)[] = [];
  for (const { name: screen, open } of screens) {
    await show(open);
    for (const { key, name, counts } of await controls()) {
      if (known.has(key)) continue;
      known.add(key);
      const look = async () => {
        if (faults.length === STOP_TEST_AFTER_DOUBLE_CLICK_FAULTS) return;
        // Skip the comparison if the second click reached no element, because then it did no harm.
        if ((await press(open, key, 2)) < 2 || counts) return;
        const found = await difference(open, key);
        if (found) faults.push(`${screen}, ${name}: ${found}`);
      };
      if (BUTTONS_TESTED_LAST_BECAUSE_THEY_DELETE.test(name)) last.push(look);
      else await look();
    }
  }
  await last.at(lastOne)?.();
  expect(faults).toEqual([]);
  return known.size;
}

test.each([
  [390, 800],
  [1_440, 900],
])('a double click on any control does the same as a single one, in a window %i px wide', async (width, height) => {
  await page.unrouteAll();
  await page.goto(app.origin);
  stage = await begin();
  await page.setViewportSize({ width, height });
  // At each window width, the test can press only one of the buttons that delete something, because that button leaves nothing for the
  // others to delete. So each width tests another one.
  expect(await walk(await everyScreen(page, 'en'), width < 1_000 ? 0 : -1)).toBeGreaterThan(150);
});

test('a double click does the same as a single one on the sign-in and sign-up screens', async () => {
  await page.unrouteAll();
  await page.goto(app.origin);
  await signOut(page);
  stage = await stay();
  expect(await walk(await everySignInScreen(page, 'en'))).toBeGreaterThan(15);
});
