/**
 * A member has not received the key of a message yet when the group's key changes. The member must be able to read the message in the
 * end, even if the writer's page is closed at any moment. `WRITES=all` closes the page at each write to the disk in turn, `WRITES=17`
 * repeats one of these runs.
 */
import { expect, test, vi } from 'vitest';
import { watchedKv } from '../device/testing/watchedKv';
import { forEachInParallel } from '../foundation/forEachInParallel';
import { createTestDisk, type TestUser } from '../messaging/testing/testUser';
import { createGroupSeenByAll, eventually, peopleInGroups, texts, write } from './testing/people';

const people = peopleInGroups();
const TEST_CONVERSATIONS_RUN_IN_PARALLEL = 4;

/**
 * A simulated disk. After `begin` was called, it counts the writes. From the write with the number `last` on, nothing is stored any more.
 */
function endingDisk(last: number) {
  const disk = createTestDisk();
  let [count, hasBegun] = [0, false];
  const until = <R>(write: () => Promise<R>): Promise<R> =>
    hasBegun && ++count >= last ? new Promise(() => {}) : write();
  return {
    whole: disk,
    seen: { ...disk, app: watchedKv(disk.app, until), crypto: watchedKv(disk.crypto, until) },
    count: () => count,
    begin() {
      hasBegun = true;
    },
  };
}

/** Makes `writer` unable to send anything to `whom`, as if the gateway had no keys of that person. */
function cutOff(writer: TestUser, whom: TestUser) {
  const { crypto } = writer.services.session!;
  const { encrypt } = crypto;
  crypto.encrypt = (did, text) => (did === whom.did ? Promise.reject(new Error('PEER_NO_KEYS')) : encrypt(did, text));
}

/**
 * Ann writes a message whose key Bob has not received yet. Then she removes Dan and writes another message, and her page is closed
 * meanwhile.
 */
async function play(last: number): Promise<number> {
  const disk = endingDisk(last);
  const ann = await people.start('Ann', { disk: disk.seen });
  const [bob, dan] = await people.friends('Bob', 'Dan');
  await ann.connect();
  cutOff(ann, bob);
  const lab = await createGroupSeenByAll(ann, 'Lab', [dan]);
  await ann.services.groupActions.handleAddMembers(lab, [bob.did]);
  await write(ann, lab, 'before');
  await eventually(() => expect(texts(dan, lab)).toEqual(['before']));
  await ann.services.stateSaver.save();
  disk.begin();
  const talk = async () => {
    await ann.services.groupActions.handleKickMember(lab, dan.did, 'Dan');
    await write(ann, lab, 'after');
    await ann.services.stateSaver.save();
  };
  await Promise.race([talk(), new Promise((done) => setTimeout(done, 3_000))]);
  ann.close();
  const again = await people.start('Ann', { disk: disk.whole });
  await again.connect();
  await eventually(() => expect(texts(bob, lab)).toContain('before'));
  // Bob can also read all other messages that were sent before Ann's page was closed.
  const isRead = () => expect(bob.thread(lab).filter(({ canSyncGroup }) => canSyncGroup)).toEqual([]);
  await eventually(isRead);
  return disk.count();
}

test("a member gets the key of an older message after the group's key has changed, even if the sender's page was closed meanwhile", async () => {
  for (const level of ['warn', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => {});
  const { WRITES } = process.env;
  const count = WRITES && WRITES !== 'all' ? 0 : await play(Number.POSITIVE_INFINITY);
  const all = Array.from({ length: count }, (_, i) => i + 1);
  const some = all.filter((n) => n % 9 === 4);
  const problems: string[] = [];
  await forEachInParallel(
    TEST_CONVERSATIONS_RUN_IN_PARALLEL,
    WRITES === 'all' ? all : (WRITES?.split(',').map(Number) ?? some),
    (last) =>
      play(last).then(
        () => undefined,
        (error) => void problems.push(`${last} ${error.message}`),
      ),
  );
  expect(problems).toEqual([]);
}, 3_600_000);
