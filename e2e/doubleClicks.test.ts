/** Half the world double-clicks everything, and is to get what a single click gives. */
import { expect, test } from 'vitest';
import { appIn } from './appInPage';
import { everyScreen, everyWayIn, meetEverything, type Screen } from './everyScreen';
import { clickAt, signOut } from './steps';
import { startAppForFile } from './testApp';

const app = await startAppForFile();
// A worker would load the page anew past the route below.
const { page } = await meetEverything(app, { viewport: { width: 390, height: 800 }, serviceWorkers: 'block' });
const devTools = await page.context().newCDPSession(page);
page.on('filechooser', () => {});
page.context().on('page', (other) => void other.close());

/** With a message that is new, since it may be gone in the end. */
async function begin() {
  const running = await appIn(page);
  await page.waitForFunction(({ store }) => store.get().gatewayStatus === 'ok', running);
  const did = await running.evaluate(async ({ store, services }) => {
    const { did } = store.get().contacts.find(({ isGroup }) => !isGroup)!;
    // So long that it lies wherever the list of chats was pressed.
    await services.messageSender.send(did, { body: Array(40).fill('Or coffee?').join('\n') });
    return did;
  });
  await page.waitForFunction(
    ({ running, did }) => running.store.get().conversations[did]!.at(-1)!.status === 'delivered',
    { running, did },
  );
  return stay();
}

/** The page as it is now, which nothing loads anew. */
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

/** After these there is nothing left that their sheet could be about. */
const ENDS = /Unsend|Delete \(this device\)|Remove ben_k/;

/** All screens are drawn anew. What the last press has yet to ask is not asked above them. */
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
    // What is stored would come back by itself some seconds later.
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
  // Everything below a safety number moves once it is there.
  await page.getByText('Calculating…').waitFor({ state: 'detached' });
  await silence.evaluate(({ end }) => end());
}

/** These count each press, or are left alone by the second one. */
const COUNTS = '[role=switch], [role=checkbox], [role=radio], [role=tab], [role=option], [aria-pressed], input';

type Control = { key: string; name: string; counts: boolean; x: number; y: number };

/**
 * Of what lies on top, where a mouse reaches it. Whoever asks for one by its key has it in sight then; in a list it is the second:
 * whichever way the others move, one of them comes to lie in its place.
 */
const controls = (only?: string) =>
  page.evaluate(
    async ([COUNTS, only]) => {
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
        return [{ key: keyOf(control), name: nameOf(control), counts: control.matches(COUNTS), x, y }];
      });
    },
    [COUNTS, only] as const,
  );

/** How many of these clicks reached anything. */
async function press(open: () => Promise<void>, key: string, clickCount: number): Promise<number> {
  await show(open);
  const [control] = await controls(key);
  if (!control) return 0;
  const { clicks } = stage;
  const before = await clicks.evaluate(({ count }) => count);
  await clickAt(devTools, control, clickCount, () => outcome(4));
  return (await clicks.evaluate(({ count }) => count)) - before;
}

/** What the app knows and shows once nothing has changed for some frames. Times and ids are new each time. */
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

/** Null where both are the same, if only after a while: something else may have happened in between, and a busy machine may take seconds. */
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

/** One run tells of several faults. Each takes its time, and all of them would take too much. */
const ENOUGH = 8;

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
        if (faults.length === ENOUGH) return;
        // Where the second click has reached nothing, there was only one.
        if ((await press(open, key, 2)) < 2 || counts) return;
        const found = await difference(open, key);
        if (found) faults.push(`${screen}, ${name}: ${found}`);
      };
      if (ENDS.test(name)) last.push(look);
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
])('a double click on anything leaves the app as a single one does, %i px wide', async (width, height) => {
  await page.unrouteAll();
  await page.goto(app.origin);
  stage = await begin();
  await page.setViewportSize({ width, height });
  // After the last one the next would find nothing: each width has one of its own.
  expect(await walk(await everyScreen(page, 'en'), width < 1_000 ? 0 : -1)).toBeGreaterThan(150);
});

test('and so it does on the way in', async () => {
  await page.unrouteAll();
  await page.goto(app.origin);
  await signOut(page);
  stage = await stay();
  expect(await walk(await everyWayIn(page, 'en'))).toBeGreaterThan(15);
});
