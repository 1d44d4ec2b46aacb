import { expect, test, vi } from 'vitest';
import { decodeEnvelope } from '../protocol/messageEnvelope';
import { createExpensiveMessages } from './testing/expensiveMessages';
import { person } from './testing/fixtures';
import { testPeople } from './testing/testPeople';
import type { TestUser } from './testing/testUser';

vi.setConfig({ testTimeout: 240_000 });
const { open, start } = testPeople();
const has = (reader: TestUser, writer: TestUser, body: string) =>
  reader.thread(writer.did).some(({ text }) => decodeEnvelope(text).body === body);

test("a friend's message arrives before most of a stranger's expensive messages, at each login and while more of them come in", async () => {
  const [ann, bob, eve] = [await start('Ann'), await start('Bob'), await start('Eve')];
  ann.store.set('contacts', [person(bob.did, 'Bob')]);
  bob.store.set('contacts', [person(ann.did, 'Ann')]);
  await bob.services.stateSaver.saveOrFail();
  bob.close();
  const expensive = await createExpensiveMessages(eve, bob.did);
  const count = 10 * expensive.kinds;
  await expensive.send(count);

  let today = bob;
  /** Counts how many of the stranger's messages were handled before the friend's message appeared. */
  async function takenBefore(body: string, connect: () => Promise<void>) {
    const { deliveryQueue } = today.services;
    const { add } = deliveryQueue;
    let taken = 0;
    deliveryQueue.add = (id, from, take) =>
      add(id, from, async () => {
        await take();
        if (from === eve.did) taken++;
      });
    await connect();
    await vi.waitFor(() => expect(has(today, ann, body)).toBe(true), { timeout: 60_000, interval: 1 });
    deliveryQueue.add = add;
    return taken;
  }
  for (const body of ['Monday', 'Tuesday', 'Wednesday']) {
    await ann.services.messageSender.send(bob.did, { body });
    today = await open('Bob', { disk: bob.disk });
    expect(await takenBefore(body, today.connect)).toBeLessThan(count / 2);
    if (body === 'Wednesday') break;
    await today.services.stateSaver.saveOrFail();
    today.close();
  }
  const isSent = expensive.send(count);
  await ann.services.messageSender.send(bob.did, { body: 'now' });
  expect(await takenBefore('now', async () => {})).toBeLessThan(count / 2);
  await isSent;
});
