/** Tests two gateways that serve the same users, when the first one stops. */
import { expect, onTestFinished, test } from 'vitest';
import { startGateway } from '../server/gateway';
import { startPostgres } from '../server/testing/postgres';
import { appIn } from './appInPage';
import { copyPeopleInto } from './peopleInPostgres';
import { attach, message, openThread, write } from './steps';
import { startTestApp } from './testApp';

test('when one of two gateways stops, its users continue at the other one, in all tabs and after a reload', async ({
  skip,
}) => {
  const postgres = await startPostgres();
  if (!postgres && process.env.CI) throw new Error('PostgreSQL is missing');
  if (!postgres) return skip('PostgreSQL is not installed');
  onTestFinished(postgres.stop);
  const shared = { databaseUrl: postgres.url };
  await copyPeopleInto(postgres.url);
  const second = await startGateway(shared);
  onTestFinished(second.stop);
  const app = await startTestApp({ ...shared, peers: [second.origin] });
  onTestFinished(app.stop);
  const [ada, ben] = await app.twoUsers();
  await openThread(ada.page, ben.name);
  await openThread(ben.page, ada.name);
  const other = await ada.context.newPage();
  await other.goto(app.origin);
  await openThread(other, ben.name);
  // Wait until the service worker has stored the page, which the stopped gateway cannot send.
  const isKept = () => ada.page.evaluate(async () => (await caches.match('/kept-build')) !== undefined);
  await expect.poll(isKept).toBe(true);

  app.gateway.switches.isAway = true;
  app.gateway.cut();
  await write(other, 'on we go');
  await message(ben.page, 'on we go').waitFor();
  const asks = async () => (await appIn(other)).evaluate(({ store }) => store.get().httpBase);
  await expect.poll(asks).toBe(second.origin);

  await ada.page.reload();
  await openThread(ada.page, ben.name);
  const photo = { name: 'beach.png', mimeType: 'image/png', buffer: await ben.page.screenshot() };
  await attach(ada.page, 'Photos', photo);
  // The photo was uploaded over the WebSocket, and is downloaded over https.
  await ben.page.getByRole('img', { name: 'beach.jpg' }).waitFor();
});
