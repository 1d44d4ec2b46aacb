/**
 * The built app on a gateway of its own, and people who use it, each in a browser context of their own. Most tests need no more
 * than `const [ada, ben] = await app.twoUsers()`, and `app.newUser('cal_m')` for somebody whom they don't know.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Browser, BrowserContext, BrowserContextOptions, Page } from 'playwright';
import { afterAll } from 'vitest';
import { type GatewayOptions, startGateway } from '../server/gateway';
import { appIn } from './appInPage';
import { sharedBrowser } from './browser';
import { PATIENCE_MS } from './patience';
import { bringDevice, FRIENDS, hasDevice, peoplesGateway } from './people';
import { befriend, signUp } from './steps';

export type Person = { name: string; context: BrowserContext; page: Page };
export type TestApp = Awaited<ReturnType<typeof startTestApp>>;

/** `address` where the way to the gateway is another one. */
type DeviceOptions = BrowserContextOptions & { address?: string; browser?: Browser };

/** `browser` for tests that need one of their own. */
export async function startTestApp(options: GatewayOptions = {}, given?: Browser) {
  // A secure context there, as on a real host.
  const gateway = await startGateway({ host: '::1', recordFrames: true, copyOf: peoplesGateway, ...options });
  const browser = given ?? (await sharedBrowser());
  const contexts: BrowserContext[] = [];
  const origin = `http://[::1]:${gateway.port}`;
  const isKnown = (name: string) => !options.dataDir && hasDevice(name);

  async function openDevice(name: string, { browser: own = browser, ...given }: DeviceOptions = {}): Promise<Person> {
    const context = await own.newContext({
      locale: 'en-US',
      viewport: { width: 420, height: 800 },
      // Without a graphics card each step of an animation costs as much as a screen. Tests of what moves ask for it; benches always do.
      reducedMotion: process.env.VITEST ? 'reduce' : null,
      ...given,
    });
    contexts.push(context);
    context.setDefaultTimeout(PATIENCE_MS);
    return { name, context, page: await context.newPage() };
  }

  /** A device that nobody has used yet. What is about signing up begins here, under a name that `people.ts` does not have. */
  async function newDevice(name: string, path = '/', given?: DeviceOptions): Promise<Person> {
    const device = await openDevice(name, given);
    await device.page.goto(new URL(path, origin).href);
    return device;
  }

  /** Somebody with an account and no friends. The strangers of `people.ts` have theirs already; others sign up first. */
  async function newUser(name: string, { address = origin, ...device }: DeviceOptions = {}): Promise<Person> {
    if (isKnown(name)) return comeBack(name, address, device);
    const person = await newDevice(name, address, device);
    await signUp(person.page, name);
    return person;
  }

  async function comeBack(name: string, address: string, device: DeviceOptions): Promise<Person> {
    const person = await openDevice(name, device);
    await bringDevice(person.page, name, address);
    await person.page.goto(address);
    await person.page.getByRole('heading', { name: /^Chats/ }).waitFor();
    await person.page.waitForFunction(({ store }) => store.get().gatewayStatus === 'ok', await appIn(person.page));
    return person;
  }

  /** Two friends who found each other by handle. Both see their list of chats. Under other names they sign up first. */
  async function twoUsers(names = FRIENDS): Promise<[Person, Person]> {
    const [ada, ben] = await Promise.all([newUser(names[0]), newUser(names[1])]);
    if (!isKnown(ada.name)) await befriend(ada, ben);
    return [ada, ben];
  }

  /** All that the gateway was sent, and all that it keeps. */
  function seenByGateway(): string {
    const kept = readdirSync(gateway.settings.dataDir, { recursive: true, withFileTypes: true })
      .filter((entry) => entry.isFile())
      .map((entry) => readFileSync(join(entry.parentPath, entry.name), 'latin1'));
    return [...gateway.frames.map((frame) => JSON.stringify(frame)), ...kept].join('\n');
  }

  const closeDevices = () => Promise.all(contexts.splice(0).map((context) => context.close()));

  return {
    gateway,
    origin,
    seenByGateway,
    newDevice,
    newUser,
    twoUsers,
    closeDevices,
    async stop() {
      await closeDevices();
      await gateway.stop();
    },
  };
}

/** All tests of a file share this app. It goes with the last of them. */
export async function startAppForFile(...options: Parameters<typeof startTestApp>) {
  const app = await startTestApp(...options);
  afterAll(() => app.stop());
  return app;
}
