/** Scripts that do not arrive: somebody new has typed their name by then, and somebody who is signed in waits for their chats. */
import type { Page } from 'playwright';
import { test } from 'vitest';
import { bringDevice, FRIENDS } from './people';
import { makeAccount, PASSWORD, passOnboarding, passWelcome, unlock } from './steps';
import { startAppForFile } from './testApp';

const app = await startAppForFile();
const { switches } = app.gateway;
/** Every file comes from the gateway. */
const withoutWorker = { serviceWorkers: 'block' } as const;
const notLoaded = (page: Page) => page.getByText('This could not be loaded. Check your network and try again');

test('whoever signs up while scripts do not arrive keeps what they typed, and goes on once they do', async () => {
  const { page } = await app.newDevice('gil_r', '/', withoutWorker);
  await passWelcome(page);
  switches.fileAnswer = (path) => (path.startsWith('/assets/') ? { status: 503 } : undefined);
  // The next screens are fetched ahead once the name is checked.
  const missing = page.waitForResponse((response) => response.status() === 503);
  await page.getByLabel('QuorID Username').fill('gil_r');
  await missing;
  await makeAccount(page, 'gil_r');
  await notLoaded(page).waitFor();
  switches.fileAnswer = () => undefined;
  await page.getByRole('button', { name: 'Complete Registration' }).click();
  await passOnboarding(page);
});

test('after a start without its scripts the password opens the chats, and nothing of the failure is left', async () => {
  const { page } = await app.newDevice(FRIENDS[0], '/version.json', withoutWorker);
  await bringDevice(page, FRIENDS[0], app.origin);
  switches.fileAnswer = (path) => (path.startsWith('/assets/session') ? { status: 503 } : undefined);
  await page.goto(app.origin);
  await notLoaded(page).waitFor();
  await page.getByRole('button', { name: 'Switch account or restore' }).click();
  switches.fileAnswer = () => undefined;
  switches.refuseConnections = true;
  await unlock(page, PASSWORD);
  await page
    .getByRole('status')
    .getByText(/onnecting…$/)
    .waitFor();
  switches.refuseConnections = false;
});
