/**
 * One ordered log of commits per group. The gateway reads it by the same rules as the members' apps, to know whom to send commits
 * and who may read them.
 */
import { readAsText } from '../src/foundation/readers';
import type { Did, GroupId } from '../src/foundation/records';
import type { GroupCommit } from '../src/gateway/wire';
import { applyCommit, emptyLog, type LoggedGroup } from '../src/protocol/groups/applyCommit';
import { claimOf } from '../src/protocol/groups/groupCommit';
import type { Allowances } from './allowances';
import { isCommitOf } from './credentials';
import type { Disk } from './disk';
import { BYTES_AS_A_FRAME, type FrameHandlers, type Sockets } from './sockets';
import type { Sqlite } from './store/sqlite/sqliteStore';

const GROUP_ID = /^did:quor:group:[0-9a-f]{16}$/;
const MOST_HEX_DIGITS = 512 * 1024;
/** Clients ask on from the last one they got. */
const COMMITS_PER_ANSWER = 100;
const ANSWER_HEX_DIGITS = 1024 * 1024;
const LOGS_IN_MEMORY = 2_000;
/** Only one gateway orders the log, so the term never changes; 0 would mean something else to clients. */
const TERM = 1;

type CommitRow = { seq: number; sender: Did; taken_at: number; payload_hex: string };

type Deps = { sqlite: Sqlite; disk: Disk; allowances: Allowances; sockets(): Sockets; now(): number };

const groupIdOf = (value: unknown): GroupId | undefined => {
  const id = typeof value === 'string' ? value.trim().toLowerCase() : '';
  return GROUP_ID.test(id) ? id : undefined;
};

const readPayload = (value: unknown): string | undefined =>
  typeof value === 'string' && value.length <= MOST_HEX_DIGITS ? value : undefined;

const membersOf = ({ record }: LoggedGroup): readonly Did[] => record?.members ?? [];

/** Whoever is out still reads the commit that says so: their own app closes the group by it. */
const lastFor = (log: LoggedGroup, did: Did): number =>
  membersOf(log).includes(did) ? log.seq : (log.went[did]?.seq ?? 0);

export function createGroups({ sqlite, disk, allowances, sockets, now }: Deps) {
  const findLog = sqlite.read<{ log: string }>('SELECT log FROM group_logs WHERE group_id = ?');
  const putLog = sqlite.write('INSERT OR REPLACE INTO group_logs VALUES (?, ?)');
  const findCommit = sqlite.read<CommitRow>('SELECT * FROM commits WHERE group_id = ? AND seq = ?');
  const putCommit = sqlite.write('INSERT INTO commits VALUES (?, ?, ?, ?, ?)');
  const logs = new Map<GroupId, LoggedGroup>();

  function logOf(groupId: GroupId): LoggedGroup {
    const known = logs.get(groupId);
    if (known) return known;
    const stored = findLog.one(groupId);
    return stored ? remember(groupId, JSON.parse(stored.log)) : emptyLog;
  }

  function remember(groupId: GroupId, log: LoggedGroup): LoggedGroup {
    if (logs.size >= LOGS_IN_MEMORY) logs.delete(logs.keys().next().value!);
    logs.set(groupId, log);
    return log;
  }

  const toFrame = (groupId: GroupId, { seq, sender, taken_at, payload_hex }: CommitRow): GroupCommit => ({
    group_id: groupId,
    seq,
    term: TERM,
    sender_did: sender,
    payload_hex,
    taken_at,
  });

  const commit: FrameHandlers['GroupCommit'] = ({ did, spend }, data) => {
    const groupId = groupIdOf(data.group_id);
    const payload = readPayload(data.payload_hex);
    if (!groupId || !payload || !disk.hasRoomFor('mail') || !allowances.hasRoom(did, payload.length)) return;
    const before = logOf(groupId);
    if (before.seq && !membersOf(before).includes(did)) return;
    const claim = claimOf(groupId, payload);
    if (!claim || !isCommitOf(did, claim.signed, claim.proof.identityKey, claim.proof.signature)) return;
    const row = { seq: before.seq + 1, sender: did, taken_at: now(), payload_hex: payload };
    const { change, proof, byName } = claim;
    const next = { seq: row.seq, by: { did, name: byName }, at: row.taken_at, change, number: proof.number };
    const { log } = applyCommit(groupId, before, next);
    // A log begins with whoever founds its group.
    if (!log.record) return;

    remember(groupId, log);
    allowances.use(did, payload.length);
    putLog(groupId, JSON.stringify(log));
    putCommit(groupId, row.seq, did, row.taken_at, payload);
    const audience = new Set([...membersOf(before), ...membersOf(log)]);
    const text = Buffer.from(JSON.stringify({ event: 'GROUP_COMMIT', data: toFrame(groupId, row) }));
    spend((audience.size * text.length) / BYTES_AS_A_FRAME);
    sqlite.afterCommit(() => {
      for (const member of audience) for (const connection of sockets().of(member)) connection.sendText(text);
    });
  };

  const sync: FrameHandlers['GroupSync'] = (connection, { group_id, after_seq }) => {
    const groupId = groupIdOf(group_id);
    const latest = groupId ? lastFor(logOf(groupId), connection.did) : 0;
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
      return groupId && membersOf(logOf(groupId)).includes(did) ? groupId : undefined;
    },
    forget: () => logs.clear(),
  };
}
export type Groups = ReturnType<typeof createGroups>;
