/**
 * One ordered log of commits per group. The gateway keeps a roll of who belongs to it, to know whom to send commits and
 * who may read them; who may change what is judged by the members' own clients.
 */
import { parseFields, readAsText } from '../src/foundation/readers';
import type { Did, GroupId } from '../src/foundation/records';
import type { GroupCommit } from '../src/gateway/wire';
import type { Allowances } from './allowances';
import { personDid } from './credentials';
import type { Disk } from './disk';
import { BYTES_AS_A_FRAME, type FrameHandlers, type Sockets } from './sockets';
import type { Store } from './store';

const GROUP_ID = /^did:quor:group:[0-9a-f]{16}$/;
const MOST_HEX_DIGITS = 512 * 1024;
const MOST_MEMBERS = 250;
/** By messages alone. Whoever leaves stays on the roll, so it holds more than a group ever has. */
const MOST_ON_ROLL = 5_000;
/** Clients ask on from the last one they got. */
const COMMITS_PER_ANSWER = 100;
const ANSWER_HEX_DIGITS = 1024 * 1024;
const ROLLS_IN_MEMORY = 2_000;
/** Only one gateway orders the log, so the term never changes; 0 would mean something else to clients. */
const TERM = 1;

/**
 * `founder` is never struck off and names the `admins`; `banned` holds the last commit that each may still read, which says
 * so.
 */
type Roll = { founder: Did; admins: Set<Did>; latestSeq: number; members: Set<Did>; banned: Map<Did, number> };
type CommitRow = { seq: number; sender: Did; payload_hex: string };

type Deps = { store: Store; disk: Disk; allowances: Allowances; sockets(): Sockets };

const groupIdOf = (value: unknown): GroupId | undefined => {
  const id = typeof value === 'string' ? value.trim().toLowerCase() : '';
  return GROUP_ID.test(id) ? id : undefined;
};

const didsOf = (value: unknown): Did[] =>
  Array.isArray(value) ? value.slice(0, MOST_MEMBERS).flatMap((entry) => personDid(entry) ?? []) : [];

function readBody(payloadHex: unknown) {
  if (typeof payloadHex !== 'string' || payloadHex.length > MOST_HEX_DIGITS || !/^([0-9a-f]{2})+$/i.test(payloadHex))
    return undefined;
  const body = parseFields(Buffer.from(payloadHex, 'hex').toString());
  return {
    groupId: groupIdOf(body?.groupId),
    members: didsOf(body?.members),
    banned: didsOf(body?.bannedDids),
    admins: Array.isArray(body?.admins) ? didsOf(body.admins) : undefined,
    createdBy: personDid(body?.createdBy),
  };
}

export function createGroups({ store, disk, allowances, sockets }: Deps) {
  const findLog = store.read<{ latest_seq: number; founder: Did; admins: string }>(
    'SELECT * FROM group_logs WHERE group_id = ?',
  );
  const findRoll = store.read<{ did: Did; banned_by: number | null }>('SELECT * FROM group_roll WHERE group_id = ?');
  const putLog = store.write('INSERT OR REPLACE INTO group_logs VALUES (?, ?, ?, ?)');
  const putCommit = store.write('INSERT INTO commits VALUES (?, ?, ?, ?)');
  const putMember = store.write('INSERT OR REPLACE INTO group_roll VALUES (?, ?, ?)');
  const findCommit = store.read<CommitRow>('SELECT * FROM commits WHERE group_id = ? AND seq = ?');
  const rolls = new Map<GroupId, Roll>();

  function rollOf(groupId: GroupId): Roll | undefined {
    const known = rolls.get(groupId);
    if (known) return known;
    const log = findLog.one(groupId);
    if (!log) return undefined;
    const rows = findRoll.all(groupId);
    return remember(groupId, {
      founder: log.founder,
      admins: new Set<Did>(JSON.parse(log.admins)),
      latestSeq: log.latest_seq,
      members: new Set(rows.filter((row) => row.banned_by === null).map((row) => row.did)),
      banned: new Map(rows.flatMap((row) => (row.banned_by === null ? [] : [[row.did, row.banned_by]]))),
    });
  }

  function remember(groupId: GroupId, roll: Roll): Roll {
    if (rolls.size >= ROLLS_IN_MEMORY) rolls.delete(rolls.keys().next().value!);
    rolls.set(groupId, roll);
    return roll;
  }

  function admit(groupId: GroupId, roll: Roll, dids: readonly Did[]) {
    for (const did of dids) {
      if (roll.members.has(did) || roll.banned.has(did)) continue;
      roll.members.add(did);
      putMember(groupId, did, null);
    }
  }

  /** What a plain member says about bans no client believes, and an admin bans members only. */
  function ban(groupId: GroupId, roll: Roll, by: Did, dids: readonly Did[]) {
    if (by !== roll.founder && !roll.admins.has(by)) return;
    for (const did of dids) {
      if (roll.banned.has(did) || did === roll.founder || (by !== roll.founder && roll.admins.has(did))) continue;
      const lastRead = roll.members.delete(did) ? roll.latestSeq : 0;
      roll.banned.set(did, lastRead);
      putMember(groupId, did, lastRead);
    }
  }

  const toFrame = (groupId: GroupId, { seq, sender, payload_hex }: CommitRow): GroupCommit => ({
    group_id: groupId,
    seq,
    term: TERM,
    sender_did: sender,
    payload_hex,
  });

  const commit: FrameHandlers['GroupCommit'] = ({ did, spend }, { group_id, payload_hex }) => {
    const groupId = groupIdOf(group_id);
    const body = readBody(payload_hex);
    if (!groupId || body?.groupId !== groupId || !disk.hasRoomFor('mail')) return;
    const payload = payload_hex as string;
    if (!allowances.hasRoom(did, payload.length)) return;
    let roll = rollOf(groupId);
    if (roll ? !roll.members.has(did) : !body.members.includes(did)) return;
    roll ??= remember(groupId, {
      founder: body.createdBy ?? did,
      admins: new Set(),
      latestSeq: 0,
      members: new Set(),
      banned: new Map(),
    });
    const row = { seq: ++roll.latestSeq, sender: did, payload_hex: payload };
    allowances.use(did, payload.length);
    if (did === roll.founder && body.admins) roll.admins = new Set(body.admins);
    putLog(groupId, row.seq, roll.founder, JSON.stringify([...roll.admins]));
    putCommit(groupId, row.seq, did, row.payload_hex);
    // Whoever is banned by this commit still gets it: their own app closes the group by it.
    const audience = new Set([...roll.members, ...body.members, did]);
    for (const banned of roll.banned.keys()) audience.delete(banned);
    ban(groupId, roll, did, body.banned);
    admit(groupId, roll, body.members);
    const text = Buffer.from(JSON.stringify({ event: 'GROUP_COMMIT', data: toFrame(groupId, row) }));
    spend((audience.size * text.length) / BYTES_AS_A_FRAME);
    store.afterCommit(() => {
      for (const member of audience) for (const connection of sockets().of(member)) connection.sendText(text);
    });
  };

  const sync: FrameHandlers['GroupSync'] = (connection, { group_id, after_seq }) => {
    const groupId = groupIdOf(group_id);
    const roll = groupId ? rollOf(groupId) : undefined;
    const latest = roll?.members.has(connection.did) ? roll.latestSeq : (roll?.banned.get(connection.did) ?? 0);
    let seq = typeof after_seq === 'number' && after_seq > 0 ? Math.floor(after_seq) : 0;
    const commits: GroupCommit[] = [];
    let digits = 0;
    while (seq < latest && commits.length < COMMITS_PER_ANSWER && digits < ANSWER_HEX_DIGITS) {
      const row = findCommit.one(groupId, ++seq)!;
      commits.push(toFrame(groupId!, row));
      digits += row.payload_hex.length;
    }
    connection.spend(digits / BYTES_AS_A_FRAME);
    connection.send({
      event: 'GROUP_SYNC',
      group_id: groupId ?? readAsText(group_id) ?? '',
      latest_seq: latest,
      commits,
    });
  };

  return {
    commit,
    sync,
    /** The group's id, if this person belongs to it. */
    withMember(did: Did, group: unknown): GroupId | undefined {
      const groupId = groupIdOf(group);
      return groupId && rollOf(groupId)?.members.has(did) ? groupId : undefined;
    },
    /** People who joined by a link are in no commit yet; the members' messages name them. */
    noteMembers(groupId: GroupId, members: unknown) {
      const roll = rollOf(groupId);
      if (roll && roll.members.size < MOST_ON_ROLL) admit(groupId, roll, didsOf(members));
    },
    forget: () => rolls.clear(),
  };
}
export type Groups = ReturnType<typeof createGroups>;
