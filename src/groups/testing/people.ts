/**
 * Simulated users for tests of groups. Their crypto, storage and gateway are real, and only the page is missing. Call `peopleInGroups`
 * once in each test file.
 */
import { expect } from 'vitest';
import type { GatewayOptions } from '../../../server/gateway';
import type { Contact, Did, GroupId, GroupRecord } from '../../foundation/records';
import { findGroup } from '../../messaging/contactList';
import { eventually } from '../../messaging/testing/eventually';
import { person } from '../../messaging/testing/fixtures';
import { type TestUserOptions, testPeople } from '../../messaging/testing/testPeople';
import type { TestUser } from '../../messaging/testing/testUser';
import { decodeEnvelope } from '../../protocol/messageEnvelope';

export { eventually };

type Options = TestUserOptions & { contacts?: readonly Contact[] };

export function peopleInGroups(settings: GatewayOptions = {}) {
  // In tests, all users have the same IP address, so the gateway's usual limit for lookups per address would be too low.
  const { gateway, open, endAll } = testPeople({ lookupsPerMinute: 100_000, ...settings });

  /** `contacts`: the contacts that a new device of this user would load from the account's copy at the gateway. */
  async function start(name: string, { contacts, ...options }: Options = {}): Promise<TestUser> {
    const user = await open(name, options);
    if (contacts) user.store.set('contacts', contacts);
    return user;
  }

  return {
    gateway,
    start,
    endAll,

    /** Starts users who are online and all friends of each other. */
    async friends<N extends readonly string[]>(...names: N): Promise<{ [K in keyof N]: TestUser }> {
      const all = await Promise.all(names.map((name) => start(name)));
      befriend(all);
      await Promise.all(all.map((user) => user.connect()));
      return all as { [K in keyof N]: TestUser };
    },
  };
}

/** Puts all users into each other's contact lists. */
export function befriend(all: readonly TestUser[]): void {
  for (const user of all) {
    const others = all.filter((other) => other !== user);
    user.store.set(
      'contacts',
      others.map(({ did, name }) => person(did, name)),
    );
  }
}

/** Disconnects a user's device from the gateway. The app keeps running. */
export const goOffline = (user: TestUser): void => user.services.session!.gateway.disconnect();
export const goOnline = (user: TestUser): void => user.services.session!.gateway.connect();

/** Creates a group and returns its id. */
export async function createGroup(owner: TestUser, name: string, members: readonly TestUser[]): Promise<GroupId> {
  await owner.services.groupActions.handleCreateGroup(
    name,
    members.map(({ did }) => did),
  );
  return owner.store.get().groups.at(-1)!.id;
}

/** Creates a group and waits until every member sees all the others. */
export async function createGroupSeenByAll(
  owner: TestUser,
  name: string,
  members: readonly TestUser[],
): Promise<GroupId> {
  const id = await createGroup(owner, name, members);
  for (const member of members) await seesGroup(member, id, { members: didsOf(owner, ...members) });
  return id;
}

export const write = (user: TestUser, groupId: GroupId, body: string) =>
  user.services.messageSender.send(groupId, { body });

/** Writes a message to a group, and discards the copy for one reader, as if the gateway had lost it. */
export async function writeAndDrop(writer: TestUser, reader: TestUser, groupId: GroupId, body: string): Promise<void> {
  const { gateway } = reader.services.session!;
  const dropped = new Promise<void>((drop) =>
    gateway.onIncomingMessage(async (delivery) => {
      if (delivery.envelope.type === 'GROUP_FANOUT') drop();
      else await reader.services.inboundDispatcher(delivery);
    }),
  );
  await write(writer, groupId, body);
  await dropped;
  gateway.onIncomingMessage(reader.services.inboundDispatcher);
}

/** The messages in a chat, without notices. */
export const texts = (user: TestUser, groupId: GroupId): string[] =>
  user.thread(groupId).flatMap(({ text, isSystem }) => (isSystem ? [] : [decodeEnvelope(text).body]));

export const groupOf = (user: TestUser, groupId: GroupId): GroupRecord | undefined =>
  findGroup(user.store.get().groups, groupId);

const sorted = (dids: readonly Did[] = []) => [...dids].sort();

/** Those parts of a group, as this user sees it, that must be the same for all members. */
export function viewOf(user: TestUser, groupId: GroupId) {
  const group = groupOf(user, groupId);
  return (
    group && {
      name: group.name,
      notice: group.notice?.text ?? '',
      owner: group.createdBy,
      members: sorted(group.members),
      admins: sorted(group.admins),
      banned: sorted(group.bannedDids),
      muteAll: group.muteAll,
      muted: sorted(Object.keys(group.mutedMembers ?? {})),
      isClosed: group.isClosed === true,
    }
  );
}

export const didsOf = (...users: readonly TestUser[]): Did[] => sorted(users.map(({ did }) => did));

export const seesGroup = (user: TestUser, groupId: GroupId, expected: Partial<ReturnType<typeof viewOf>>) =>
  eventually(() => expect(viewOf(user, groupId), user.name).toMatchObject(expected!));
