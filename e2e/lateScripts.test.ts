/** Tests pages whose scripts fail to load, while a new user signs up or an existing user waits for the chats. */
import type { Page } from 'playwright';
import { test } from 'vitest';
import { copyDevice, TEST_USERS_WHO_ARE_FRIENDS } from './people';
import { makeAccount, passOnboarding, passWelcome, TEST_ACCOUNT_PASSWORD, unlock } from './steps';
import { startAppForFile } from './testApp';

const app = await startAppForFile();
const { switches } = app.gateway;
/** Without a service worker, every file is requested from the gateway. */
const withoutWorker = { serviceWorkers: 'block' } as const;
const notLoaded = (page: Page) => page.getByText('This could not be loaded. Check your network and try again');

test('if scripts fail to load during sign-up, the user keeps what they typed, and can continue later', async () => {
  const { page } = await app.newDevice('gil_r', '/', withoutWorker);
  await passWelcome(page);
  switches.fileAnswer = (path) => (path.startsWith('/assets/') ? { status: 503 } : undefined);
  // After checking the typed name, the app prefetches the scripts of the next screens.
  const missing = page.waitForResponse((response) => response.status() === 503);
  await page.getByLabel('QuorID Username').fill('gil_r');
  await missing;
  await makeAccount(page, 'gil_r');
  await notLoaded(page).waitFor();
  switches.fileAnswer = () => undefined;
  await page.getByRole('button', { name: 'Complete Registration' }).click();
  await passOnboarding(page);
});

test('if scripts fail to load at the start, the user can open the chats by password later', async () => {
  const { page } = await app.newDevice(TEST_USERS_WHO_ARE_FRIENDS[0], '/version.json', withoutWorker);
  await copyDevice(page, TEST_USERS_WHO_ARE_FRIENDS[0], app.origin);
  switches.fileAnswer = (path) => (path.startsWith('/assets/session') ? { status: 503 } : undefined);
  await page.goto(app.origin);
  await notLoaded(page).waitFor();
  await page.getByRole('button', { name: 'Switch account or restore' }).click();
  switches.fileAnswer = () => undefined;
  switches.refuseConnections = true;
  await unlock(page, TEST_ACCOUNT_PASSWORD);
  await page
    .getByRole('status')
    .getByText(/onnecting…$/)
    .waitFor();
  switches.refuseConnections = false;
});
