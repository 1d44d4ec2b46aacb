/**
 * Two friends write to each other and change a group, while writes to their databases fail: whichever it is, both hold the same in
 * the end, without a new start. `WRITES=all` takes each write in turn, `WRITES=Ann:app:17` that one again.
 */
import { AsyncLocalStorage } from 'node:async_hooks';
import { beforeEach, expect, test, vi } from 'vitest';
import { memoryStorage } from '../device/testing/stubPage';
import { watchedKv } from '../device/testing/watchedKv';
import { fewAtOnce } from '../foundation/fewAtOnce';
import type { ChatMessage, Did, GroupId } from '../foundation/records';
import { person } from '../messaging/testing/fixtures';
import { createTestDisk } from '../messaging/testing/testUser';
import { decodeEnvelope } from '../protocol/messageEnvelope';
import { createMessageActions } from '../thread/row/messageActions';
import { eventually, groupOf, peopleInGroups, viewOf } from './testing/people';

const people = peopleInGroups();
/** Most of the time they wait for one another. */
const AT_ONCE = 8;

/** Each person has a local storage of their own, for all that their page does from its start on. */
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

const DATABASES = ['app', 'crypto'] as const;
/** Whether the write with this number fails. */
type Fails = (name: string, database: (typeof DATABASES)[number], write: number) => boolean;

/** Counts the writes from `begin` on. */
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
    /** A page saves what it shows. */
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

      /** Whoever sees that it failed sends it again, as often as it does. */
      write: (did: Did) =>
        act(async () => {
          expect(await messageSender.send(did, { body: `${name} ${++written}` })).not.toBe('refused');
          // Below it can stand one that the gateway has not answered yet.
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

      /** Whoever does not see it tries once more. */
      change: (isSo: () => unknown, change: (actions: typeof groupActions) => Promise<unknown>) =>
        act(async () => {
          for (let tries = 0; tries < 3 && !isSo(); tries++) await change(groupActions).catch(() => {});
          expect(isSo()).toBeTruthy();
        }),

      /** What both sides have to see alike. */
      view: (did: Did) =>
        rows(did).map(({ text, recalled, reactions = [] }) =>
          recalled ? 'unsent' : [decodeEnvelope(text).body, ...reactions.map(({ emoji }) => emoji)].join(' '),
        ),
    };
  });
}

/** Answers how many writes there were. */
async function play(fails: Fails) {
  const [ann, bob, cal] = await Promise.all(['Ann', 'Bob', 'Cal'].map((name) => startFriend(name, fails)));
  const all = [ann!, bob!, cal!] as const;
  for (const { user } of all)
    user.store.set(
      'contacts',
      all.filter(({ did }) => did !== user.did).map(({ did, user }) => person(did, user.name)),
    );
  await Promise.all(all.map(({ connect }) => connect()));
  // Whose keys are known, and who is away.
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

test('whichever write fails, friends and their group hold the same in the end', async () => {
  for (const level of ['warn', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => {});
  const { WRITES } = process.env;
  // With all other tests many of them fail in one conversation.
  if (!WRITES) return void (await play((name, _, write) => write % 40 === (name === 'Ann' ? 10 : 30)));
  const all = Object.entries(await play(() => false)).flatMap(([name, writes]) =>
    DATABASES.flatMap((database) =>
      Array.from({ length: writes[database] }, (_, i) => [name, database, i + 1].join(':')),
    ),
  );
  const problems: string[] = [];
  await fewAtOnce(AT_ONCE, WRITES === 'all' ? all : WRITES.split(','), (write) =>
    play((...one) => one.join(':') === write).catch((error) => problems.push(`${write} ${error.message}`)),
  );
  expect(problems).toEqual([]);
}, 36_000_000);
