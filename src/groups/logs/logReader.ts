/**
 * Requests new commits of the groups' logs, reads them, and sends the user's own changes one after the other. Only the leading tab does
 * this, and tells the other tabs what it has read.
 */
import { appEventBus } from '../../foundation/appEventBus';
import { normalizeDid } from '../../foundation/did';
import type { GroupId } from '../../foundation/records';
import { retryDelayMs } from '../../foundation/retryUntilDone';
import type { GroupCommit, GroupSyncResult } from '../../gateway/wire';
import { noticeIdOf } from '../../messaging/absences';
import { messagesOf } from '../../messaging/conversations';
import { placeRows } from '../../messaging/placeMessages';
import { systemRow } from '../../messaging/systemRow';
import type { Committed, GroupDeps } from '../groupServices';
import { createCommitCheck } from './checkCommits';
import { hasLeftElsewhere } from './followLog';
import type { GroupEntries } from './groupEntries';
import { isActive, isUnanswered, withoutUntold } from './groupEntry';
import { createLogRequests } from './logRequests';
import { createOwnChanges } from './ownChanges';
import { type Ahead, isUnchanged, readAhead } from './readAhead';
import { type Applied, type ReadCommit, readOn } from './readOn';

/** How many commits may wait for earlier ones that have not arrived yet. */
const MAX_GROUP_COMMITS_WAITING_FOR_EARLIER_ONES = 100;
/** A long log is stored in parts of this size. Smaller parts would be slower, because each write contains the whole group. */
const COMMITS_LOADED_BEFORE_WRITING_GROUP_LOG_TO_DISK = 4_000;
const HEX_DIGITS_LOADED_BEFORE_WRITING_GROUP_LOG_TO_DISK = 4_000_000;
/**
 * If the stored group has changed while a long log was loading, the log's commits have to be applied again, inside of a database
 * transaction. Each transaction applies at most this many, so that it does not take too long.
 */
const MAX_NEW_GROUP_COMMITS_REAPPLIED_PER_DATABASE_TRANSACTION = 400;

/** Consecutive parts of a group's log that have arrived but are not stored yet. */
type CollectedParts = {
  pages: readonly Promise<ReadCommit[]>[];
  ahead?: Promise<Ahead | undefined>;
  last?: GroupCommit;
  count: number;
  digits: number;
};
const NO_COLLECTED_PARTS: CollectedParts = { pages: [], count: 0, digits: 0 };

type Listener = (committed: Committed) => void | Promise<void>;
type Deps = Pick<GroupDeps, 'store' | 'services' | 'now'> & { entries: GroupEntries; taken(id: GroupId): void };

export function createLogReader({ store, services, now, entries, taken }: Deps) {
  /** Groups whose logs were read to their end on this connection. */
  const read = new Set<GroupId>();
  const waiting = new Map<GroupId, (() => void)[]>();
  /** For each group, how many attempts to read its log have failed in a row. */
  const failures = new Map<GroupId, number>();
  const listeners = new Set<Listener>();
  /** Commits that arrived out of order, before the ones that precede them in the group's log. */
  const early = new Map<GroupId, readonly ReadCommit[]>();
  /** The parts that have arrived of logs that are still loading. For each group in this list, the next part was already requested. */
  const gathered = new Map<GroupId, CollectedParts>();

  const connected = () => {
    const { session } = services;
    return store.get().isCryptoLeader && session?.gateway.isReady() ? session : null;
  };

  const questions = createLogRequests({ entries, connected });
  function ask(groupId: GroupId) {
    const id = normalizeDid(groupId);
    if (!gathered.has(id)) questions.askFrom(id, entries.get(id)?.log.seq ?? 0);
  }

  const { commitDue, cleanUpIneffective, ...changes } = createOwnChanges({
    ...{ store, services, now, entries, connected, ask },
    hasRead: (id) => read.has(id),
  });
  const checkCommits = createCommitCheck({ services, now });
  const check = (id: GroupId, commits: readonly GroupCommit[]) =>
    checkCommits(id, commits, () => {
      const entry = entries.get(id);
      return entry !== undefined && isActive(entry);
    });

  /** Resolves all promises that wait until this group's log was read. */
  function releaseWaiting(id: GroupId) {
    for (const resolve of waiting.get(id) ?? []) resolve();
    waiting.delete(id);
  }

  function isRead(id: GroupId) {
    read.add(id);
    releaseWaiting(id);
  }

  /** The new commits together with those that arrived too early, in the order of the group's log. */
  function inOrder(id: GroupId, commits: readonly ReadCommit[], after: number): ReadCommit[] {
    const bySeq = new Map([...(early.get(id) ?? []), ...commits].map((commit) => [commit.seq, commit]));
    return [...bySeq.values()].filter(({ seq }) => seq >= after).sort((a, b) => a.seq - b.seq);
  }

  /**
   * Shows notices in the chat about what other members have changed. Each notice is dated by when the gateway accepted the commit. There
   * are none about changes from before this device knew the group.
   */
  function showRows(id: GroupId, applied: readonly Applied[]) {
    const thread = messagesOf(store.get().conversations, id);
    const rows = applied.flatMap(({ verdict, own, isNews, commit }) => {
      if (typeof verdict === 'string' || !isNews) return [];
      const texts = [...((!own && verdict.row && [verdict.row]) || []), ...(verdict.more ?? [])];
      return texts.map((text) => ({ threadDid: id, message: systemRow(id, noticeIdOf(thread, commit.at), text) }));
    });
    if (rows.length) placeRows(store, rows);
  }

  const tell = (committed: Committed) => Promise.all([...listeners].map((listener) => listener(committed)));

  /**
   * Reports the user's own commits to the listeners, and repeats that after a restart until it has worked once. So people whom the user
   * added are invited even if the page was closed in between.
   */
  async function tellOwn(id: GroupId) {
    const untold = entries.get(id)?.done ?? [];
    for (const { change, at, seq, id: own } of untold) {
      await tell({ groupId: id, change, by: entries.me(), isOwn: true, at, seq });
      await entries.update(id, (entry) => entry && withoutUntold(entry, own));
    }
  }

  async function take(id: GroupId, answers: Pick<CollectedParts, 'pages' | 'ahead'>, latest?: number) {
    const came = (await Promise.all(answers.pages)).flat();
    const judged = await answers.ahead;
    const known = entries.get(id);
    if (!known || !isActive(known) || !services.session) return;
    const fresh = inOrder(id, came, known.log.seq);
    let applied: Applied[] = [];
    let state = 'unknown';
    let before = known;
    await entries.update(
      id,
      (entry) => {
        if (!entry || !isActive(entry)) return entry;
        const ahead = judged && isUnchanged(judged.base, entry) ? judged : undefined;
        // Only apply a part of a long log in this transaction. The rest is requested again.
        const commits = ahead ? fresh : fresh.slice(0, MAX_NEW_GROUP_COMMITS_REAPPLIED_PER_DATABASE_TRANSACTION);
        const reading = readOn(ahead?.entry ?? entry, { commits, latest }, entries.me(), now());
        applied = [...(ahead?.applied ?? []), ...reading.applied];
        state = reading.state;
        before = entry;
        return reading.entry;
      },
      fresh,
    );
    showRows(id, applied);
    cleanUpIneffective(id, before, applied).catch(report);
    const entry = entries.get(id);
    if (entry?.split && !before.split)
      appEventBus.emit('group:forked', { groupId: id, term: 1, seqNum: entry.split.seq });
    const last = entry?.log.seq ?? 0;
    // If the group's log has become shorter, the gateway was restored and assigns the commit numbers anew. So drop the commits that still
    // wait for earlier ones.
    const left = last < before.log.seq ? [] : inOrder(id, fresh, last + 1);
    early.set(id, left.slice(0, MAX_GROUP_COMMITS_WAITING_FOR_EARLIER_ONES));
    if (state === 'stopped') {
      read.delete(id);
      releaseWaiting(id);
    } else if (left[0]?.seq === last + 1) takeOrAskAgain(id, { pages: [] });
    if (state === 'more' || (entry && hasLeftElsewhere(entry, entries.me()))) ask(id);
    if (state === 'read') isRead(id);
    taken(id);
    commitDue(id);
    for (const { verdict, own, isNews, commit } of applied)
      if (isNews && !own && typeof verdict !== 'string')
        await tell({
          groupId: id,
          change: commit.change!,
          by: commit.by.did,
          isOwn: false,
          at: commit.at,
          seq: commit.seq,
        });
    await tellOwn(id);
  }

  const report = (error: unknown) => console.error('[Groups] log not read', error);

  /** Applies and stores the commits. If that fails, requests them again after a pause, because messages may be waiting for this log. */
  function takeOrAskAgain(id: GroupId, came: Pick<CollectedParts, 'pages' | 'ahead'>, latest?: number) {
    const failed = (error: unknown) => {
      console.warn('[Groups] log not read, asking again', error);
      const count = (failures.get(id) ?? 0) + 1;
      failures.set(id, count);
      setTimeout(() => {
        questions.end(id);
        ask(id);
      }, retryDelayMs(count));
    };
    take(id, came, latest).then(() => failures.delete(id), failed);
  }

  /**
   * Collects the parts of a long log, and requests the next part at once. If a part does not continue the collected ones, the gateway may
   * have another log by now, so this part is handled alone.
   */
  function gather(id: GroupId, commits: readonly GroupCommit[], latest: number) {
    const former = gathered.get(id) ?? NO_COLLECTED_PARTS;
    gathered.delete(id);
    const [first, last] = [commits[0], commits.at(-1)];
    const goesOn = former.last
      ? first?.seq === former.last.seq &&
        first.payload_hex === former.last.payload_hex &&
        first.taken_at === former.last.taken_at
      : first !== undefined && first.seq <= (entries.get(id)?.log.seq ?? 0) + 1;
    const { pages, ahead, count, digits } = goesOn ? former : NO_COLLECTED_PARTS;
    const page = check(id, commits);
    // Errors are handled where this promise is awaited. If this part of the group's log is dropped before that, the browser must not
    // report an unhandled error.
    page.catch(() => {});
    const all: CollectedParts = {
      pages: [...pages, page],
      ahead,
      last,
      count: count + commits.length,
      digits: commits.reduce((sum, { payload_hex }) => sum + payload_hex.length, digits),
    };
    const isLong =
      all.count >= COMMITS_LOADED_BEFORE_WRITING_GROUP_LOG_TO_DISK ||
      all.digits >= HEX_DIGITS_LOADED_BEFORE_WRITING_GROUP_LOG_TO_DISK;
    const hasMore = last !== undefined && last.seq < latest && last !== first;
    if (!goesOn || !hasMore || isLong || !questions.askFrom(id, last.seq)) return takeOrAskAgain(id, all, latest);
    gathered.set(id, { ...all, ahead: judge(id, { commits: page, latest }, ahead).catch(() => undefined) });
  }

  /**
   * Applies each part of a long log in memory as soon as its signatures are checked. Applying all parts in one step would freeze the page.
   */
  async function judge(
    id: GroupId,
    { commits, latest }: { commits: Promise<ReadCommit[]>; latest: number },
    ahead?: CollectedParts['ahead'],
  ) {
    const base = entries.get(id);
    const former = ahead ? await ahead : base && { base, entry: base, applied: [] };
    return former && readAhead(former, { commits: await commits, latest }, entries.me(), now());
  }

  function forgetConnection() {
    read.clear();
    questions.forgetConnection();
    changes.forgetConnection();
    early.clear();
    gathered.clear();
  }

  return {
    ask,
    commitDue,
    takeRefusal: changes.takeRefusal,
    forgetConnection,
    isRead,
    releaseWaiting,
    hasRead: (id: GroupId) => read.has(id),
    allRead: (): GroupId[] => [...read],
    /** Call this when this device begins to store a group anew. The group's log then counts as not read yet. */
    unread: (id: GroupId) => void read.delete(id),

    takeCommit(commit: GroupCommit) {
      const id = normalizeDid(commit.group_id);
      // This device already has a later commit. So the gateway has lost commits and assigns their numbers anew, and the group's log has
      // to be read again.
      if (commit.seq < (entries.get(id)?.log.seq ?? 0)) ask(id);
      else takeOrAskAgain(id, { pages: [check(id, [commit])] });
    },
    takeSync({ group_id, commits, latest_seq }: GroupSyncResult) {
      const id = normalizeDid(group_id);
      questions.end(id);
      gather(id, commits, latest_seq);
    },

    afterLogin() {
      forgetConnection();
      // The logs of groups to which strangers have added the user are requested after all others, because there can be any number of them.
      for (const entry of [...entries.all()].sort((a, b) => Number(isUnanswered(a)) - Number(isUnanswered(b)))) {
        ask(entry.id);
        void tellOwn(entry.id).catch(report);
      }
    },

    /** Resolves when this device reaches the end of the group's log the next time, or stops reading it. */
    nextReading: (id: GroupId): Promise<void> =>
      new Promise((resolve) => waiting.set(id, [...(waiting.get(id) ?? []), resolve])),

    onCommitted(listener: Listener) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
  };
}
