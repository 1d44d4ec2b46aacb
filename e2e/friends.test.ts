import { expect, test } from 'vitest';
import { openThread, rowsOf, write } from './steps';
import { startAppForFile } from './testApp';

const app = await startAppForFile();

test('two new users find each other and chat, and the gateway cannot read their messages', async () => {
  // These two users have no account yet, so they sign up first.
  const [ada, ben] = await app.twoUsers(['amy_l', 'bob_k']);
  const secret = 'blue-heron-at-seven-4';
  await openThread(ada.page, ben.name);
  await write(ada.page, secret);
  await openThread(ben.page, ada.name);
  await expect.poll(() => rowsOf(ben.page)).toEqual([secret]);
  await write(ben.page, 'see you there');
  await expect.poll(() => rowsOf(ada.page)).toEqual([secret, 'see you there']);

  await ada.page.getByRole('img', { name: 'Read' }).first().waitFor();

  const { frames } = app.gateway;
  const envelopes = frames.map(({ data }) => data.envelope as { type?: string; action?: string } | undefined);
  // Count a friend request once, even if the app has sent it again.
  const requests = new Map(envelopes.map((one) => [JSON.stringify(one), one?.type === 'FRIEND_REQUEST' && one.action]));
  expect([...requests.values()].filter(Boolean)).toEqual(['req', 'accept']);
  expect(frames.filter((frame) => JSON.stringify(frame).includes('"Relay"')).length).toBeGreaterThan(3);
  const seen = app.seenByGateway();
  expect(seen).toContain(ben.name);
  expect(seen).not.toContain(secret);
});
