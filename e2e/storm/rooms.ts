/** The conversations of a storm: one of each two people, and a group of all. */
import type { Did } from '../../src/foundation/records';
import { appIn } from '../appInPage';
import { befriend } from '../steps';
import type { Device } from './device';

export type Room = {
  name: string;
  people: readonly Device[];
  isGroup: boolean;
  /** Under which this person has it. */
  didFor(person: Device): Did;
};

export async function leaveThreads({ tabs }: Device): Promise<void> {
  for (const page of tabs) await (await appIn(page)).evaluate(({ services }) => services.threads.exitThreadView());
}

async function openPair(one: Device, other: Device): Promise<Room> {
  const [asker, asked] = [one, other].map(({ name, tabs }) => ({ name, page: tabs[0]! }));
  await befriend(asker!, asked!);
  return {
    name: `${one.name} and ${other.name}`,
    people: [one, other],
    isGroup: false,
    didFor: (person) => (person === one ? other : one).did,
  };
}

async function openGroup(people: readonly Device[]): Promise<Room> {
  const [founder, ...others] = people;
  const app = await appIn(founder!.tabs[0]!);
  const { id } = await app.evaluate(
    ({ services }, dids) => services.groupLogs.create('Storm', dids),
    others.map(({ did }) => did),
  );
  for (const { tabs } of others)
    await tabs[0]!.waitForFunction(
      ([{ store }, id]) => store.get().groups.some((group) => group.id === id && group.members.length),
      [await appIn(tabs[0]!), id] as const,
    );
  return { name: 'the group', people, isGroup: true, didFor: () => id };
}

/** Everybody looks at their list of chats when this resolves. */
export async function openRooms(people: readonly Device[]): Promise<Room[]> {
  const rooms: Room[] = [];
  // In a circle: the sheet in which somebody answers opens by itself only once a minute.
  for (const [i, one] of people.entries()) {
    const next = people[i + 1] ?? (people.length > 2 && people[0]);
    if (next) rooms.push(await openPair(one, next));
  }
  if (people.length > 2) rooms.push(await openGroup(people));
  for (const person of people) await leaveThreads(person);
  return rooms;
}
