/**
 * One ordered log of commits per group. The gateway reads it by the same rules as the members' apps, to know whom to send commits
 * and who may read them.
 */
import { createQueues } from '../src/foundation/queues';
import { type Fields, readAsText } from '../src/foundation/readers';
import type { Did, GroupId } from '../src/foundation/records';
import type { GroupCommit, GroupRefusal } from '../src/gateway/wire';
import { applyCommit, emptyLog, type LoggedGroup } from '../src/protocol/groups/applyCommit';
import { VERSION_NEEDED } from '../src/protocol/groups/groupChange';
import { type Claim, claimOf } from '../src/protocol/groups/groupCommit';
import { isNew } from '../src/protocol/groups/lastWord';
import { noteOf } from '../src/protocol/groups/notes';
import { isOfOtherRules, readStoredLog, type StoredLog, toStoredLog } from '../src/protocol/groups/storedLog';
import type { Allowances } from './allowances';
import type { Clock } from './clock';
import { BYTES_AS_A_FRAME, type Connection, type FrameHandlers } from './connection';
import { makerOf } from './credentials';
import type { Disk } from './disk';
import { createGroupBudgets } from './groupBudgets';
import type { Refusals } from './refusals';
import type { Rounds } from './rounds';
import type { Settings } from './settings';
import type { Siblings } from './siblings';
import { MOST_SENT_NOW, type Sockets } from './sockets';
import type { Sources } from './sources';
import { one, type Query, type Store } from './store/store';

const GROUP_ID = /^did:quor:group:[0-9a-f]{16}$/;
/** Twice as long as the longest change that apps make: one that adds 199 people with long names. */
const MOST_HEX_DIGITS = 128 * 1024;
/**
 * Each is judged and stored by the apps of all members. With the usual settings a connection can make 20 changes at once, and two a second
 * for long.
 */
const CHANGE_AS_FRAMES = 100;
/** Clients ask on from the last one they got. */
const COMMITS_PER_ANSWER = 100;
const ANSWER_HEX_DIGITS = 1024 * 1024;
/** The last known commit stands first in each answer, and the next one has to follow. */
const SHORT_ANSWER_HEX_DIGITS = MOST_HEX_DIGITS + 1;
/** To judge more of them would hold up everybody. */
const DIGITS_AT_ONCE = 131_072;
const IN_MEMORY = 2_000;
/** So many of those who went last hear at once of the change that says so, and all others when they ask. */
const MOST_LEAVERS = 1_000;
/** From the moment that a commit is dated to the one at which it can be read. */
const WRITING_MS = 10_000;
/** One database orders the log, so the term never changes; 0 would mean something else to clients. */
const TERM = 1;

type CommitRow = { seq: number; sender: Did; taken_at: number; payload_hex: string };

type Deps = {
  store: Store;
  siblings: Siblings;
  disk: Disk;
  allowances: Allowances;
  sources: Pick<Sources, 'surroundingsOf' | 'addressOf'>;
  settings: Settings;
  clock: Clock;
  noteRefusal: Refusals;
  nextRound: Rounds;
  sockets(): Sockets;
  now(): number;
  report(event: string, error: unknown): void;
};

const groupIdOf = (value: unknown): GroupId | undefined => {
  const id = typeof value === 'string' ? value.trim().toLowerCase() : '';
  return GROUP_ID.test(id) ? id : undefined;
};

const readPayload = (value: unknown): string | undefined =>
  typeof value === 'string' && value.length <= MOST_HEX_DIGITS ? value : undefined;

const membersOf = ({ record }: LoggedGroup): readonly Did[] => record?.members ?? [];

/** Somebody is out by the last change, or nobody comes in by the link any more. */
const isRemoval = (before: LoggedGroup, { record }: LoggedGroup): boolean =>
  membersOf(before).some((did) => !record?.members.includes(did)) || Boolean(before.record?.link && !record?.link);

/** Whoever is out still reads the commit that says so: their own app closes the group by it. */
const lastFor = (log: LoggedGroup, did: Did): number =>
  membersOf(log).includes(did) ? log.seq : (noteOf(log.went, did)?.seq ?? 0);

/**
 * A log in which thousands came and went is large: it is written now and then, and read on from there, so that a change costs the same
 * however many there were. From ten thousand on, each time that its second digit changes.
 */
const isWritten = ({ seq }: LoggedGroup): boolean =>
  seq % Math.min(Math.max(1_000, 10 ** (String(seq).length - 2)), 1 + Math.floor((seq / 300) ** 2)) === 0;

/** The newest entries of a map; older ones are found again in the database. */
function keep<T>(map: Map<GroupId, T>, groupId: GroupId, value: T) {
  if (map.size >= IN_MEMORY && !map.has(groupId)) map.delete(map.keys().next().value!);
  map.set(groupId, value);
}

export function createGroups(deps: Deps) {
  const { store, siblings, disk, allowances, sources, nextRound, sockets, now, report } = deps;
  const budgets = createGroupBudgets(deps);
  const logs = new Map<GroupId, LoggedGroup>();
  /** Those who went last, in their order. */
  const leavers = new Map<GroupId, Set<Did>>();
  /** The last commit that the members here were sent, and when it was taken. */
  const passed = new Map<GroupId, { seq: number; at: number }>();
  /** What one frame changes, the next one finds. */
  const inTurnOf = createQueues();
  /** Groups whose last change is not on disk yet: a kill could still undo it. */
  const unwritten = new Map<GroupId, Promise<void>>();

  function noteUnwritten(groupId: GroupId) {
    const written = store.committed();
    unwritten.set(groupId, written);
    const end = () => unwritten.get(groupId) === written && unwritten.delete(groupId);
    written.then(end, end);
  }

  function noteLeavers(groupId: GroupId, went: readonly Did[]) {
    if (!went.length) return;
    const latest = leavers.get(groupId) ?? new Set();
    for (const did of went) {
      latest.delete(did);
      latest.add(did);
    }
    for (const did of latest) if (latest.size > MOST_LEAVERS) latest.delete(did);
    keep(leavers, groupId, latest);
  }

  function judge(
    groupId: GroupId,
    before: LoggedGroup,
    claim: Claim | null,
    { seq, sender, taken_at }: Omit<CommitRow, 'payload_hex'>,
  ): ReturnType<typeof applyCommit> {
    const said = claim && { change: claim.change, number: claim.proof.number };
    const next = { seq, by: { did: sender, name: claim?.byName }, at: taken_at, ...said };
    const judged = applyCommit(groupId, before, next);
    const { log } = judged;
    if (membersOf(before) !== membersOf(log)) {
      const members = new Set(membersOf(log));
      noteLeavers(
        groupId,
        membersOf(before).filter((did) => !members.has(did)),
      );
    }
    return judged;
  }

  function remember(groupId: GroupId, log: LoggedGroup): LoggedGroup {
    keep(logs, groupId, log);
    return log;
  }

  /** Another gateway may have changed it since it was last read here. */
  async function logOf(groupId: GroupId, query = store.query): Promise<LoggedGroup> {
    const known = logs.get(groupId) ?? emptyLog;
    const last = await one(
      query<{ seq: number | null }>('SELECT max(seq) AS seq FROM commits WHERE group_id = ?', groupId),
    );
    const seq = last?.seq ?? 0;
    if (seq === known.seq) return known;
    // A database that has lost the last ones numbers them anew.
    let log = known.seq && known.seq < seq ? known : await writtenLog(groupId, query);
    let digits = 0;
    while (log.seq < seq) {
      const rows = await query<CommitRow>(
        `SELECT * FROM commits WHERE group_id = ? AND seq > ? AND seq <= ? ORDER BY seq LIMIT ${COMMITS_PER_ANSWER}`,
        groupId,
        log.seq,
        seq,
      );
      if (!rows.length) break;
      for (const row of rows) {
        log = judge(groupId, log, claimOf(groupId, row.payload_hex), row).log;
        digits += row.payload_hex.length;
        // In a transaction nobody may wait.
        if (digits < DIGITS_AT_ONCE || query !== store.query) continue;
        digits = 0;
        await nextRound(groupId);
      }
    }
    return remember(groupId, log);
  }

  async function writtenLog(groupId: GroupId, query: Query): Promise<LoggedGroup> {
    const row = await one(query<{ log: string }>('SELECT log FROM group_logs WHERE group_id = ?', groupId));
    if (!row) return emptyLog;
    const stored: StoredLog = JSON.parse(row.log);
    if (isOfOtherRules(stored)) return emptyLog;
    const lately = Object.entries(stored.went).filter(([, { seq }]) => seq > stored.seq - MOST_LEAVERS);
    noteLeavers(
      groupId,
      lately.map(([did]) => did),
    );
    return readStoredLog(stored);
  }

  const toFrame = (groupId: GroupId, { seq, sender, taken_at, payload_hex }: CommitRow): GroupCommit => ({
    group_id: groupId,
    seq,
    term: TERM,
    sender_did: sender,
    payload_hex,
    taken_at,
  });

  /** One after the other for each person: a flood of one would hold up what others ask. */
  const inTheirTurn =
    (handle: (connection: Connection, data: Fields) => Promise<void>) => (connection: Connection, data: Fields) =>
      inTurnOf(connection.did, () => handle(connection, data));

  const commit: FrameHandlers['GroupCommit'] = inTheirTurn(async (connection, data) => {
    const { did } = connection;
    const groupId = groupIdOf(data.group_id);
    const payload = readPayload(data.payload_hex);
    const refuse = (reason: GroupRefusal['reason']) =>
      connection.send({ event: 'GROUP_REFUSED', group_id: groupId ?? String(readAsText(data.group_id) ?? ''), reason });
    connection.spend(CHANGE_AS_FRAMES);
    if (!groupId || !payload) return refuse('invalid');
    if (!disk.hasRoomFor('mail') || !allowances.hasRoom(did, payload.length)) return refuse('no room');
    const change = async (query: Query) => {
      const before = await logOf(groupId, query);
      const isIn = (one: LoggedGroup) => membersOf(one).includes(did);
      if (before.seq && !isIn(before) && !noteOf(before.went, did)) return 'no member';
      const claim = claimOf(groupId, payload);
      const maker = claim && makerOf(claim.signed, claim.proof.identityKey, claim.proof.signature);
      if (!maker) return 'invalid';
      const next = { seq: before.seq + 1, sender: maker, taken_at: now() };
      const { log, verdict } = judge(groupId, before, claim, next);
      // A log begins with whoever founds its group.
      if (!log.record) return 'invalid';
      // Whoever was put out by somebody who had no say in it any more may show that, and is back by it.
      if (!isIn(before) && !isIn(log)) return 'no member';
      // Members hand in what others have made and the log has lost. It counts once, since its number does.
      if (maker !== did && log.record === before.record) return;
      // Older apps stop reading at a change of a new kind, so only those who may make one can bring that about.
      if (typeof verdict === 'string' && VERSION_NEEDED[claim.change.kind] > 1)
        // A number that is used up says nothing of their right: it came twice, or another device was quicker.
        return isNew(before, claim.change, maker, claim.proof.number) ? 'vain' : undefined;
      if (!budgets.hasRoom(groupId, maker, isRemoval(before, log))) return 'too many';
      // Written already, if the connection broke before the database could say so.
      const last = 'SELECT 1 FROM commits WHERE group_id = ? AND seq = ? AND payload_hex = ?';
      if ((await query(last, groupId, before.seq, payload)).length) return;
      if (isWritten(log))
        await query(
          'INSERT INTO group_logs VALUES (?, ?) ON CONFLICT (group_id) DO UPDATE SET log = excluded.log',
          groupId,
          JSON.stringify(toStoredLog(log)),
        );
      await query('INSERT INTO commits VALUES (?, ?, ?, ?, ?)', groupId, log.seq, maker, next.taken_at, payload);
      await allowances.note(query, did, payload.length);
      await siblings.announce(query, 'commit', `${groupId} ${log.seq} ${next.taken_at}`);
      noteUnwritten(groupId);
      return { log, maker, isForbidden: verdict === 'refused' };
    };
    const taken = await inTurnOf(groupId, async () => {
      if (!logs.has(groupId)) await logOf(groupId);
      return store.alone(`group ${groupId}`, change);
    });
    if (!taken) return;
    if (typeof taken === 'string') return refuse(taken);
    const { log, maker, isForbidden } = taken;
    remember(groupId, log);
    budgets.use(groupId, maker, payload.length, isForbidden);
    allowances.use(did, payload.length, true);
    connection.spend((membersOf(log).length * payload.length) / BYTES_AS_A_FRAME);
  });

  /**
   * Passes the log on to the members who are connected here, with all before it that was missed. A database that has
   * lost the last ones numbers them anew: what was taken since has not been sent yet, whatever its number.
   */
  async function pass(groupId: GroupId, seq: number, takenAt: number) {
    const last = passed.get(groupId) ?? { seq: seq - 1, at: Number.MAX_SAFE_INTEGER };
    if (seq <= last.seq && takenAt <= last.at) return;
    const log = await logOf(groupId);
    const readers = [...new Set([...membersOf(log), ...(leavers.get(groupId) ?? [])])].filter((did) =>
      sockets().isOnline(did),
    );
    const rows = readers.length
      ? await store.query<CommitRow & { former_at: number | null }>(
          `SELECT *, (
            SELECT taken_at FROM commits AS former WHERE group_id = commits.group_id AND seq = commits.seq - 1
          ) AS former_at
          FROM commits WHERE group_id = ? AND seq >= ? AND seq <= ? AND (seq > ? OR taken_at > ?)
          ORDER BY seq`,
          groupId,
          Math.min(last.seq, seq),
          seq,
          last.seq,
          last.at,
        )
      : [];
    let sent = 0;
    for (const row of rows) {
      const data = { ...toFrame(groupId, row), former_at: row.former_at ?? undefined };
      const text = Buffer.from(JSON.stringify({ event: 'GROUP_COMMIT', data }));
      for (const did of readers) {
        if (lastFor(log, did) < row.seq) continue;
        const connections = sockets().of(did);
        for (const connection of connections) connection.sendText(text);
        sent += connections.size * text.length;
        if (sent < MOST_SENT_NOW) continue;
        sent = 0;
        await nextRound(groupId);
      }
    }
    // Not the time of this gateway: the next change may be dated already, but not written yet.
    keep(passed, groupId, { seq, at: takenAt });
  }
  const passInTurn = (groupId: GroupId, seq: number, takenAt: number) =>
    inTurnOf(groupId, () => pass(groupId, seq, takenAt)).catch((error) =>
      report('members did not hear of a change', error),
    );

  const newestOf = (groups: readonly GroupId[]) =>
    store.query<Pick<CommitRow, 'seq' | 'taken_at'> & { group_id: GroupId }>(
      `SELECT group_id, seq, taken_at FROM commits JOIN (
         SELECT group_id, max(seq) AS seq FROM commits WHERE group_id IN (SELECT value FROM json_each(?)) GROUP BY group_id
       ) AS newest USING (group_id, seq)`,
      JSON.stringify(groups),
    );

  /** A database that was brought back can lack changes that members have read. Their apps hand them in once they hear an earlier one again. */
  async function passLast() {
    const isBehind = ({ group_id, seq }: { group_id: GroupId; seq: number }) => seq < (passed.get(group_id)?.seq ?? 0);
    const behind = (await newestOf([...passed.keys()])).filter(isBehind);
    const turns = behind.map(({ group_id }) =>
      inTurnOf(group_id, async () => {
        // The group may have been changed meanwhile.
        const [last] = (await newestOf([group_id])).filter(isBehind);
        if (!last) return;
        passed.delete(group_id);
        await pass(group_id, last.seq, last.taken_at);
      }),
    );
    await Promise.all(turns);
  }

  siblings.hear('commit', (text) => {
    const [groupId, seq, takenAt] = text.split(' ');
    void passInTurn(groupId as GroupId, Number(seq), Number(takenAt));
  });
  siblings.onGap((since) => {
    // A database that has lost the last ones numbers them anew.
    logs.clear();
    const missed = store.query<Pick<CommitRow, 'seq' | 'taken_at'> & { group_id: GroupId }>(
      'SELECT group_id, seq, taken_at FROM commits WHERE taken_at > ? ORDER BY group_id, seq',
      since - WRITING_MS,
    );
    missed.then(
      (rows) => rows.map(({ group_id, seq, taken_at }) => passInTurn(group_id, seq, taken_at)),
      (error) => report('members did not hear of changes', error),
    );
    passLast().catch((error) => report('members did not hear of lost changes', error));
  });

  /** What members have read stays true for them, so they read nothing that could still be undone. */
  const writtenLogOf = (groupId: GroupId) =>
    inTurnOf(groupId, async () => {
      await unwritten.get(groupId);
      return logOf(groupId);
    });

  const sync: FrameHandlers['GroupSync'] = inTheirTurn(async (connection, { group_id, after_seq, is_short }) => {
    // A log is long, and many may ask for theirs.
    await nextRound(sources.surroundingsOf(connection.did));
    if (!sockets().named(connection.name)) return;
    const groupId = groupIdOf(group_id);
    const latest = groupId ? lastFor(await writtenLogOf(groupId), connection.did) : 0;
    const after = typeof after_seq === 'number' && after_seq > 0 ? Math.floor(after_seq) : 0;
    const rows =
      groupId && after < latest
        ? await store.query<CommitRow>(
            `SELECT seq, sender, taken_at, payload_hex FROM commits WHERE group_id = ? AND seq > ? AND seq <= (
              SELECT max(seq) FROM (
                SELECT seq, sum(digits) OVER (ORDER BY seq) - digits AS digits_before FROM (
                  SELECT seq, octet_length(payload_hex) AS digits
                  FROM commits WHERE group_id = ? AND seq > ? AND seq <= ?
                ) AS sizes
              ) AS page WHERE digits_before < ?
            ) ORDER BY seq`,
            groupId,
            after,
            groupId,
            after,
            Math.min(latest, after + COMMITS_PER_ANSWER),
            is_short === true ? SHORT_ANSWER_HEX_DIGITS : ANSWER_HEX_DIGITS,
          )
        : [];
    connection.spend(rows.reduce((sum, { payload_hex }) => sum + payload_hex.length, 0) / BYTES_AS_A_FRAME);
    connection.send({
      event: 'GROUP_SYNC',
      group_id: groupId ?? String(readAsText(group_id) ?? ''),
      latest_seq: latest,
      commits: rows.map((row) => toFrame(groupId!, row)),
    });
  });

  return {
    commit,
    sync,
    /** The group's id, if this person belongs to it. */
    async withMember(did: Did, group: unknown): Promise<GroupId | undefined> {
      const groupId = groupIdOf(group);
      if (!groupId) return undefined;
      const isMember = (log: LoggedGroup | undefined) => log && membersOf(log).includes(did);
      return isMember(logs.get(groupId)) || isMember(await inTurnOf(groupId, () => logOf(groupId)))
        ? groupId
        : undefined;
    },
    forget: () => logs.clear(),
  };
}
export type Groups = ReturnType<typeof createGroups>;
