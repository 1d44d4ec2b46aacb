/** The conversations of the storm test: one for each pair of people, and a group of all. */
import type { Did } from '../../src/foundation/records';
import { appIn } from '../appInPage';
import type { Device } from './device';

export type Room = {
  name: string;
  people: readonly Device[];
  isGroup: boolean;
  /** The DID of this conversation on this person's device. For two people, it is the DID of the other one. */
  didFor(person: Device): Did;
};

/**
 * Goes through the person's open tabs one after another, so it resolves only when the last tab has
 * left its thread.
 */
export async function leaveThreads({ tabs }: Device): Promise<void> {
  for (const page of tabs) await (await appIn(page)).evaluate(({ services }) => services.threads.exitThreadView());
}

/**
 * Both people must have signed up already: their DIDs are empty until then, and the first tab of
 * each is used.
 */
async function openPair(one: Device, other: Device): Promise<Room> {
  const [asker, asked] = [one.tabs[0]!, other.tabs[0]!];
  await (await appIn(asker)).evaluate(({ services }, did) => services.friendActions.sendFriendRequest(did), other.did);
  // The request reaches the other browser at some later moment, so accept it only once it is in
  // that app's store.
  await asked.waitForFunction(([{ store }, did]) => store.get().friendReqs.some((request) => request.did === did), [
    await appIn(asked),
    one.did,
  ] as const);
  await (await appIn(asked)).evaluate(({ services }, did) => services.friendActions.acceptFriend(did), one.did);
  // The friendship is ready only when the acceptance has come back and the asker lists the other
  // as a contact.
  await asker.waitForFunction(([{ store }, did]) => store.get().contacts.some((contact) => contact.did === did), [
    await appIn(asker),
    other.did,
  ] as const);
  return {
    name: `${one.name} and ${other.name}`,
    people: [one, other],
    isGroup: false,
    // In the room of Ann and Bob, Ann gets Bob's DID and Bob gets Ann's.
    didFor: (person) => (person === one ? other : one).did,
  };
}

/**
 * The first person creates the group, and the others are passed as its members by their DIDs.
 */
async function openGroup(people: readonly Device[]): Promise<Room> {
  const [founder, ...others] = people;
  const app = await appIn(founder!.tabs[0]!);
  const { id } = await app.evaluate(
    ({ services }, dids) => services.groupLogs.create('Storm', dids),
    others.map(({ did }) => did),
  );
  // Seeing the group's id is not enough: wait until its member list is filled on each invited
  // device too.
  for (const { tabs } of others)
    await tabs[0]!.waitForFunction(
      ([{ store }, id]) => store.get().groups.some((group) => group.id === id && group.members.length),
      [await appIn(tabs[0]!), id] as const,
    );
  return { name: 'the group', people, isGroup: true, didFor: () => id };
}

/** Creates all conversations. Everybody sees their list of chats afterwards. */
export async function openRooms(people: readonly Device[]): Promise<Room[]> {
  // Pairing each person only with those later in the list gives every pair once: A, B and C make
  // AB, AC and BC. All pairs are set up at the same time.
  const pairs = people.flatMap((one, i) => people.slice(i + 1).map((other) => openPair(one, other)));
  const rooms = await Promise.all(pairs);
  // The group comes after all pairs are friends. Two people get no group, as it would hold the
  // same people as their pair.
  if (people.length > 2) rooms.push(await openGroup(people));
  for (const person of people) {
    await (await appIn(person.tabs[0]!)).evaluate(({ store }) => store.set('openSheets', []));
    await leaveThreads(person);
  }
  return rooms;
}
