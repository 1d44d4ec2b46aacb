/**
 * The log of each group, which is one ordered list of commits. The gateway checks each commit by the same rules as the members' apps. So it
 * knows who is a member and may read the log.
 */
import { createQueues } from '../src/foundation/queues';
import { type Fields, readAsText } from '../src/foundation/readers';
import type { Did, GroupId } from '../src/foundation/records';
import type { GroupCommit, GroupRefusal } from '../src/gateway/wire';
import { applyCommit, emptyLog, type LoggedGroup } from '../src/protocol/groups/applyCommit';
import { VERSION_NEEDED } from '../src/protocol/groups/groupChange';
import { type ParsedCommit, parseCommit } from '../src/protocol/groups/groupCommit';
import { getEntry } from '../src/protocol/groups/immutableMap';
import { isNewCommit } from '../src/protocol/groups/revocations';
import { hasOtherLogRules, readStoredLog, type StoredLog, toStoredLog } from '../src/protocol/groups/storedLog';
import type { Allowances } from './allowances';
import type { Clock } from './clock';
import { BYTES_COUNTED_AS_EXTRA_FRAME_IN_RATE_LIMIT, type Connection, type FrameHandlers } from './connection';
import { signerOf } from './credentials';
import type { Disk } from './disk';
import { createGroupBudgets } from './groupBudgets';
import type { Refusals } from './refusals';
import type { Rounds } from './rounds';
import type { Settings } from './settings';
import type { Siblings } from './siblings';
import { MAX_BYTES_SENT_PER_EVENT_LOOP_ROUND, type Sockets } from './sockets';
import type { Sources } from './sources';
import { one, type Query, type Store } from './store/store';

const GROUP_ID_PATTERN = /^did:quor:group:[0-9a-f]{16}$/;
/**
 * The longest commit that the gateway accepts. It is more than twice as long as the longest one that our apps send, which adds 199 people
 * with long names.
 */
const MAX_GROUP_COMMIT_HEX_DIGITS = 128 * 1024;
/**
 * For the rate limit, one group commit counts as this many frames, because the apps of all members have to judge and store it. With the
 * default settings, a connection can send 20 commits without a pause, and two a second in the long run.
 */
const GROUP_COMMIT_RATE_LIMIT_COST_IN_FRAMES = 100;
/** One answer contains at most this many commits. A client that needs more asks again, from the last commit that it got. */
const MAX_GROUP_COMMITS_PER_ANSWER = 100;
/** An answer ends with the commit that brings it to this many hexadecimal digits. */
const END_GROUP_LOG_ANSWER_AFTER_HEX_DIGITS = 1024 * 1024;
/**
 * An answer that a client wants to be short gets no further commit once it has this many hexadecimal digits. Its first commit is always the
 * last one that the client already knows. Even the longest possible commit stays below this limit, so the answer also contains a new one.
 */
const END_SHORT_GROUP_LOG_ANSWER_AFTER_HEX_DIGITS = MAX_GROUP_COMMIT_HEX_DIGITS + 1;
/**
 * When the gateway checks a group's log, it pauses each time it has read this many hexadecimal digits. So other clients do not have to wait
 * until it has checked the whole log.
 */
const GROUP_LOG_HEX_DIGITS_CHECKED_WITHOUT_PAUSE = 131_072;
const MAX_CACHED_GROUPS = 2_000;
/**
 * For each group, the gateway remembers this many of the people who left it last, and sends them the commit that ended their membership.
 * All others get this commit when their app asks for the group's log.
 */
const MAX_FORMER_MEMBERS_REMEMBERED_BY_GATEWAY_PER_GROUP = 1_000;
/** How long it takes at most from the date of a group change until other gateways can read it in the database. */
const GROUP_COMMIT_VISIBLE_TO_OTHER_GATEWAYS_WITHIN_MS = 10_000;
/**
 * The field `term` in frames with commits. It says to which numbering a commit belongs. There is only one, because a single database
 * numbers all commits.
 */
const TERM_FIELD_VALUE_IN_GROUP_COMMITS = 1;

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
  return GROUP_ID_PATTERN.test(id) ? id : undefined;
};

const readPayload = (value: unknown): string | undefined =>
  typeof value === 'string' && value.length <= MAX_GROUP_COMMIT_HEX_DIGITS ? value : undefined;

const membersOf = ({ record }: LoggedGroup): readonly Did[] => record?.members ?? [];

/** Whether the last commit removed a member, or made the link invalid by which people join. */
const isRemoval = (before: LoggedGroup, { record }: LoggedGroup): boolean =>
  membersOf(before).some((did) => !record?.members.includes(did)) || Boolean(before.record?.link && !record?.link);

/**
 * The number of the last commit that this person may read. A former member may still read the commit that ended their membership, because
 * their app closes the group when it gets this commit.
 */
const lastReadableCommit = (log: LoggedGroup, did: Did): number =>
  membersOf(log).includes(did) ? log.seq : (getEntry(log.went, did)?.seq ?? 0);

/**
 * Whether to store a snapshot of the group's state after this commit. With a snapshot, the gateway need not read the group's log from its
 * beginning. Snapshots grow when thousands of people come and go, so they are stored more rarely in long logs: at first with every commit,
 * at ten thousand commits with every thousandth.
 */
const isSnapshotDue = ({ seq }: LoggedGroup): boolean =>
  seq % Math.min(Math.max(1_000, 10 ** (String(seq).length - 2)), 1 + Math.floor((seq / 300) ** 2)) === 0;

/** Adds an entry to a cache, and removes the oldest one if the cache is full. The database still has the removed data. */
function cacheEntry<T>(map: Map<GroupId, T>, groupId: GroupId, value: T) {
  if (map.size >= MAX_CACHED_GROUPS && !map.has(groupId)) map.delete(map.keys().next().value!);
  map.set(groupId, value);
}

export function createGroups(deps: Deps) {
  const { store, siblings, disk, allowances, sources, nextRound, sockets, now, report } = deps;
  const budgets = createGroupBudgets(deps);
  const logs = new Map<GroupId, LoggedGroup>();
  /** For each group, the people who left it or were removed last, in the order in which this happened. */
  const leavers = new Map<GroupId, Set<Did>>();
  /** For each group, the last commit that was sent to the members who are connected to this gateway, and when the gateway accepted it. */
  const lastSent = new Map<GroupId, { seq: number; at: number }>();
  /** Runs all work for one group, or for one person, one after the other, so that each frame finds what the frame before it has changed. */
  const inTurnOf = createQueues();
  /** Groups whose last commit is not on the disk yet. The promise resolves when it is. Until then, a crash could undo it. */
  const uncommitted = new Map<GroupId, Promise<void>>();

  function noteUncommitted(groupId: GroupId) {
    const written = store.committed();
    uncommitted.set(groupId, written);
    const end = () => uncommitted.get(groupId) === written && uncommitted.delete(groupId);
    written.then(end, end);
  }

  function noteLeavers(groupId: GroupId, went: readonly Did[]) {
    if (!went.length) return;
    const latest = leavers.get(groupId) ?? new Set();
    for (const did of went) {
      latest.delete(did);
      latest.add(did);
    }
    for (const did of latest) if (latest.size > MAX_FORMER_MEMBERS_REMEMBERED_BY_GATEWAY_PER_GROUP) latest.delete(did);
    cacheEntry(leavers, groupId, latest);
  }

  function judge(
    groupId: GroupId,
    before: LoggedGroup,
    claim: ParsedCommit | null,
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
    cacheEntry(logs, groupId, log);
    return log;
  }

  /** Returns the group's log from memory, after adding commits that other gateways may have stored since. */
  async function logOf(groupId: GroupId, query = store.query): Promise<LoggedGroup> {
    const known = logs.get(groupId) ?? emptyLog;
    const last = await one(
      query<{ seq: number | null }>('SELECT max(seq) AS seq FROM commits WHERE group_id = ?', groupId),
    );
    const seq = last?.seq ?? 0;
    if (seq === known.seq) return known;
    // If the group's log in memory has more commits than the database, the database has lost the last ones, and will give their numbers to
    // new commits. Then the log in memory is wrong, and is read again.
    let log = known.seq && known.seq < seq ? known : await readSnapshot(groupId, query);
    let digits = 0;
    while (log.seq < seq) {
      const rows = await query<CommitRow>(
        `SELECT * FROM commits WHERE group_id = ? AND seq > ? AND seq <= ? ORDER BY seq LIMIT ${MAX_GROUP_COMMITS_PER_ANSWER}`,
        groupId,
        log.seq,
        seq,
      );
      if (!rows.length) break;
      for (const row of rows) {
        log = judge(groupId, log, parseCommit(groupId, row.payload_hex), row).log;
        digits += row.payload_hex.length;
        // Pauses after each part of the group's log, so that other clients are served. Within a transaction it does not pause, because
        // other clients wait for the end of the transaction.
        if (digits < GROUP_LOG_HEX_DIGITS_CHECKED_WITHOUT_PAUSE || query !== store.query) continue;
        digits = 0;
        await nextRound(groupId);
      }
    }
    return remember(groupId, log);
  }

  async function readSnapshot(groupId: GroupId, query: Query): Promise<LoggedGroup> {
    const row = await one(query<{ log: string }>('SELECT log FROM group_logs WHERE group_id = ?', groupId));
    if (!row) return emptyLog;
    const stored: StoredLog = JSON.parse(row.log);
    if (hasOtherLogRules(stored)) return emptyLog;
    const lately = Object.entries(stored.went).filter(
      ([, { seq }]) => seq > stored.seq - MAX_FORMER_MEMBERS_REMEMBERED_BY_GATEWAY_PER_GROUP,
    );
    noteLeavers(
      groupId,
      lately.map(([did]) => did),
    );
    return readStoredLog(stored);
  }

  const toFrame = (groupId: GroupId, { seq, sender, taken_at, payload_hex }: CommitRow): GroupCommit => ({
    group_id: groupId,
    seq,
    term: TERM_FIELD_VALUE_IN_GROUP_COMMITS,
    sender_did: sender,
    payload_hex,
    taken_at,
  });

  /** Handles the frames of one person about groups one after the other, so that a flood of them does not delay other people. */
  const inOrderOfSender =
    (handle: (connection: Connection, data: Fields) => Promise<void>) => (connection: Connection, data: Fields) =>
      inTurnOf(connection.did, () => handle(connection, data));

  const commit: FrameHandlers['GroupCommit'] = inOrderOfSender(async (connection, data) => {
    const { did } = connection;
    const groupId = groupIdOf(data.group_id);
    const payload = readPayload(data.payload_hex);
    const refuse = (reason: GroupRefusal['reason']) =>
      connection.send({ event: 'GROUP_REFUSED', group_id: groupId ?? String(readAsText(data.group_id) ?? ''), reason });
    connection.spend(GROUP_COMMIT_RATE_LIMIT_COST_IN_FRAMES);
    if (!groupId || !payload) return refuse('invalid');
    if (!disk.hasRoomFor('mail') || !allowances.hasRoom(did, payload.length)) return refuse('no room');
    const change = async (query: Query) => {
      const before = await logOf(groupId, query);
      const isIn = (one: LoggedGroup) => membersOf(one).includes(did);
      if (before.seq && !isIn(before) && !getEntry(before.went, did)) return 'no member';
      const claim = parseCommit(groupId, payload);
      const maker = claim && signerOf(claim.signed, claim.proof.identityKey, claim.proof.signature);
      if (!maker) return 'invalid';
      const next = { seq: before.seq + 1, sender: maker, taken_at: now() };
      const { log, verdict } = judge(groupId, before, claim, next);
      // If the group does not exist yet, only the commit that creates it is accepted.
      if (!log.record) return 'invalid';
      // A former member can send a commit that proves that their removal was not allowed. Then they are a member again.
      if (!isIn(before) && !isIn(log)) return 'no member';
      // If the database has lost commits, members hand them in again, even those of other members. If such a commit changes nothing, the
      // log already has it.
      if (maker !== did && log.record === before.record) return;
      // Older apps stop reading a group's log when they find a kind of change that they do not know. So members without the right to make
      // such a change must not be able to add it to the log.
      if (typeof verdict === 'string' && VERSION_NEEDED[claim.change.kind] > 1)
        // If the author has used this commit's number before, the commit has arrived twice, or another device of the author was faster. In
        // both cases the author has the right to make the change, so it is not refused.
        return isNewCommit(before, claim.change, maker, claim.proof.number) ? 'vain' : undefined;
      if (!budgets.hasRoom(groupId, maker, isRemoval(before, log))) return 'too many';
      // If the connection to the database broke while the commit was being stored, this code runs again. Then the commit may already be the
      // last one in the log.
      const last = 'SELECT 1 FROM commits WHERE group_id = ? AND seq = ? AND payload_hex = ?';
      if ((await query(last, groupId, before.seq, payload)).length) return;
      if (isSnapshotDue(log))
        await query(
          'INSERT INTO group_logs VALUES (?, ?) ON CONFLICT (group_id) DO UPDATE SET log = excluded.log',
          groupId,
          JSON.stringify(toStoredLog(log)),
        );
      await query('INSERT INTO commits VALUES (?, ?, ?, ?, ?)', groupId, log.seq, maker, next.taken_at, payload);
      await allowances.note(query, did, payload.length);
      await siblings.announce(query, 'commit', `${groupId} ${log.seq} ${next.taken_at}`);
      noteUncommitted(groupId);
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
    connection.spend((membersOf(log).length * payload.length) / BYTES_COUNTED_AS_EXTRA_FRAME_IN_RATE_LIMIT);
  });

  /**
   * Sends new commits to the members who are connected to this gateway, including earlier ones that they missed. If the database has lost
   * the last commits, it gives their numbers to new ones. So a commit also counts as new if it was accepted after the last one that was
   * sent, even if its number is not higher.
   */
  async function sendNewCommits(groupId: GroupId, seq: number, takenAt: number) {
    const last = lastSent.get(groupId) ?? { seq: seq - 1, at: Number.MAX_SAFE_INTEGER };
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
        if (lastReadableCommit(log, did) < row.seq) continue;
        const connections = sockets().of(did);
        for (const connection of connections) connection.sendText(text);
        sent += connections.size * text.length;
        if (sent < MAX_BYTES_SENT_PER_EVENT_LOOP_ROUND) continue;
        sent = 0;
        await nextRound(groupId);
      }
    }
    // Stores the time of the last commit that was sent, and not the present time. Another gateway may just be storing a commit with a date
    // between the two, which would then never be sent.
    cacheEntry(lastSent, groupId, { seq, at: takenAt });
  }
  const sendInOrder = (groupId: GroupId, seq: number, takenAt: number) =>
    inTurnOf(groupId, () => sendNewCommits(groupId, seq, takenAt)).catch((error) =>
      report('members did not hear of a change', error),
    );

  const newestOf = (groups: readonly GroupId[]) =>
    store.query<Pick<CommitRow, 'seq' | 'taken_at'> & { group_id: GroupId }>(
      `SELECT group_id, seq, taken_at FROM commits JOIN (
         SELECT group_id, max(seq) AS seq FROM commits WHERE group_id IN (SELECT value FROM json_each(?)) GROUP BY group_id
       ) AS newest USING (group_id, seq)`,
      JSON.stringify(groups),
    );

  /**
   * After the database was restored from an older copy, it can lack commits that members have read. This sends the members the latest
   * commit that the database still has. Their apps then notice the loss, and hand in the missing commits again.
   */
  async function sendAfterLoss() {
    const isBehind = ({ group_id, seq }: { group_id: GroupId; seq: number }) =>
      seq < (lastSent.get(group_id)?.seq ?? 0);
    const behind = (await newestOf([...lastSent.keys()])).filter(isBehind);
    const turns = behind.map(({ group_id }) =>
      inTurnOf(group_id, async () => {
        // Checks again whether the database lacks commits that members have read. While this code waited for its turn, members may have
        // handed them in again.
        const [last] = (await newestOf([group_id])).filter(isBehind);
        if (!last) return;
        lastSent.delete(group_id);
        await sendNewCommits(group_id, last.seq, last.taken_at);
      }),
    );
    await Promise.all(turns);
  }

  siblings.hear('commit', (text) => {
    const [groupId, seq, takenAt] = text.split(' ');
    void sendInOrder(groupId as GroupId, Number(seq), Number(takenAt));
  });
  siblings.onGap((since) => {
    // Deletes the logs of all groups from memory, because the database may have lost their last commits and given the same numbers to new
    // ones.
    logs.clear();
    const missed = store.query<Pick<CommitRow, 'seq' | 'taken_at'> & { group_id: GroupId }>(
      'SELECT group_id, seq, taken_at FROM commits WHERE taken_at > ? ORDER BY group_id, seq',
      since - GROUP_COMMIT_VISIBLE_TO_OTHER_GATEWAYS_WITHIN_MS,
    );
    missed.then(
      (rows) => rows.map(({ group_id, seq, taken_at }) => sendInOrder(group_id, seq, taken_at)),
      (error) => report('members did not hear of changes', error),
    );
    sendAfterLoss().catch((error) => report('members did not hear of lost changes', error));
  });

  /**
   * Returns the group's log when its last commit is on the disk. A member must not read a commit before that, because a crash could still
   * undo it.
   */
  const committedLogOf = (groupId: GroupId) =>
    inTurnOf(groupId, async () => {
      await uncommitted.get(groupId);
      return logOf(groupId);
    });

  const sync: FrameHandlers['GroupSync'] = inOrderOfSender(async (connection, { group_id, after_seq, is_short }) => {
    // Requests for the logs of groups wait here, and the networks from which they come take turns. The logs are long, so many requests from
    // one network could otherwise delay everybody else.
    await nextRound(sources.surroundingsOf(connection.did));
    if (!sockets().named(connection.name)) return;
    const groupId = groupIdOf(group_id);
    const latest = groupId ? lastReadableCommit(await committedLogOf(groupId), connection.did) : 0;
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
            Math.min(latest, after + MAX_GROUP_COMMITS_PER_ANSWER),
            is_short === true ? END_SHORT_GROUP_LOG_ANSWER_AFTER_HEX_DIGITS : END_GROUP_LOG_ANSWER_AFTER_HEX_DIGITS,
          )
        : [];
    connection.spend(
      rows.reduce((sum, { payload_hex }) => sum + payload_hex.length, 0) / BYTES_COUNTED_AS_EXTRA_FRAME_IN_RATE_LIMIT,
    );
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
    /** Returns the group's id in its normal form if the person is a member of the group. Otherwise undefined. */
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
