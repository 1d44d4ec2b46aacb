/**
 * Two friends write to each other and change a group while writes to their databases fail. In the end, both must have the same messages
 * and the same group, without a restart of the app. `WRITES=all` repeats the conversation once for each write and lets only that write
 * fail. `WRITES=Ann:app:17` repeats one of these runs.
 */
import { AsyncLocalStorage } from 'node:async_hooks';
import { beforeEach, expect, test, vi } from 'vitest';
import { memoryStorage } from '../device/testing/stubPage';
import { watchedKv } from '../device/testing/watchedKv';
import { forEachInParallel } from '../foundation/forEachInParallel';
import type { ChatMessage, Did, GroupId } from '../foundation/records';
import { person } from '../messaging/testing/fixtures';
import { createTestDisk } from '../messaging/testing/testUser';
import { decodeEnvelope } from '../protocol/messageEnvelope';
import { createMessageActions } from '../thread/row/messageActions';
import { eventually, groupOf, peopleInGroups, viewOf } from './testing/people';

const people = peopleInGroups();
/**
 * The simulated people in a conversation spend most of the time waiting for each other, so several conversations can run at the same time.
 */
const TEST_CONVERSATIONS_RUN_IN_PARALLEL = 8;

/** Gives each simulated person a separate local storage. */
const browsers = new AsyncLocalStorage<Storage>();
beforeEach(() => {
  const shared = localStorage;
  const call =
    (name: 'getItem' | 'setItem' | 'removeItem' | 'key' | 'clear') =>
    (...given: [never, never]) =>
      (browsers.getStore() ?? shared)[name](...given);
  vi.stubGlobal('localStorage', {
    ...{ getItem: call('getItem'), setItem: call('setItem'), removeItem: call('removeItem') },
    ...{ key: call('key'), clear: call('clear') },
    get length() {
      return (browsers.getStore() ?? shared).length;
    },
  });
});

const DATABASES_WITH_SIMULATED_WRITE_FAILURES = ['app', 'crypto'] as const;
/** Decides whether a write to the disk fails, by the person's name, the database, and the number of the write. */
type Fails = (
  name: string,
  database: (typeof DATABASES_WITH_SIMULATED_WRITE_FAILURES)[number],
  write: number,
) => boolean;

/** A simulated disk. After `begin` was called, it counts the writes, and lets some of them fail. */
function failingDisk(name: string, fails: Fails) {
  const disk = createTestDisk();
  const writes = { app: 0, crypto: 0 };
  let hasBegun = false;
  const mayFail =
    (database: keyof typeof writes) =>
    async <R>(write: () => Promise<R>): Promise<R> => {
      if (hasBegun && fails(name, database, ++writes[database])) throw new DOMException('Gone', 'UnknownError');
      return write();
    };
  return {
    writes,
    disk: { ...disk, app: watchedKv(disk.app, mayFail('app')), crypto: watchedKv(disk.crypto, mayFail('crypto')) },
    begin() {
      hasBegun = true;
    },
  };
}

type Friend = Awaited<ReturnType<typeof startFriend>>;

async function startFriend(name: string, fails: Fails) {
  return browsers.run(memoryStorage(), async () => {
    const { disk, writes, begin } = failingDisk(name, fails);
    const user = await people.start(name, { disk });
    const { messageSender, stateSaver, groupActions } = user.services;
    const { sendEdit, sendReaction, sendRecall } = createMessageActions({ ...user, now: Date.now });
    const inBrowser = AsyncLocalStorage.snapshot();
    let written = 0;

    const rows = (did: Did) => user.thread(did).filter(({ isSystem }) => !isSystem);
    const newest = (did: Did, isOwn: boolean): ChatMessage =>
      rows(did).findLast(({ isSelf, recalled }) => isSelf === isOwn && !recalled)!;
    /** Runs an action of the user and then saves the app's state, like the real page. */
    const act = (run: () => Promise<unknown>) =>
      inBrowser(async () => {
        await run();
        void stateSaver.save();
      });

    return {
      user,
      did: user.did,
      writes,
      begin,
      rows,

      connect: () => inBrowser(user.connect),
      save: () => inBrowser(stateSaver.saveOrFail),

      /** Writes a message, and sends it again until it works, like a user who sees that it failed. */
      write: (did: Did) =>
        act(async () => {
          expect(await messageSender.send(did, { body: `${name} ${++written}` })).not.toBe('refused');
          // A newer message may still wait for the gateway's answer, so the failed message is not always the last one.
          const failed = () => rows(did).find(({ isSelf, status }) => isSelf && status === 'failed');
          for (let row = failed(); row; row = failed()) {
            user.store.set('activeContactDid', did);
            await messageSender.handleResend(row);
            user.store.set('activeContactDid', '');
          }
        }),
      edit: (did: Did) => act(() => sendEdit(did, newest(did, true).id, `${name} ${written}, or rather not`)),
      unsend: (did: Did) => act(() => sendRecall(did, newest(did, true))),
      react: (did: Did) => act(() => sendReaction(did, newest(did, false).id, '👍')),

      /** Changes the group. Tries up to three times, like a user who sees that nothing has happened. */
      change: (isInEffect: () => unknown, change: (actions: typeof groupActions) => Promise<unknown>) =>
        act(async () => {
          for (let tries = 0; tries < 3 && !isInEffect(); tries++) await change(groupActions).catch(() => {});
          expect(isInEffect()).toBeTruthy();
        }),

      /** The messages and reactions of a chat. Both people must have the same. */
      view: (did: Did) =>
        rows(did).map(({ text, recalled, reactions = [] }) =>
          recalled ? 'unsent' : [decodeEnvelope(text).body, ...reactions.map(({ emoji }) => emoji)].join(' '),
        ),
    };
  });
}

/** Lets Ann and Bob write to each other and change a group. Returns how many times each database was written to. */
async function play(fails: Fails) {
  const [ann, bob, cal] = await Promise.all(['Ann', 'Bob', 'Cal'].map((name) => startFriend(name, fails)));
  const all = [ann!, bob!, cal!] as const;
  for (const { user } of all)
    user.store.set(
      'contacts',
      all.filter(({ did }) => did !== user.did).map(({ did, user }) => person(did, user.name)),
    );
  await Promise.all(all.map(({ connect }) => connect()));
  // Ann and Bob now know Cal's keys, and Cal stays offline from here on.
  cal!.user.close();
  await Promise.all([ann!, bob!].map(({ save }) => save()));
  for (const { begin } of [ann!, bob!]) begin();
  await talk(ann!, bob!, cal!.did);
  for (const { user } of [ann!, bob!]) user.close();
  return { Ann: ann!.writes, Bob: bob!.writes };
}

async function talk(ann: Friend, bob: Friend, cal: Did): Promise<void> {
  await ann.change(
    () => ann.user.store.get().groups.length,
    (actions) => actions.handleCreateGroup('Lab', [bob.did]),
  );
  const lab: GroupId = ann.user.store.get().groups[0]!.id;
  const group = () => groupOf(ann.user, lab)!;
  const agree = (what: string) =>
    eventually(() => {
      expect(bob.view(ann.did), what).toEqual(ann.view(bob.did));
      expect(bob.view(lab), `${what}, in the group`).toEqual(ann.view(lab));
      expect(viewOf(bob.user, lab), `${what}, of the group`).toEqual(viewOf(ann.user, lab));
    });
  await agree('at the beginning');

  const rename = (name: string) =>
    ann.change(
      () => group().name === name,
      (actions) => actions.handleRenameGroup(lab, name),
    );
  const changes: readonly (() => Promise<void>)[] = [
    () => rename('Laboratory'),
    () =>
      ann.change(
        () => group().members.includes(cal),
        (actions) => actions.handleAddMembers(lab, [cal]),
      ),
    () =>
      ann.change(
        () => group().notice?.text,
        (actions) => actions.handleUpdateGroupNotice(lab, 'Bring milk'),
      ),
    () =>
      ann.change(
        () => !group().members.includes(cal),
        (actions) => actions.handleKickMember(lab, cal, 'Cal'),
      ),
    () =>
      ann.change(
        () => group().admins?.includes(bob.did),
        (actions) => actions.handleSetGroupAdmins(lab, [bob.did]),
      ),
    () =>
      bob.change(
        () => groupOf(bob.user, lab)?.name === 'Kitchen',
        (actions) => actions.handleRenameGroup(lab, 'Kitchen'),
      ),
    () =>
      ann.change(
        () => group().createdBy === bob.did,
        (actions) => actions.handleTransferOwnership(lab, bob.did),
      ),
  ];
  for (const [round, change] of changes.entries()) {
    await Promise.all([ann.write(bob.did), ann.write(lab)]);
    await ann.write(bob.did);
    await bob.write(ann.did);
    await agree(`in round ${round}, when they had written`);
    await Promise.all([change(), bob.write(lab), bob.write(ann.did)]);
    await ann.write(lab);
    await ann.edit(bob.did);
    await bob.write(lab);
    await agree(`in round ${round}, after the change`);
    await bob.react(lab);
    await bob.react(ann.did);
    await bob.unsend(ann.did);
    await ann.unsend(lab);
  }
  await agree('in the end');
  await eventually(() => {
    for (const rows of [ann.rows(bob.did), bob.rows(ann.did)])
      for (const { isSelf, recalled, status } of rows)
        if (isSelf && !recalled) expect(['delivered', 'read']).toContain(status);
  });
}

test('two friends have the same messages and the same group in the end, even if certain writes to their databases fail', async () => {
  for (const level of ['warn', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => {});
  const { WRITES } = process.env;
  // Without `WRITES`, there is only one conversation, in which several writes fail, to save time.
  if (!WRITES) return void (await play((name, _, write) => write % 40 === (name === 'Ann' ? 10 : 30)));
  const all = Object.entries(await play(() => false)).flatMap(([name, writes]) =>
    DATABASES_WITH_SIMULATED_WRITE_FAILURES.flatMap((database) =>
      Array.from({ length: writes[database] }, (_, i) => [name, database, i + 1].join(':')),
    ),
  );
  const problems: string[] = [];
  await forEachInParallel(TEST_CONVERSATIONS_RUN_IN_PARALLEL, WRITES === 'all' ? all : WRITES.split(','), (write) =>
    play((...one) => one.join(':') === write).catch((error) => problems.push(`${write} ${error.message}`)),
  );
  expect(problems).toEqual([]);
}, 36_000_000);
