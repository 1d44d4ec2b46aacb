/**
 * Speaks with the gateway about the logs: asks for what is new, reads it, and commits the user's own changes one after the other.
 * Only the leading tab does so; the others hear what it has read.
 */
import { appEventBus } from '../../foundation/appEventBus';
import { normalizeDid } from '../../foundation/did';
import { groupDisplayName } from '../../foundation/displayNames';
import type { GroupId } from '../../foundation/records';
import { translate } from '../../foundation/translate';
import { pauseAfter } from '../../foundation/untilItWorks';
import type { GroupCommit, GroupRefusal, GroupSyncResult } from '../../gateway/wire';
import { hasAnswered } from '../../messaging/contactList';
import { placeRows } from '../../messaging/placeMessages';
import { systemRow } from '../../messaging/systemRow';
import type { GroupChange } from '../../protocol/groups/groupChange';
import { claimOf, encodeCommit } from '../../protocol/groups/groupCommit';
import { committedLink, createInviteLink } from '../../protocol/groups/groupId';
import { isLastWord } from '../../protocol/groups/lastWord';
import { noteOf } from '../../protocol/groups/notes';
import type { Committed, GroupDeps } from '../groupServices';
import { loadTexts } from '../loadTexts';
import { hasLeftElsewhere } from './followLog';
import type { GroupEntries } from './groupEntries';
import {
  type GroupEntry,
  hasGone,
  isActive,
  isUnanswered,
  loggedRecord,
  nextToCommit,
  type OwnChange,
  viewOf,
  withLink,
  withoutUntold,
  withSaid,
} from './groupEntry';
import { type Ahead, isUnchanged, readAhead } from './readAhead';
import { type Applied, type ReadCommit, readOn } from './readOn';

/** So long a change waits for the log before it is offered again. */
const REPEAT_AFTER_MS = 30_000;
const MOST_EARLY = 100;
/** Of a long log, so much is stored at once: each time costs as much as the whole group is large. */
const STORED_AT_ONCE = 4_000;
const DIGITS_AT_ONCE = 4_000_000;
const CHECKED_AT_ONCE = 200_000;
/** Where something else was stored while a long log came in. */
const JUDGED_AT_ONCE = 400;

/** All members hand in what the log lacks. One is enough. */
const TURN_MS = 10;

/** Answers of the gateway that go on from one another, and are not stored yet. */
type Gathered = {
  pages: readonly Promise<ReadCommit[]>[];
  ahead?: Promise<Ahead | undefined>;
  last?: GroupCommit;
  count: number;
  digits: number;
};
const NOTHING: Gathered = { pages: [], count: 0, digits: 0 };

/** The app itself lets in people who show the group's link. */
const isByLink = ({ change }: OwnChange): boolean => change.kind === 'add' && change.byLink === true;

type Listener = (committed: Committed) => void | Promise<void>;
type Deps = Pick<GroupDeps, 'store' | 'services' | 'now'> & { entries: GroupEntries; taken(id: GroupId): void };

export function createLogReader({ store, services, now, entries, taken }: Deps) {
  /** Those whose log was read to its end on this connection. */
  const read = new Set<GroupId>();
  const waiting = new Map<GroupId, (() => void)[]>();
  const asked = new Map<GroupId, number>();
  /** In a row. */
  const failures = new Map<GroupId, number>();
  const sent = new Map<GroupId, { id: string; timer: ReturnType<typeof setTimeout> }>();
  const listeners = new Set<Listener>();
  /** Own changes for which the gateway had no room. */
  const toldOf = new Set<string>();
  /** Commits that came before their predecessors. */
  const early = new Map<GroupId, readonly ReadCommit[]>();
  /** While there are some, the next answer is on its way. */
  const gathered = new Map<GroupId, Gathered>();

  const connected = () => {
    const { session } = services;
    return store.get().isCryptoLeader && session?.gateway.isReady() ? session : null;
  };

  /** The last commit comes once more, to show whether it is still the same. Answers whether more will come. */
  function askFrom(id: GroupId, seq: number): boolean {
    const entry = entries.get(id);
    const session = connected();
    const after = Math.max(0, seq - 1);
    if (!entry || !session || !isActive(entry)) return false;
    if (asked.get(entry.id) === after) return true;
    const isSent = session.gateway.syncGroupCommits(entry.id, after);
    if (isSent) asked.set(entry.id, after);
    return isSent;
  }

  function ask(groupId: GroupId) {
    const id = normalizeDid(groupId);
    if (!gathered.has(id)) askFrom(id, entries.get(id)?.log.seq ?? 0);
  }

  /** Whoever waits for its log goes on. */
  function letGo(id: GroupId) {
    for (const resolve of waiting.get(id) ?? []) resolve();
    waiting.delete(id);
  }

  function isRead(id: GroupId) {
    read.add(id);
    letGo(id);
  }

  /** Who signed each of them, and whether they did. Long ones are read one after the other: the page goes on in between. */
  async function check(id: GroupId, commits: readonly GroupCommit[]): Promise<ReadCommit[]> {
    const checked: ReadCommit[] = [];
    while (checked.length < commits.length) {
      let [end, digits] = [checked.length, 0];
      while (end < commits.length && digits < CHECKED_AT_ONCE) digits += commits[end++]!.payload_hex.length;
      const some = await checkAtOnce(id, commits.slice(checked.length, end));
      if (!some.length) break;
      checked.push(...some);
    }
    return checked;
  }

  async function checkAtOnce(id: GroupId, commits: readonly GroupCommit[]): Promise<ReadCommit[]> {
    const { session } = services;
    const entry = entries.get(id);
    if (!session || !entry || !isActive(entry)) return [];
    const claims = commits.map(({ payload_hex }) => claimOf(id, payload_hex));
    const signed = commits.map(({ sender_did = '' }, i) => {
      const { signed: text = '', proof } = claims[i] ?? {};
      return { text, sender: sender_did, identityKey: proof?.identityKey ?? '', signature: proof?.signature ?? '' };
    });
    const areTrue = await session.crypto.checkCommits(signed);
    return commits.map(({ seq, sender_did = '', taken_at, payload_hex }, i) => {
      const claim = areTrue[i] ? claims[i] : null;
      return {
        seq,
        by: { did: normalizeDid(sender_did), name: claim?.byName },
        at: taken_at ?? now(),
        change: claim?.change,
        number: claim?.proof.number,
        id: claim?.proof.id,
        // What was handed in again was taken at another time.
        top: `${signed[i]!.signature || payload_hex.slice(0, 256)} ${taken_at ?? ''}`,
        payload: payload_hex,
      };
    });
  }

  /** With what came early, in the order of the log. */
  function inOrder(id: GroupId, commits: readonly ReadCommit[], after: number): ReadCommit[] {
    const bySeq = new Map([...(early.get(id) ?? []), ...commits].map((commit) => [commit.seq, commit]));
    return [...bySeq.values()].filter(({ seq }) => seq >= after).sort((a, b) => a.seq - b.seq);
  }

  /** What others did while this device knew the group, at the time at which the gateway took it. */
  function showRows(id: GroupId, applied: readonly Applied[]) {
    const rows = applied.flatMap(({ verdict, own, isNews, commit }) => {
      if (typeof verdict === 'string' || !isNews) return [];
      const texts = [...((!own && verdict.row && [verdict.row]) || []), ...(verdict.more ?? [])];
      return texts.map((text) => ({ threadDid: id, message: systemRow(id, commit.at, text) }));
    });
    if (rows.length) placeRows(store, rows);
  }

  /** Rows tell of nothing that did not happen: somebody else was first, or the user had no say any more, which they read. */
  async function dropVain(id: GroupId, before: GroupEntry, applied: readonly Applied[]) {
    const verdicts = new Map(applied.flatMap(({ verdict, own }) => (own ? [[own.id, verdict] as const] : [])));
    const waits = new Set(entries.get(id)?.due.map((own) => own.id));
    const vain = before.due.filter((own) => !waits.has(own.id) && typeof verdicts.get(own.id) !== 'object');
    const rows = vain.flatMap(({ rowId }) => rowId ?? []);
    if (rows.length) void services.stateSaver.deleteMessages(id, rows);
    const isChosen = (own: OwnChange) => own.change.kind !== 'leave' && !isByLink(own);
    const isLost = vain.some((own) => isChosen(own) && verdicts.get(own.id) !== 'repeat');
    if (!isLost || hasGone(before)) return;
    await loadTexts();
    services.toast(translate('group.changeLost', { name: groupDisplayName(loggedRecord(before)?.name) }));
  }

  /**
   * Removals must not wait behind people who are added: strangers can make this app let them in until it has changed the group too often.
   * These can ask another member.
   */
  async function letOthersPass(id: GroupId, own: OwnChange) {
    const later = isByLink(own) ? [] : [own];
    await entries.update(
      id,
      (entry) => entry && { ...entry, due: [...entry.due.filter((one) => one.id !== own.id), ...later] },
    );
    if (isByLink(own) && own.rowId) void services.stateSaver.deleteMessages(id, [own.rowId]);
    commitDue(id);
  }

  const tell = (committed: Committed) => Promise.all([...listeners].map((listener) => listener(committed)));

  /** Whoever was added has to be invited, even if this page ended between the two. */
  async function tellOwn(id: GroupId) {
    const untold = entries.get(id)?.done ?? [];
    for (const { change, at, seq, id: own } of untold) {
      await tell({ groupId: id, change, by: entries.me(), isOwn: true, at, seq });
      await entries.update(id, (entry) => entry && withoutUntold(entry, own));
    }
  }

  async function take(id: GroupId, answers: Pick<Gathered, 'pages' | 'ahead'>, latest?: number) {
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
        // Of a long log the rest is asked for once more.
        const commits = ahead ? fresh : fresh.slice(0, JUDGED_AT_ONCE);
        const reading = readOn(ahead?.entry ?? entry, { commits, latest }, entries.me(), now());
        applied = [...(ahead?.applied ?? []), ...reading.applied];
        state = reading.state;
        before = entry;
        return reading.entry;
      },
      fresh,
    );
    showRows(id, applied);
    dropVain(id, before, applied).catch(report);
    const entry = entries.get(id);
    if (entry?.split && !before.split)
      appEventBus.emit('group:forked', { groupId: id, term: 1, seqNum: entry.split.seq });
    const last = entry?.log.seq ?? 0;
    // A gateway that was put back numbers its commits anew.
    const left = last < before.log.seq ? [] : inOrder(id, fresh, last + 1);
    early.set(id, left.slice(0, MOST_EARLY));
    if (left[0]?.seq === last + 1) takeOrAskAgain(id, { pages: [] });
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

  /** What could not be stored is asked for once more: mail may wait for it. */
  function takeOrAskAgain(id: GroupId, came: Pick<Gathered, 'pages' | 'ahead'>, latest?: number) {
    const failed = (error: unknown) => {
      console.warn('[Groups] log not read, asking again', error);
      const count = (failures.get(id) ?? 0) + 1;
      failures.set(id, count);
      setTimeout(() => {
        asked.delete(id);
        ask(id);
      }, pauseAfter(count));
    };
    take(id, came, latest).then(() => failures.delete(id), failed);
  }

  /**
   * An answer of a long log waits for those that follow, which are asked for at once. One that does not go on from what is here is
   * taken alone: the log may be another one by now.
   */
  function gather(id: GroupId, commits: readonly GroupCommit[], latest: number) {
    const former = gathered.get(id) ?? NOTHING;
    gathered.delete(id);
    const [first, last] = [commits[0], commits.at(-1)];
    const goesOn = former.last
      ? first?.seq === former.last.seq &&
        first.payload_hex === former.last.payload_hex &&
        first.taken_at === former.last.taken_at
      : first !== undefined && first.seq <= (entries.get(id)?.log.seq ?? 0) + 1;
    const { pages, ahead, count, digits } = goesOn ? former : NOTHING;
    const page = check(id, commits);
    // Whoever takes it sees the failure; it may be dropped before.
    page.catch(() => {});
    const all: Gathered = {
      pages: [...pages, page],
      ahead,
      last,
      count: count + commits.length,
      digits: commits.reduce((sum, { payload_hex }) => sum + payload_hex.length, digits),
    };
    const isLong = all.count >= STORED_AT_ONCE || all.digits >= DIGITS_AT_ONCE;
    const hasMore = last !== undefined && last.seq < latest && last !== first;
    if (!goesOn || !hasMore || isLong || !askFrom(id, last.seq)) return takeOrAskAgain(id, all, latest);
    gathered.set(id, { ...all, ahead: judge(id, { commits: page, latest }, ahead).catch(() => undefined) });
  }

  /** Each answer as soon as it is checked: all together would hold up the page. */
  async function judge(
    id: GroupId,
    { commits, latest }: { commits: Promise<ReadCommit[]>; latest: number },
    ahead?: Gathered['ahead'],
  ) {
    const base = entries.get(id);
    const former = ahead ? await ahead : base && { base, entry: base, applied: [] };
    return former && readAhead(former, { commits: await commits, latest }, entries.me(), now());
  }

  /** Whoever is removed knows the link that counts as they go, which others may have made or revoked since the user chose. */
  async function withPresentLink(id: GroupId, change: GroupChange): Promise<GroupChange> {
    const present = entries.get(id)?.log.record?.link;
    if (change.kind !== 'kick' || Boolean(change.link) === Boolean(present)) return change;
    const link = present && createInviteLink(entries.me(), present.expiresAt, now());
    if (link) await entries.update(id, (entry) => entry && withLink(entry, link));
    return { ...change, link: link && committedLink(link) };
  }

  /** What the log lacks, then the oldest of the own changes; the next one follows when the log has it. */
  function commitDue(id: GroupId) {
    const entry = entries.get(id);
    const next = entry && nextToCommit(entry, entries.me());
    const session = connected();
    const last = sent.get(id);
    const record = entry && viewOf(entry, entries.me());
    // Whoever leaves names all members, and may not have read the log to its end.
    if (!next || !record || !session || !entry.isWhole || !read.has(id) || last?.id === next.id) return;
    if (!entry.due.length && !hasAnswered(store.get(), id)) return;
    if (!('by' in next) && isLastWord(next.change) && next.change.known === undefined) {
      const isSaid = entries.update(id, (stored) => stored && withSaid(stored, next.id));
      return void isSaid.then(() => commitDue(id)).catch(report);
    }
    clearTimeout(last?.timer);
    const timer = setTimeout(() => {
      sent.delete(id);
      ask(id);
      commitDue(id);
    }, REPEAT_AFTER_MS);
    sent.set(id, { id: next.id, timer });
    const submit = (payload: string) => session.gateway.submitGroupCommit(id, entry.epoch, payload);
    if ('by' in next && next.by !== entries.me()) {
      const isStillNext = () => nextToCommit(entries.get(id) ?? entry, entries.me())?.id === next.id;
      const turn = Math.random() * record.members.length * TURN_MS;
      const handIn = async () => {
        const payload = connected() && isStillNext() && (await entries.payloadOf(id, next));
        if (payload) submit(payload);
      };
      return void setTimeout(() => handIn().catch(report), turn);
    }
    const number = (noteOf(entry.log.numbers, entries.me()) ?? 0) + 1;
    const proof = { id: next.id, number, identityKey: session.crypto.ed25519Hex };
    const byName = next.byName ?? store.get().myIdentity?.nickname ?? '';
    withPresentLink(id, next.change)
      .then((change) => encodeCommit({ groupId: id, byName, change, proof }, session.crypto.signCommit))
      .then(submit)
      .catch(report);
  }

  function forgetConnection() {
    read.clear();
    asked.clear();
    early.clear();
    gathered.clear();
    for (const { timer } of sent.values()) clearTimeout(timer);
    sent.clear();
  }

  return {
    ask,
    commitDue,
    forgetConnection,
    isRead,
    letGo,
    hasRead: (id: GroupId) => read.has(id),
    allRead: (): GroupId[] => [...read],
    /** A group begun anew is read anew. */
    unread: (id: GroupId) => void read.delete(id),

    takeCommit(commit: GroupCommit) {
      const id = normalizeDid(commit.group_id);
      // A gateway that has lost the last ones numbers them anew: its log is another one from there on.
      if (commit.seq < (entries.get(id)?.log.seq ?? 0)) ask(id);
      else takeOrAskAgain(id, { pages: [check(id, [commit])] });
    },
    takeSync({ group_id, commits, latest_seq }: GroupSyncResult) {
      const id = normalizeDid(group_id);
      asked.delete(id);
      gather(id, commits, latest_seq);
    },

    afterLogin() {
      forgetConnection();
      // Strangers can put the user into any number of groups.
      for (const entry of [...entries.all()].sort((a, b) => Number(isUnanswered(a)) - Number(isUnanswered(b)))) {
        ask(entry.id);
        void tellOwn(entry.id).catch(report);
      }
    },

    /** The change is offered again every 30 s. The user hears once why it waits. */
    async takeRefusal({ group_id, reason }: GroupRefusal) {
      const id = normalizeDid(group_id);
      const own = entries.get(id)?.due[0];
      if (reason !== 'no room' && reason !== 'too many') return ask(id);
      if (!own || toldOf.has(own.id)) return;
      toldOf.add(own.id);
      if (reason === 'too many' && own.change.kind === 'add') await letOthersPass(id, own);
      if (isByLink(own)) return;
      await loadTexts();
      services.toast(translate(reason === 'no room' ? 'group.gatewayFull' : 'group.changedTooOften'));
    },

    /** Resolves with the next answer that ends the log. */
    nextReading: (id: GroupId): Promise<void> =>
      new Promise((resolve) => waiting.set(id, [...(waiting.get(id) ?? []), resolve])),

    onCommitted(listener: Listener) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
  };
}
