/**
 * Five people change a group at random while devices go offline, restart and lose the line. Afterwards everybody has to see the same
 * group, read what was written while they belonged to it, and nothing that was written without them. `SCHEDULES=100` runs more of
 * it, `SEED=123` one again.
 */
import { expect, test, vi } from 'vitest';
import type { GroupCiphertext } from '../crypto/actions';
import { type Chance, createChance } from '../crypto/core/testing/chance';
import type { Did, GroupId } from '../foundation/records';
import type { TestUser } from '../messaging/testing/testUser';
import { decodeEnvelope } from '../protocol/messageEnvelope';
import type { Committed } from './groupServices';
import {
  eventually,
  found,
  goOffline,
  goOnline,
  groupOf,
  peopleInGroups,
  texts,
  viewOf,
  write,
} from './testing/people';

const people = peopleInGroups();
const NAMES = ['Ann', 'Bob', 'Cal', 'Dan', 'Eve'] as const;

type Sent = { by: Did; body: string; to: readonly Did[]; sk: GroupCiphertext; outside: readonly Did[] };
type World = { lab: GroupId; users: TestUser[]; sent: Sent[]; gone: Map<Did, number>; log: string[] };

const isInside = (user: TestUser, lab: GroupId) => {
  const group = groupOf(user, lab);
  return group !== undefined && !group.isClosed && !group.isProvisional && group.members.includes(user.did);
};

/** Notes what leaves, and who was put out. */
function observe(user: TestUser, { lab, sent, gone }: World) {
  const { groupKeys, groupLogs } = user.services;
  const build = groupKeys.buildGroupFanout;
  groupKeys.buildGroupFanout = async (id, text, options) => {
    const built = await build(id, text, options);
    const outside = [...gone.keys()].filter((did) => !groupLogs.logged(lab)?.members.includes(did));
    const { body } = decodeEnvelope(text);
    // The token of the link goes the same way.
    if (!body.startsWith('{'))
      sent.push({ by: user.did, body, to: built.recipients, sk: built.fanout.sk as GroupCiphertext, outside });
    return built;
  };
  groupLogs.onCommitted(({ change, by, seq }: Committed) => {
    const out = change.kind === 'kick' ? change.did : change.kind === 'leave' ? by : null;
    if (!out || heard.has(seq)) return;
    heard.add(seq);
    gone.set(out, (gone.get(out) ?? 0) + 1);
  });
}
/** Commits that somebody has told of already. */
const heard = new Set<number>();

const CHANGES = ['add', 'kick', 'admins', 'rename', 'transfer', 'notice', 'mute', 'muteAll', 'add', 'admins'] as const;

async function change(world: World, user: TestUser, other: TestUser, chance: Chance): Promise<string> {
  const { lab, users } = world;
  const actions = user.services.groupActions;
  const { did, name } = other;
  const kind = chance.pick(CHANGES);
  const number = chance.below(1_000);
  const group = groupOf(user, lab);
  const admins = group?.admins ?? [];
  const does = {
    add: () => actions.handleAddMembers(lab, [did]),
    kick: () => actions.handleKickMember(lab, did, name),
    admins: () =>
      actions.handleSetGroupAdmins(lab, admins.includes(did) ? admins.filter((one) => one !== did) : [...admins, did]),
    rename: () => actions.handleRenameGroup(lab, `Lab ${number}`),
    transfer: () => actions.handleTransferOwnership(lab, did, name),
    notice: () => actions.handleUpdateGroupNotice(lab, `Notice ${number}`),
    mute: () => actions.handleMuteGroupMember(lab, did, name, group?.mutedMembers?.[did] === 0 ? -1 : 0),
    muteAll: () => actions.handleToggleGroupMuteAll(lab, !group?.muteAll),
  };
  const outcome = await does[kind]().then(
    () => 'done',
    () => 'refused',
  );
  return `${users.indexOf(user)} ${kind} ${users.indexOf(other)} ${outcome}`;
}

async function step(world: World, chance: Chance): Promise<string> {
  const { lab, users } = world;
  const at = chance.below(users.length);
  const [user, other] = [users[at]!, chance.pick(users)];
  const kind = chance.below(100);
  if (kind < 30) {
    const body = `text ${world.log.length}`;
    return `${at} writes ${body}: ${await write(user, lab, body)}`;
  }
  if (kind < 70) return change(world, user, other, chance);
  if (kind < 78) {
    goOffline(user);
    return `${at} goes offline`;
  }
  if (kind < 86) {
    goOnline(user);
    return `${at} comes online`;
  }
  if (kind < 90) {
    people.gateway().cut(user.did);
    return `${at} loses the line`;
  }
  if (kind < 94) {
    await user.services.stateSaver.save();
    user.close();
    const back = await people.start(user.name, { disk: user.disk });
    users[at] = back;
    observe(back, world);
    await back.connect();
    return `${at} restarts`;
  }
  if (kind < 97) {
    if (isInside(user, lab)) await user.services.groupActions.leaveGroup(lab);
    return `${at} leaves`;
  }
  const group = groupOf(other, lab);
  const link = group && isInside(other, lab) && !isInside(user, lab) && other.services.groupActions.inviteUrl(group);
  if (link) await user.services.groupActions.joinGroupFromUrlOrInput(link);
  return `${at} follows a link of ${users.indexOf(other)}: ${Boolean(link)}`;
}

async function run(chance: Chance, log: string[]): Promise<void> {
  heard.clear();
  const users: TestUser[] = [...(await people.friends(...NAMES))];
  const [ann, bob, cal, dan] = users as [TestUser, TestUser, TestUser, TestUser];
  const world: World = { lab: '', users, sent: [], gone: new Map(), log };
  const lab = await found(ann, 'Lab', [bob, cal, dan]);
  world.lab = lab;
  for (const user of users) observe(user, world);
  for (const member of [bob, cal, dan]) await eventually(() => expect(isInside(member, lab), member.name).toBe(true));

  const length = 10 + chance.below(25);
  for (let i = 0; i < length; i++) {
    log.push(await step(world, chance));
    await new Promise((then) => setTimeout(then, chance.below(2) ? 0 : chance.below(120)));
  }
  for (const user of users) goOnline(user);

  // Who has read the most knows best.
  const seqs = () => users.map((user) => user.services.groupLogs.seqOf(lab));
  const witness = () => users[seqs().indexOf(Math.max(...seqs()))]!;
  await eventually(() => {
    const truth = viewOf(witness(), lab)!;
    for (const user of users) {
      const belongs = !truth.isClosed && truth.members.includes(user.did);
      expect(isInside(user, lab), `${user.name} is inside`).toBe(belongs);
      if (belongs) expect(viewOf(user, lab), user.name).toEqual(truth);
    }
  });

  const members = users.filter((user) => isInside(user, lab));
  const speakers: TestUser[] = [];
  for (const user of members) if ((await write(user, lab, `last of ${user.name}`)) !== 'refused') speakers.push(user);
  for (const reader of members)
    await eventually(() =>
      expect(texts(reader, lab), `${reader.name} reads`).toEqual(
        expect.arrayContaining(speakers.map(({ name }) => `last of ${name}`)),
      ),
    );

  for (const { by, body, to } of world.sent) {
    if (world.gone.has(by)) continue;
    for (const reader of members)
      if (to.includes(reader.did) && !world.gone.has(reader.did))
        await eventually(() => expect(texts(reader, lab), `${reader.name} reads`).toContain(body));
  }
  // Who was put out once, and never came back, opens nothing from then on.
  for (const { sk, outside, body } of world.sent)
    for (const user of users)
      if (outside.includes(user.did) && world.gone.get(user.did) === 1 && !members.includes(user))
        await expect(user.services.session!.crypto.groupDecrypt(sk), `${user.name} opens ${body}`).rejects.toThrow();
}

test('whatever people do to a group, they see the same one afterwards', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const { SEED, SCHEDULES } = process.env;
  const first = Number(SEED ?? Date.now() % 1e9);
  const times = Number(SCHEDULES ?? (SEED ? 1 : 2));
  for (let seed = first; seed < first + times; seed++) {
    const log: string[] = [];
    await run(createChance(seed), log).catch((error) => {
      throw new Error(`SEED=${seed}: ${log.join(' · ')}\n${error instanceof Error ? error.stack : error}`);
    });
    people.endAll();
  }
}, 3_600_000);
