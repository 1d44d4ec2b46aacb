/**
 * Somebody has yet to be handed the key to a text when the keys of the group change. Whatever happens to the writer's page and disk just
 * then, they read it in the end. `WRITES=all` takes each write in turn, `WRITES=17` that one again.
 */
import { expect, test, vi } from 'vitest';
import { watchedKv } from '../device/testing/watchedKv';
import { fewAtOnce } from '../foundation/fewAtOnce';
import { createTestDisk, type TestUser } from '../messaging/testing/testUser';
import { eventually, foundAndSeen, peopleInGroups, texts, write } from './testing/people';

const people = peopleInGroups();
const AT_ONCE = 4;

/** Counts writes from `begin` on. From the one with the number `last` on, none reaches the disk any more. */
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

/** Nobody can write to `whom` for the time being. */
function cutOff(writer: TestUser, whom: TestUser) {
  const { crypto } = writer.services.session!;
  const { encrypt } = crypto;
  crypto.encrypt = (did, text) => (did === whom.did ? Promise.reject(new Error('PEER_NO_KEYS')) : encrypt(did, text));
}

/** Ann writes a text whose key Bob has not got, and Dan is put out while she writes the next one. */
async function play(last: number): Promise<number> {
  const disk = endingDisk(last);
  const ann = await people.start('Ann', { disk: disk.seen });
  const [bob, dan] = await people.friends('Bob', 'Dan');
  await ann.connect();
  cutOff(ann, bob);
  const lab = await foundAndSeen(ann, 'Lab', [dan]);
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
  // What had left by then comes to him as well.
  const isRead = () => expect(bob.thread(lab).filter(({ canSyncGroup }) => canSyncGroup)).toEqual([]);
  await eventually(isRead);
  return disk.count();
}

test('whichever write a page ends with, the key before the change is still there', async () => {
  for (const level of ['warn', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => {});
  const { WRITES } = process.env;
  const count = WRITES && WRITES !== 'all' ? 0 : await play(Number.POSITIVE_INFINITY);
  const all = Array.from({ length: count }, (_, i) => i + 1);
  const some = all.filter((n) => n % 9 === 4);
  const problems: string[] = [];
  await fewAtOnce(AT_ONCE, WRITES === 'all' ? all : (WRITES?.split(',').map(Number) ?? some), (last) =>
    play(last).then(
      () => undefined,
      (error) => void problems.push(`${last} ${error.message}`),
    ),
  );
  expect(problems).toEqual([]);
}, 3_600_000);
