/**
 * Somebody has yet to be handed the key to a text when the keys of the group change. Whatever happens to the writer's page and disk just
 * then, they read it in the end. `WRITES=all` takes each write in turn, `WRITES=17` that one again.
 */
import { expect, test, vi } from 'vitest';
import type { SenderKeyDistribution } from '../crypto/actions';
import { watchedKv } from '../device/testing/watchedKv';
import { fewAtOnce } from '../foundation/fewAtOnce';
import { createTestDisk, type TestUser } from '../messaging/testing/testUser';
import { SENDER_KEY_OUTBOX_KEY } from './keys/chainStore';
import { didsOf, eventually, found, foundAndSeen, peopleInGroups, seesGroup, texts, write } from './testing/people';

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

test('keys that a former version has left in the clear are sealed at the next start, and still open what they did', async () => {
  const [ann, bob, cal] = await people.friends('Ann', 'Bob', 'Cal');
  const lab = await foundAndSeen(ann, 'Lab', [cal]);
  const { crypto } = ann.services.session!;
  const first = await crypto.groupSenderDistribution(lab);
  cutOff(ann, bob);
  await ann.services.groupActions.handleAddMembers(lab, [bob.did]);
  await write(ann, lab, 'one');
  const left = await found(ann, 'Left', [cal]);
  await write(ann, left, 'good bye');
  await eventually(() => expect(texts(cal, left)).toEqual(['good bye']));
  await ann.services.groupActions.leaveGroup(left);
  await cal.services.groupActions.leaveGroup(lab);
  await seesGroup(ann, lab, { members: didsOf(ann, bob) });
  await write(ann, lab, 'two');
  await eventually(() => expect(bob.thread(lab).filter(({ canSyncGroup }) => canSyncGroup)).toHaveLength(2));
  const second = await crypto.groupSenderDistribution(lab);
  expect(second.chain_id).not.toBe(first.chain_id);
  await ann.services.stateSaver.save();
  const { disk } = ann;
  ann.close();

  const key = `${SENDER_KEY_OUTBOX_KEY}:${lab}` as const;
  const chainOf = (distribution: SenderKeyDistribution, more = {}) => ({
    id: distribution.chain_id,
    epoch: distribution.epoch,
    distribution,
    holders: { [bob.did]: 'owed' },
    answered: [],
    ...more,
  });
  await disk.app.delete({ prefix: `${SENDER_KEY_OUTBOX_KEY}:former:` });
  await disk.app.put(key, [chainOf(first, { replacedAt: Date.now(), had: cal.did }), chainOf(second)]);

  const again = await people.start('Ann', { disk });
  await again.connect();
  await eventually(() => expect(texts(bob, lab)).toEqual(['one', 'two']));
  const records = await disk.app.getMany({ prefix: SENDER_KEY_OUTBOX_KEY });
  expect(JSON.stringify([...records])).not.toContain('signer');
  // Tabs of that version go on with the chain in use, whose key they ask the worker for.
  expect(records.get(key)).toMatchObject([
    { id: second.chain_id, distribution: { group_id: lab, chain_id: second.chain_id, epoch: second.epoch } },
  ]);
});
