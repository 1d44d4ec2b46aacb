/**
 * Five people change a group at random while devices go offline, restart and lose their connection. The gateway may be restored from an
 * older copy, and some people use modified apps. In the end, everybody must see the same group, must have the messages from the time when
 * they were members, and must not be able to read any others. `SCHEDULES=100` runs 100 random simulations, `SEED=123` repeats one.
 */
import { expect, test, vi } from 'vitest';
import { type FragileHost, startFragileHost } from '../../server/testing/fragileHost';
import type { GroupCiphertext } from '../crypto/actions';
import type { Chance } from '../crypto/core/testing/chance';
import { memoryStorage, stubDevices, stubPage } from '../device/testing/stubPage';
import { buildGroupInviteUrl } from '../foundation/contactInput';
import { resolvePublicOrigin } from '../foundation/origin';
import type { Did, GroupId } from '../foundation/records';
import { findContact } from '../messaging/contactList';
import { mayPost } from '../messaging/sending/mayPost';
import type { TestUser } from '../messaging/testing/testUser';
import { invitePayload, kickPayload } from '../protocol/groups/groupPayloads';
import { decodeEnvelope } from '../protocol/messageEnvelope';
import type { Committed } from './groupServices';
import { attack } from './testing/attack';
import {
  befriend,
  createGroup,
  eventually,
  goOffline,
  goOnline,
  groupOf,
  peopleInGroups,
  texts,
  viewOf,
  write,
} from './testing/people';
import { playSchedules } from './testing/playSchedules';

const people = peopleInGroups();
const TEST_GROUP_MEMBER_NAMES = ['Ann', 'Bob', 'Cal', 'Dan', 'Eve'] as const;

type Sent = {
  by: Did;
  body: string;
  to: readonly Did[];
  sk: GroupCiphertext;
  outside: readonly Did[];
  /** Whether the gateway has lost this message, because it was restored from an older copy. */
  isForgotten: boolean;
};
type World = {
  host: FragileHost;
  /** Runs `work` on the device of the person with the index `at`. */
  as<R>(at: number, work: (user: TestUser) => R): R;
  /** The local storage of each person's device. */
  devices: Storage[];
  lab: GroupId;
  users: TestUser[];
  sent: Sent[];
  gone: Map<Did, number>;
  log: string[];
  /** People who do not need to have all messages at the end of the test, for example because they have a new phone. */
  forgetful: Set<Did>;
  /**
   * True from the moment at which the gateway is copied until it is restored from that copy. The gateway will lose everything that happens
   * in between.
   */
  isForgotten: boolean;
};

const isInside = (user: TestUser, lab: GroupId) => {
  const group = groupOf(user, lab);
  return group !== undefined && !group.isClosed && !group.isProvisional && group.members.includes(user.did);
};

/** Records which messages are sent and who leaves the group. */
function observe(user: TestUser, world: World) {
  const { lab, sent, gone } = world;
  const { groupKeys, groupLogs } = user.services;
  const build = groupKeys.buildGroupFanout;
  groupKeys.buildGroupFanout = async (id, text, options) => {
    // People who leave the group from now on may still get the message's key, because a message is encrypted before its key is sent.
    const outside = [...gone.keys()].filter((did) => !groupLogs.logged(lab)?.members.includes(did));
    const built = await build(id, text, options);
    const { isForgotten } = world;
    // People who were removed while the message was being encrypted must not get its key.
    outside.push(...(groupOf(user, lab)?.bannedDids ?? []));
    const { body } = decodeEnvelope(text);
    const { contacts, groups } = user.store.get();
    const thread = findContact(contacts, id);
    // The message is not sent if its writer has learned meanwhile that they are muted.
    const isRefused = thread && mayPost(thread, groups, user.did, Date.now());
    // The app also sends signals in JSON by this function, such as a new invite link. This test only records messages.
    if (!body.startsWith('{') && !isRefused)
      sent.push({
        by: user.did,
        body,
        to: built.recipients,
        sk: built.fanout.sk as GroupCiphertext,
        outside,
        isForgotten,
      });
    return built;
  };
  groupLogs.onCommitted(({ change, by, seq }: Committed) => {
    // If the gateway loses the commit that added a person, that person is a member only after others have handed in the commit again.
    if (change.kind === 'add' && world.isForgotten) for (const did of change.dids) world.forgetful.add(did);
    const out = change.kind === 'kick' ? change.did : change.kind === 'leave' ? by : null;
    // A commit's number alone does not identify it, because a restored gateway may give the same number to another commit.
    const commit = `${seq} ${by} ${change.kind} ${out}`;
    if (!out || heard.has(commit)) return;
    heard.add(commit);
    gone.set(out, (gone.get(out) ?? 0) + 1);
  });
}
/**
 * Group changes by which people left or were removed. Each is added when the first app reports it to this test, so that it is counted only
 * once.
 */
const heard = new Set<string>();

const RANDOMLY_CHOSEN_GROUP_CHANGES = [
  'add',
  'kick',
  'admins',
  'rename',
  'transfer',
  'notice',
  'mute',
  'muteAll',
  'add',
  'admins',
] as const;

async function change(world: World, user: TestUser, other: TestUser, chance: Chance): Promise<string> {
  const { lab } = world;
  const actions = user.services.groupActions;
  const { did, name } = other;
  const kind = chance.pick(RANDOMLY_CHOSEN_GROUP_CHANGES);
  const number = chance.below(1_000);
  const group = groupOf(user, lab);
  const admins = group?.admins ?? [];
  const does = {
    add: () => actions.handleAddMembers(lab, [did]),
    kick: () => actions.handleKickMember(lab, did, name),
    admins: () =>
      actions.handleSetGroupAdmins(lab, admins.includes(did) ? admins.filter((one) => one !== did) : [...admins, did]),
    rename: () => actions.handleRenameGroup(lab, `Lab ${number}`),
    transfer: () => actions.handleTransferOwnership(lab, did),
    notice: () => actions.handleUpdateGroupNotice(lab, `Notice ${number}`),
    mute: () => actions.handleMuteGroupMember(lab, did, group?.mutedMembers?.[did] === 0 ? -1 : 0),
    muteAll: () => actions.handleToggleGroupMuteAll(lab, !group?.muteAll),
  };
  const outcome = await does[kind]().then(
    () => 'done',
    () => 'refused',
  );
  return `${kind} ${name} ${outcome}`;
}

/** If several gateways share a database, the people are spread over all these gateways. */
const originFor = ({ gateways }: FragileHost, at: number) => gateways[at % gateways.length]!.origin;

/** Closes a person's page, and opens a new one on the same device or on a new one. */
async function startAgain(world: World, at: number, options: Parameters<typeof people.start>[1]): Promise<void> {
  const old = world.users[at]!;
  old.close();
  const next = await people.start(old.name, { origin: originFor(world.host, at), ...options });
  world.users[at] = next;
  observe(next, world);
  await next.connect();
}

type Step = (world: World, at: number, chance: Chance) => unknown;

/** The actions of which each random simulation consists. An action with a higher weight happens more often. */
const STEPS: readonly [weight: number, name: string, Step][] = [
  [30, 'writes', ({ users, lab, log }, at) => write(users[at]!, lab, `text ${log.length}`)],
  [40, 'changes', (world, at, chance) => change(world, world.users[at]!, chance.pick(world.users), chance)],
  [8, 'goes offline', ({ users }, at) => goOffline(users[at]!)],
  [8, 'comes online', ({ users }, at) => goOnline(users[at]!)],
  [
    4,
    'loses the line',
    ({ users, host }, at) => {
      for (const gateway of host.gateways) gateway.cut(users[at]!.did);
    },
  ],
  [
    5,
    'restarts',
    async (world, at, chance) => {
      const { disk, services } = world.users[at]!;
      // In three of four restarts, the page has time to save before it is closed.
      if (chance.below(4)) await services.stateSaver.save();
      await startAgain(world, at, { disk });
    },
  ],
  [
    1,
    'has a new phone',
    async (world, at) => {
      const { did, services, store } = world.users[at]!;
      const seedHex = await services.session!.crypto.exportPrivateKey();
      const { contacts } = store.get();
      world.forgetful.add(did);
      world.devices[at] = memoryStorage();
      await world.as(at, () => startAgain(world, at, { seedHex, contacts }));
    },
  ],
  [
    3,
    'leaves',
    async ({ users, lab }, at) => {
      if (isInside(users[at]!, lab)) await users[at]!.services.groupActions.leaveGroup(lab);
    },
  ],
  [
    4,
    'follows a link',
    async ({ users, lab }, at, chance) => {
      const [user, other] = [users[at]!, chance.pick(users)];
      const group = groupOf(other, lab);
      const link = isInside(other, lab) && !isInside(user, lab) && other.services.groupActions.inviteUrl(group!);
      return Boolean(link && (await user.services.groupActions.joinGroupFromUrlOrInput(link)));
    },
  ],
  [
    3,
    'does as they please',
    ({ users, lab, log }, at) => {
      const others = users.filter((_, i) => i !== at).map(({ did }) => did);
      return attack(users[at]!, lab, others, 1_000 * (log.length + 1));
    },
  ],
  [
    2,
    'is sent a forged link, and a refusal',
    async ({ users, lab }, at, chance) => {
      const [user, other] = [users[at]!, chance.pick(users)];
      if (isInside(user, lab) || user === other) return false;
      const forged = { groupId: lab, name: 'Lab', owner: other.did, others: [], token: 'f'.repeat(32) };
      await user.services.groupActions.joinGroupFromUrlOrInput(buildGroupInviteUrl(resolvePublicOrigin(), forged));
      await other.services.groupKeys.tell(user.did, kickPayload(lab, user.did, user.name, other.did, other.name));
      return true;
    },
  ],
  [
    2,
    'speaks of groups that are not there',
    async ({ users, lab, log }, at, chance) => {
      const [user, other] = [users[at]!, chance.pick(users)];
      const group = groupOf(user, lab);
      for (let i = 0; group && i < 12; i++) {
        const id = `did:quor:group:${(100 * log.length + i).toString(16).padStart(16, '0')}`;
        await user.services.groupKeys.tell(other.did, invitePayload({ ...group, id }, { seq: 1 }));
      }
    },
  ],
];
const RANDOM_TEST_STEPS_REPEATED_BY_PROBABILITY = STEPS.flatMap((one) => Array.from({ length: one[0] }, () => one));

async function step(world: World, chance: Chance): Promise<string> {
  const at = chance.below(world.users.length);
  const [, name, act] = chance.pick(RANDOM_TEST_STEPS_REPEATED_BY_PROBABILITY);
  return `${world.users[at]!.name} ${name}: ${(await world.as(at, () => act(world, at, chance))) ?? ''}`;
}

async function run(host: FragileHost, chance: Chance, log: string[]): Promise<void> {
  heard.clear();
  const { onDevice } = stubDevices();
  const devices = TEST_GROUP_MEMBER_NAMES.map(memoryStorage);
  const users = await Promise.all(
    TEST_GROUP_MEMBER_NAMES.map((name, at) =>
      onDevice(devices[at]!, () => people.start(name, { origin: originFor(host, at) })),
    ),
  );
  const as: World['as'] = (at, work) => onDevice(devices[at]!, () => work(users[at]!));
  const each = <R>(work: (user: TestUser) => R) => Promise.all(users.map((_, at) => as(at, work)));
  befriend(users);
  await each((user) => user.connect());
  const [ann, bob, cal, dan] = users as [TestUser, TestUser, TestUser, TestUser];
  const world: World = {
    host,
    as,
    devices,
    lab: '',
    users,
    sent: [],
    gone: new Map(),
    log,
    forgetful: new Set(),
    isForgotten: false,
  };
  const lab = await as(0, () => createGroup(ann, 'Lab', [bob, cal, dan]));
  world.lab = lab;
  for (const user of users) observe(user, world);
  for (const member of [bob, cal, dan]) await eventually(() => expect(isInside(member, lab), member.name).toBe(true));

  const length = 10 + chance.below(25);
  // In every second simulation, the gateway is copied before step `copiedAt`, and restored from that copy after step `restoredAt`.
  const copiedAt = chance.below(2 * length);
  const restoredAt = copiedAt + chance.below(10);
  let restore: (() => Promise<void>) | undefined;
  for (let i = 0; i < length; i++) {
    if (i === copiedAt) {
      log.push('the gateway is copied');
      restore = await host.backUp();
      world.isForgotten = true;
    }
    log.push(await step(world, chance));
    await new Promise((then) => setTimeout(then, chance.below(2) ? 0 : chance.below(120)));
    if (!restore || (i < restoredAt && i < length - 1)) continue;
    log.push('the copy takes its place');
    await restore();
    restore = undefined;
    world.isForgotten = false;
  }
  await each(goOnline);
  // The users must also touch their devices. Otherwise a phone that has noticed another device of its account does not send or request
  // keys.
  await each(({ services }) => services.session!.gateway.waitForAuth(30_000));
  await each((user) => user.touch());

  let truth: NonNullable<ReturnType<typeof viewOf>> | undefined;
  function compare({ isEverybodyTold }: { isEverybodyTold: boolean }) {
    // The group must look the same to all members. The member who has read the most commits has its newest state, so compare the others
    // with that one. Removed people see a group without members.
    const isIn = users.filter((user) => groupOf(user, lab)?.members.length);
    const seqs = isIn.map((user) => user.services.groupLogs.seqOf(lab));
    truth = viewOf(isIn[seqs.indexOf(Math.max(...seqs))]!, lab)!;
    for (const user of users) {
      const belongs = !truth.isClosed && truth.members.includes(user.did);
      if (belongs && !isEverybodyTold && !isInside(user, lab)) continue;
      expect(isInside(user, lab), `${user.name} is inside`).toBe(belongs);
      if (belongs) expect(viewOf(user, lab), user.name).toEqual(truth);
    }
  }
  // An invitation can be lost with the gateway's data or with an old phone. Then the next message tells the person about the group.
  await eventually(() => compare({ isEverybodyTold: false }));
  await each((user) => write(user, lab, `${user.name} is back`));
  await eventually(() => compare({ isEverybodyTold: true }));

  const members = users.filter((user) => isInside(user, lab));
  const speakers: TestUser[] = [];
  for (const user of members) {
    const outcome = await as(users.indexOf(user), () => write(user, lab, `last of ${user.name}`));
    if (outcome !== 'refused' && !truth!.muted.includes(user.did)) speakers.push(user);
  }
  for (const reader of members)
    await eventually(() =>
      expect(texts(reader, lab), `${reader.name} reads`).toEqual(
        expect.arrayContaining(speakers.map(({ name }) => `last of ${name}`)),
      ),
    );

  // After all these random changes, the owner must still be able to change the group.
  const owner = members.find(({ did }) => did === truth!.owner);
  if (owner)
    await eventually(async () => {
      // The owner's modified app may have sent a change with the same number before. Then the gateway refuses this change, and the owner
      // tries again.
      if (groupOf(owner, lab)?.name !== 'In order')
        await as(users.indexOf(owner), () => owner.services.groupActions.handleRenameGroup(lab, 'In order'));
      for (const member of members) expect(groupOf(member, lab)?.name, member.name).toBe('In order');
    });

  for (const { by, body, to, isForgotten } of world.sent) {
    if (world.gone.has(by) || world.forgetful.has(by)) continue;
    // Readers notice a lost message when its writer sends the next one.
    if (isForgotten && !speakers.some(({ did }) => did === by)) continue;
    for (const reader of members)
      if (to.includes(reader.did) && !world.gone.has(reader.did) && !world.forgetful.has(reader.did))
        await eventually(() => expect(texts(reader, lab), `${reader.name} reads`).toContain(body));
  }
  // People who left the group must not be able to decrypt any later message. This is not checked for those who have come back since, or
  // have asked to: new members get keys that also decrypt some earlier messages.
  const isOut = (user: TestUser) => !isInside(user, lab) && groupOf(user, lab)?.standing !== 'asked';
  for (const { sk, outside, body } of world.sent)
    for (const user of users)
      if (outside.includes(user.did) && world.gone.get(user.did) === 1 && isOut(user))
        await expect(user.services.session!.crypto.groupDecrypt(sk), `${user.name} opens ${body}`).rejects.toThrow();
}

test('all members see the same group in the end, after people have changed it at random', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const host = await startFragileHost({ lookupsPerMinute: 100_000 });
  stubPage(host.gateways[0]!.origin);
  await playSchedules((chance, log) => run(host, chance, log), people.endAll);
}, 3_600_000);
