/** The built app on a gateway of its own, and people who use it, each in a browser context of their own. */
import { type BrowserContext, chromium, type Page } from 'playwright';
import { launchOptions } from '../scripts/chromium.mjs';
import { type GatewayOptions, startGateway } from '../server/gateway';
import { befriend, signUp } from './steps';

export type Person = { name: string; context: BrowserContext; page: Page };
export type TestApp = Awaited<ReturnType<typeof startTestApp>>;

export async function startTestApp(options: GatewayOptions = {}) {
  // A secure context there, as on a real host.
  const gateway = await startGateway({ host: '::1', recordFrames: true, ...options });
  const browser = await chromium.launch(launchOptions());
  const origin = `http://[::1]:${gateway.port}`;

  /** A device that nobody has used yet. */
  async function newDevice(name: string, path = '/'): Promise<Person> {
    const context = await browser.newContext({ locale: 'en-US', viewport: { width: 420, height: 800 } });
    context.setDefaultTimeout(180_000);
    const page = await context.newPage();
    await page.goto(new URL(path, origin).href);
    return { name, context, page };
  }

  async function newUser(name: string): Promise<Person> {
    const person = await newDevice(name);
    await signUp(person.page, name);
    return person;
  }

  /** Two friends who signed up for real and found each other by handle. Both see their list of chats. */
  async function twoUsers(names: [string, string] = ['ada_l', 'ben_k']): Promise<[Person, Person]> {
    const [ada, ben] = await Promise.all([newUser(names[0]), newUser(names[1])]);
    await befriend(ada, ben);
    return [ada, ben];
  }

  return {
    gateway,
    browser,
    origin,
    newDevice,
    newUser,
    twoUsers,
    async stop() {
      await browser.close();
      await gateway.stop();
    },
  };
}
