/** A device loses power. Browsers report a write as finished before it is on the disk, unless the app asks for a flush. */
import { expect, test } from 'vitest';
import type { Kv, KvRecordKey } from '../device/kv';
import { createMemoryKv } from '../device/testing/memoryKv';
import { decodeEnvelope } from '../protocol/messageEnvelope';
import { HISTORY_KEY } from './stored/historyStore';
import { eventually } from './testing/eventually';
import { person } from './testing/fixtures';
import { testPeople } from './testing/testPeople';
import { createTestDisk, type TestUser } from './testing/testUser';

const { open } = testPeople();

/** A disk that loses everything after the last `flush` in a power cut. */
function diskThatForgets() {
  const disk = createTestDisk();
  let left = createMemoryKv();
  const app: Kv = {
    ...disk.app,
    async flush() {
      left = createMemoryKv<KvRecordKey>(Object.fromEntries(await disk.app.getMany({ prefix: HISTORY_KEY })));
    },
  };
  return { ...disk, app, afterPowerCut: () => ({ ...disk, app: left }) };
}

const bodies = (user: TestUser, other: TestUser, status?: string) =>
  user
    .thread(other.did)
    .filter((message) => !message.isSystem && (!status || message.status === status))
    .map(({ text }) => decodeEnvelope(text).body);

test("a message that its writer sees as delivered survives a power cut of the reader's device", async () => {
  const disk = diskThatForgets();
  const [ann, bob] = [await open('Ann'), await open('Bob', { disk })];
  ann.store.set('contacts', [person(bob.did, 'Bob')]);
  bob.store.set('contacts', [person(ann.did, 'Ann')]);
  await Promise.all([ann.connect(), bob.connect()]);
  for (const body of ['one', 'two']) {
    await ann.services.messageSender.send(bob.did, { body });
    await eventually(() => expect(bodies(ann, bob, 'delivered')).toContain(body));
  }
  bob.close();

  const again = await open('Bob', { disk: disk.afterPowerCut() });
  await again.connect();
  await eventually(() => expect(bodies(again, ann)).toEqual(['one', 'two']));
});
