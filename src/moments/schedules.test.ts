/**
 * Three friends post, comment, like and delete at random, while connections break, pages close at any moment, and people move to new phones
 * with old backups. In the end, no device may have anything that was deleted, and all must show the same. `SCHEDULES=50` runs more of these
 * tests, `SEED=123` repeats one.
 */
import { expect, test, vi } from 'vitest';
import type { Chance } from '../crypto/core/testing/chance';
import type { Did } from '../foundation/records';
import { eventually, goOffline, goOnline, peopleInGroups } from '../groups/testing/people';
import { playSchedules } from '../groups/testing/playSchedules';
import { createDeletedMoments } from '../messaging/stored/deletedMoments';
import type { TestUser } from '../messaging/testing/testUser';
import type { MomentPost } from '../protocol/moments';
import { addMoments, createMomentsDisk, draft, type MomentsDisk } from './testing/withMoments';

const people = peopleInGroups();
const NAMES_OF_TEST_USERS = ['Ann', 'Bob', 'Cal'] as const;

type Person = {
  user: TestUser;
  disk: MomentsDisk;
  closeFeed(): void;
  seedHex: string;
  backups: string[];
  /** The ids of deleted posts, comments and likes in the copy of the account at the gateway. */
  copy: readonly string[];
  hasMoved?: boolean;
};
type World = {
  persons: Person[];
  /** The texts of all deleted posts and comments. At the end of the test, no device may have them. */
  gone: Set<string>;
  said: number;
};

const postsOf = ({ user }: Person): readonly MomentPost[] => user.store.get().moments.posts;
const isOf = (did: Did) => (one: { authorDid: Did }) => one.authorDid === did;

/**
 * Synchronises the list of deleted posts, comments and likes with the account's copy at the gateway, as apps do after each login and each
 * deletion.
 */
function syncAccount(person: Person): void {
  // First let each tab read what the others have stored, because the open page may have just deleted something.
  person.disk.records.settle();
  const place = createDeletedMoments(person.disk.records.openTab());
  place.add(person.copy);
  person.copy = place.own();
  person.disk.records.settle();
}

async function restart(person: Person, disk = person.user.disk): Promise<void> {
  const { name, store } = person.user;
  const { contacts } = store.get();
  person.closeFeed();
  person.user.close();
  person.user = await people.start(name, { disk, seedHex: person.seedHex, contacts });
  person.closeFeed = addMoments(person.user, person.disk);
  await person.user.connect();
  await person.user.touch();
}

/** Waits until the person's old phone has sent everything, and then moves the person to a new phone. */
async function moveToNewPhone(person: Person, chance: Chance): Promise<void> {
  await finishSending(person);
  syncAccount(person);
  person.hasMoved = true;
  person.disk = createMomentsDisk();
  await restart(person, undefined);
  if (person.backups.length) {
    person.user.services.momentsStore.takeIn(JSON.parse(chance.pick(person.backups)), person.user.did);
  }
  // Some time later, the new phone reads in the account's copy at the gateway what was deleted.
  setTimeout(syncAccount, chance.below(500), person);
}

async function finishSending({ user, disk }: Person): Promise<void> {
  goOnline(user);
  await user.services.session!.gateway.waitForAuth(30_000);
  await eventually(async () => {
    await user.services.momentsActions.flush();
    expect((await disk.kv.get('halvex_moments_outbox_v1')) ?? {}).toEqual({});
  });
}

const [RESTARTS, MOVES] = ['restarts', 'has a new phone'];
type Act = (world: World, person: Person, chance: Chance) => unknown;
const RANDOM_ACTIONS: readonly [weight: number, name: string, act: Act][] = [
  [4, 'posts', (world, { user }) => user.services.momentsActions.publish(draft(`post ${++world.said}.`))],
  [
    5,
    'comments',
    (world, person, chance) => {
      const posts = postsOf(person);
      if (posts.length) person.user.services.momentsActions.comment(chance.pick(posts), `word ${++world.said}.`);
    },
  ],
  [
    3,
    'likes',
    (_, person, chance) => {
      const posts = postsOf(person);
      if (posts.length) person.user.services.momentsActions.toggleLike(chance.pick(posts));
    },
  ],
  [
    2,
    'deletes a post',
    async (world, person, chance) => {
      const own = postsOf(person).filter(isOf(person.user.did));
      if (!own.length) return;
      const post = chance.pick(own);
      await person.user.services.momentsActions.deletePost(post);
      world.gone.add(post.text);
    },
  ],
  [
    4,
    'deletes a comment',
    async (world, person, chance) => {
      const { did } = person.user;
      const own = postsOf(person).flatMap((post) =>
        post.comments.filter(isOf(did)).map((comment) => ({ post, comment })),
      );
      if (!own.length) return;
      const { post, comment } = chance.pick(own);
      await person.user.services.momentsActions.deleteComment(post, comment);
      world.gone.add(comment.text);
    },
  ],
  [2, 'is offline', (_, { user }) => goOffline(user)],
  [3, 'is online', (_, { user }) => goOnline(user)],
  [2, 'looks at the feed', (_, { user }) => user.services.momentsActions.requestMomentsSync(true)],
  [2, 'makes a backup', (_, person) => person.backups.push(JSON.stringify(person.user.services.momentsStore.pack()))],
  [2, RESTARTS, (_, person) => restart(person)],
  [1, MOVES, (_, person, chance) => moveToNewPhone(person, chance)],
];
const RANDOM_ACTIONS_REPEATED_BY_WEIGHT = RANDOM_ACTIONS.flatMap((one) => Array.from({ length: one[0] }, () => one));

const contentOf = (post?: MomentPost): string[] =>
  post ? [...post.comments.map(({ text }) => text), ...post.likes.map(({ did }) => did), post.text].sort() : [];

async function everythingOn({ user, disk }: Person): Promise<string> {
  const tab = disk.records.openTab();
  const local = ['halvex_moments_posts_v1', 'halvex_moments_notices_v1'] as const;
  const stored = await disk.kv.getMany({ prefix: 'halvex_' as never });
  return JSON.stringify([user.store.get().moments, local.map(tab.read), [...stored]]);
}

async function run(chance: Chance, log: string[]): Promise<void> {
  const users = await people.friends(...NAMES_OF_TEST_USERS);
  const persons = await Promise.all(
    users.map(async (user): Promise<Person> => {
      const disk = createMomentsDisk();
      const seedHex = await user.services.session!.crypto.exportPrivateKey();
      return { user, disk, closeFeed: addMoments(user, disk), seedHex, backups: [], copy: [] };
    }),
  );
  const world: World = { persons, gone: new Set(), said: 0 };
  const length = 20 + chance.below(40);
  for (let i = 0; i < length; i++) {
    const person = chance.pick(persons);
    const [, name, act] = chance.pick(RANDOM_ACTIONS_REPEATED_BY_WEIGHT);
    log.push(`${person.user.name} ${name}`);
    const acting = Promise.resolve(act(world, person, chance));
    // The test does not always wait for the end of an action. So the next action, such as closing the page, may begin before that.
    if (chance.below(3) || name === RESTARTS || name === MOVES) await acting;
    await new Promise((then) => setTimeout(then, chance.below(2) ? 0 : chance.below(200)));
  }
  for (const person of persons) await finishSending(person);
  for (const person of persons) syncAccount(person);

  await eventually(async () => {
    for (const { user } of persons) user.services.momentsActions.requestMomentsSync(true);
    await new Promise((then) => setTimeout(then, 300));
    for (const person of persons) {
      const { name } = person.user;
      const everything = await everythingOn(person);
      for (const words of world.gone) expect(everything.includes(`"${words}"`), `${name} has ${words}`).toBe(false);
      for (const author of persons)
        for (const post of postsOf(author).filter(isOf(author.user.did))) {
          const [theirs, all] = [person, author].map((one) => contentOf(postsOf(one).find(({ id }) => id === post.id)));
          // An author who has moved to a new phone with an old backup lacks the comments and likes that were added after the backup.
          const expected = author.hasMoved ? expect.arrayContaining(all!) : all;
          expect(theirs, `${name} sees ${post.text} of ${author.user.name}`).toEqual(expected);
        }
    }
  });
}

test('after random actions, deleted posts and comments are on no device, and all friends see the same feed', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  await playSchedules(run, people.endAll);
}, 3_600_000);
