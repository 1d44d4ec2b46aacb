/**
 * The built app with its own gateway and users. Most tests only need `const [ada, ben] = await app.twoUsers()`, and `app.newUser('cal_m')`
 * for a user who is not their friend.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Browser, BrowserContext, BrowserContextOptions, Page } from 'playwright';
import { afterAll } from 'vitest';
import { type GatewayOptions, startGateway } from '../server/gateway';
import { appIn } from './appInPage';
import { sharedBrowser } from './browser';
import { PAGE_ELEMENT_TIMEOUT_IN_TESTS_MS } from './elementTimeout';
import { copyDevice, hasDevice, peopleGatewayFolder, TEST_USERS_WHO_ARE_FRIENDS } from './people';
import { befriend, signUp } from './steps';

export type Person = { name: string; context: BrowserContext; page: Page };
export type TestApp = Awaited<ReturnType<typeof startTestApp>>;

/** `address`: where this device opens the app, if not at the usual address. */
type DeviceOptions = BrowserContextOptions & { address?: string; browser?: Browser };

/** `given`: a browser to use instead of the one that all tests share. */
export async function startTestApp(options: GatewayOptions = {}, given?: Browser) {
  // Browsers treat this address as secure, like that of a real website with https.
  const gateway = await startGateway({ host: '::1', recordFrames: true, copyOf: peopleGatewayFolder, ...options });
  const browser = given ?? (await sharedBrowser());
  const contexts: BrowserContext[] = [];
  const origin = `http://[::1]:${gateway.port}`;
  const isKnown = (name: string) => !options.dataDir && hasDevice(name);

  async function openDevice(name: string, { browser: own = browser, ...given }: DeviceOptions = {}): Promise<Person> {
    const context = await own.newContext({
      locale: 'en-US',
      viewport: { width: 420, height: 800 },
      // Switch animations off, because they are slow without a graphics card. Tests of animations switch them on, and benchmarks always
      // have them.
      reducedMotion: process.env.VITEST ? 'reduce' : null,
      ...given,
    });
    contexts.push(context);
    context.setDefaultTimeout(PAGE_ELEMENT_TIMEOUT_IN_TESTS_MS);
    return { name, context, page: await context.newPage() };
  }

  /** Opens the app on a device that was never used. Tests of signing up use it, with a name that is not in `people.ts`. */
  async function newDevice(name: string, path = '/', given?: DeviceOptions): Promise<Person> {
    const device = await openDevice(name, given);
    await device.page.goto(new URL(path, origin).href);
    return device;
  }

  /**
   * Returns a user with an account. The users in `people.ts` already have one, and two of them are friends. Anybody else signs up now, and
   * has no friends.
   */
  async function newUser(name: string, { address = origin, ...device }: DeviceOptions = {}): Promise<Person> {
    if (isKnown(name)) return comeBack(name, address, device);
    const person = await newDevice(name, address, device);
    await signUp(person.page, name);
    return person;
  }

  async function comeBack(name: string, address: string, device: DeviceOptions): Promise<Person> {
    const person = await openDevice(name, device);
    await copyDevice(person.page, name, address);
    await person.page.goto(address);
    await person.page.getByRole('heading', { name: /^Chats/ }).waitFor();
    await person.page.waitForFunction(({ store }) => store.get().gatewayStatus === 'ok', await appIn(person.page));
    return person;
  }

  /** Two friends, who both see their list of chats. If `people.ts` does not have users with these names, they sign up first. */
  async function twoUsers(names = TEST_USERS_WHO_ARE_FRIENDS): Promise<[Person, Person]> {
    const [ada, ben] = await Promise.all([newUser(names[0]), newUser(names[1])]);
    if (!isKnown(ada.name)) await befriend(ada, ben);
    return [ada, ben];
  }

  /** Everything that the gateway has received or stored, as text. */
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

/** Starts one app for all tests of a file, and stops it after the last one. */
export async function startAppForFile(...options: Parameters<typeof startTestApp>) {
  const app = await startTestApp(...options);
  afterAll(() => app.stop());
  return app;
}
