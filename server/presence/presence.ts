/**
 * Decides who sees whether a person is online. Only people whom this person allows see anything. In the mode "mutual", they see it exactly,
 * if they allow the person to see them, too. In the mode "fuzzy", they see a rough time, and never that the person is online now. In the
 * mode "hidden", nobody sees anything. What each connected person sees of others is kept in memory (`sights`), so requests for it need no
 * database query. When people connect, disconnect, or change who may see them, the gateway collects these changes for a moment. Then it
 * asks the database once how all these people appear to those who are connected to it. To other gateways, it only sends the DIDs of these
 * people.
 */
import { getHeapStatistics } from 'node:v8';
import { createQueues } from '../../src/foundation/queues';
import type { Did, PresenceMode } from '../../src/foundation/records';
import type { Chores } from '../chores';
import type { Connection, FrameHandlers } from '../connection';
import { personDid } from '../credentials';
import { cutHeaviest } from '../cutHeaviest';
import type { Disk } from '../disk';
import { createFairQueue } from '../fairQueue';
import { createRounds, type Rounds } from '../rounds';
import type { Siblings } from '../siblings';
import type { Sockets } from '../sockets';
import type { Sources } from '../sources';
import type { Store } from '../store/store';
import { storedLimits } from '../storedLimits';
import { createArrivals } from './arrivals';
import { createLists } from './lists';
import { createSights, type Person, type Told } from './sights';

/**
 * A frame about presence can cause much work, and then counts as several frames for the client's rate limit. These constants say how much
 * work counts as one frame.
 */
const PRESENCE_PERMISSION_CHANGES_PER_FRAME_CHARGED_TO_CLIENT = 50;
const PRESENCE_CHANGE_RECIPIENTS_PER_FRAME_CHARGED_TO_CLIENT = 10;
const TRANSFERRED_PRESENCE_ENTRIES_PER_FRAME_CHARGED_TO_CLIENT = 200;
/**
 * How many people one database query may be about, and roughly how many rows it may return. If these people have thousands of friends, the
 * next query is about fewer people.
 */
const MAX_PEOPLE_PER_PRESENCE_DATABASE_QUERY = 50;
const TARGET_ROWS_PER_PRESENCE_DATABASE_QUERY = 10_000;
/**
 * For each connected person, the gateway keeps a list of the people whose presence they can see. All these lists together may use a quarter
 * of the memory. One entry uses this many bytes.
 */
const MEMORY_PER_PRESENCE_LIST_ENTRY_BYTES = 150;
const MAX_PRESENCE_LIST_ENTRIES_IN_MEMORY =
  getHeapStatistics().heap_size_limit / 4 / MEMORY_PER_PRESENCE_LIST_ENTRY_BYTES;
/** One update of presence handles at most this many people who have connected, disconnected, or changed who may see them online. */
const MAX_PEOPLE_WITH_CHANGED_PRESENCE_PROCESSED_AT_ONCE = 25;
/**
 * When other gateways report that people came or went, this gateway waits this long for further reports, and then handles all of them
 * together.
 */
const BATCH_PRESENCE_REPORTS_OF_OTHER_GATEWAYS_FOR_MS = 100;
/**
 * After an outage of the database, the gateway waits this long before it reads who is online. Meanwhile, the other gateways store who is
 * connected to them.
 */
const PRESENCE_READ_DELAY_AFTER_DATABASE_OUTAGE_MS = 1_000;
const STORE_LAST_SEEN_INTERVAL_MS = 900_000;
const MAX_LAST_SEEN_TIMES_PER_DATABASE_WRITE = 200;
/**
 * For how many people the lists of friends are written at the same time. These are few, because when everybody reconnects at the same
 * moment, the database also needs time for messages.
 */
const MAX_PARALLEL_PRESENCE_LIST_WRITES = 3;
const PRESENCE_MODES: readonly unknown[] = ['mutual', 'fuzzy', 'hidden'] satisfies PresenceMode[];

/** What has changed about a person's presence since the gateway last told others about it. */
type Change = {
  /** True if the person has connected to this gateway or disconnected from it, or has changed here who may see them online. */
  isOurs: boolean;
  /**
   * Another gateway has reported that the person has connected, disconnected, or changed who may see them online. Also true if that gateway
   * has ended, or if the person disconnected while their list of friends was being written.
   */
  isHeard: boolean;
  /**
   * True if some people are perhaps no longer allowed to see whether this person is online: the person has removed them, or has changed the
   * mode.
   */
  isNarrower: boolean;
  /** True if the person has just gone offline: the last connection that made them visible has ended. */
  hasLeft: boolean;
  /** True if the gateway has to look up again whose presence this person can see. */
  looks: boolean;
};
const NO_CHANGE: Change = { isOurs: false, isHeard: false, isNarrower: false, hasLeft: false, looks: false };

type Deps = {
  store: Store;
  siblings: Siblings;
  disk: Disk;
  sources: Sources;
  nextRound: Rounds;
  chores: Chores;
  sockets(): Sockets;
  now(): number;
  random(): number;
  report(event: string, error: unknown): void;
};

export function createPresence(deps: Deps) {
  const { siblings, sources, chores, sockets, now, report } = deps;
  const lists = createLists(deps);
  const sights = createSights({
    now,
    tell(viewer, event, did) {
      for (const connection of sockets().of(viewer)) connection.send({ event, did });
    },
  });
  const { people, enter } = sights;
  const arrivals = createArrivals(deps);
  const inTurnOf = createQueues();
  /**
   * Pauses between queries. When thousands of people come or go at the same moment, the queries about them are divided, and other clients
   * are served in between.
   */
  const nextPiece = createRounds();
  let askedAtOnce = MAX_PEOPLE_PER_PRESENCE_DATABASE_QUERY;

  /**
   * Asks the database about many people, in several queries. `ask` makes the query for some of them, and returns how many rows it got. The
   * more rows it got, the fewer people are in the next query.
   */
  async function askAbout(dids: readonly Did[], ask: (piece: Did[]) => Promise<number>) {
    const rest = [...dids];
    while (rest.length) {
      const piece = rest.splice(0, askedAtOnce);
      await nextPiece('');
      const each = (await ask(piece)) / piece.length;
      askedAtOnce = Math.ceil(
        TARGET_ROWS_PER_PRESENCE_DATABASE_QUERY /
          Math.max(each, TARGET_ROWS_PER_PRESENCE_DATABASE_QUERY / MAX_PEOPLE_PER_PRESENCE_DATABASE_QUERY),
      );
    }
  }
  const changes = new Map<Did, Change>();
  /**
   * The order in which the people in `changes` are handled. IP networks take turns: if thousands of people in one network connect and
   * disconnect all the time, people in other networks must not wait for them.
   */
  const changed = createFairQueue<Did>();

  function note(did: Did, what: Partial<Change>) {
    if (!changes.has(did)) changed.add(sources.surroundingsOf(did), did);
    const change = { ...(changes.get(did) ?? NO_CHANGE) };
    for (const key of Object.keys(NO_CHANGE) as (keyof Change)[]) change[key] ||= what[key] ?? false;
    changes.set(did, change);
  }

  let lastRound: Promise<unknown> = Promise.resolve();
  let nextRound: Promise<Told> | undefined;

  function takeChanges(): Map<Did, Change> {
    const taken = new Map<Did, Change>();
    while (taken.size < MAX_PEOPLE_WITH_CHANGED_PRESENCE_PROCESSED_AT_ONCE && !changed.isEmpty()) {
      const did = changed.take()!;
      taken.set(did, changes.get(did)!);
      changes.delete(did);
    }
    return taken;
  }

  async function runRound(): Promise<Told> {
    // Waits until the end of this round of the event loop, so that all people who connect or disconnect in it are handled together.
    await new Promise(setImmediate);
    nextRound = undefined;
    const current = takeChanges();
    try {
      return await catchUp(current);
    } catch (error) {
      // These changes of presence could not be stored or sent to others, so note them again for the next attempt.
      for (const [did, change] of current) note(did, change);
      throw error;
    }
  }

  async function catchUp(current: ReadonlyMap<Did, Change>): Promise<Told> {
    const told: Told = new Map();
    const those = (which: (change: Change, did: Did) => boolean) =>
      [...current].flatMap(([did, change]) => (which(change, did) ? did : []));
    const ours = those(({ isOurs }) => isOurs);
    const left = those(({ hasLeft }) => hasLeft);
    if (left.length) await lists.noteSeen(left);
    if (ours.length && siblings.own) {
      await storeConnected(ours);
      siblings.tell('presence', ours.map((did) => (current.get(did)!.isNarrower ? `-${did}` : did)).join(' '));
    }

    const isSeenByFriends = new Set<Did>();
    const looking = those(({ looks }) => looks);
    await askAbout(looking, async (dids) => {
      const seen = await lists.seenBy(dids);
      for (const [did, friends] of sights.lookAround(dids, seen)) {
        const person = people.get(did);
        const { isOurs, isNarrower } = current.get(did)!;
        if (!isOurs || !person?.shown.size || person.mode === 'fuzzy') continue;
        // In the mode "mutual", two friends always see each other's presence. So the friends whose presence this person sees also see that
        // of this person, and no further query is needed.
        isSeenByFriends.add(did);
        sights.showTo(friends, did, told);
        if (isNarrower) sights.hide(did, friends, told);
      }
      return seen.fuzzy.length + seen.friends.length;
    });

    const hasNewList = ({ isHeard, isOurs, looks }: Change, did: Did) =>
      isHeard || (isOurs && looks && !isSeenByFriends.has(did));
    const old = those((change, did) => change.isOurs && !isSeenByFriends.has(did) && !hasNewList(change, did));
    for (const [dids, isOld] of [[old, true] as const, [those(hasNewList), false] as const])
      await askAbout(dids, async (piece) => {
        const viewersOf = new Map(piece.map((did) => [did, new Set<Did>()]));
        const rows = await lists.viewersOf(piece, isOld);
        for (const row of rows) {
          viewersOf.get(row.did)!.add(row.viewer);
          sights.appear(row, told);
        }
        for (const [did, viewers] of viewersOf) if (current.get(did)!.isNarrower) sights.hide(did, viewers, told);
        return rows.length;
      });
    return told;
  }

  const storeConnected = (dids: readonly Did[]) =>
    lists.storeConnected(
      dids.flatMap((did) => (people.has(did) ? [[did, people.get(did)!.shown.size > 0] as const] : [])),
      dids.filter((did) => !people.has(did)),
    );

  function runNextRound() {
    if (!nextRound) {
      nextRound = lastRound.then(runRound, runRound);
      lastRound = nextRound;
    }
    return nextRound;
  }
  /**
   * Resolves when others see this person as they are now: online, offline or hidden. Without a DID, waits until this is true for everybody.
   */
  async function whenShownToOthers(did?: Did): Promise<Told> {
    for (;;) {
      const told = await runNextRound();
      if (did ? !changes.has(did) : !changes.size) return told;
    }
  }
  let areRoundsRunning = false;
  async function runRounds() {
    if (areRoundsRunning) return;
    areRoundsRunning = true;
    try {
      do await runNextRound();
      while (changes.size);
    } catch (error) {
      report('some do not see who is there', error);
    }
    areRoundsRunning = false;
  }

  async function write(
    connection: Connection,
    mode: PresenceMode,
    allowed: ReadonlySet<Did>,
    friends: ReadonlySet<Did>,
  ) {
    const { did } = connection;
    const change = await lists.compare(did, mode, allowed, friends);
    const { visible, others, isNarrower } = change;
    const changes = [visible, others].reduce((sum, { gone, added }) => sum + gone.length + added.length, 0);
    connection.spend(
      changes / PRESENCE_PERMISSION_CHANGES_PER_FRAME_CHARGED_TO_CLIENT +
        (allowed.size + friends.size) / TRANSFERRED_PRESENCE_ENTRIES_PER_FRAME_CHARGED_TO_CLIENT,
    );
    await lists.write(did, mode, change);
    // False if the person has disconnected while their list of friends was being written.
    const isHere = sockets().named(connection.name) !== undefined;
    const isLate = mode === 'fuzzy' && !people.get(did)?.shown.size && arrivals.add(connection, change.lastSeen);
    if (!isHere) arrivals.left(connection);
    note(did, { isOurs: true, isNarrower, isHeard: !isHere, looks: isHere });
    if (!isHere) return;
    const person = enter(did);
    person.mode = mode;
    if (isLate) return;
    for (const one of [connection, ...arrivals.end(did)]) person.shown.add(one);
  }

  function follow(person: Person, work: Promise<void>): Promise<void> {
    const end = () => {
      if (person.work === work) person.work = undefined;
    };
    person.work = work;
    work.then(end, end);
    return work;
  }

  const waitingWrites = createFairQueue<() => void>();
  let freeSlots = MAX_PARALLEL_PRESENCE_LIST_WRITES;
  /**
   * Runs `work`, which writes a person's list of friends, but only for a few people at the same time. IP networks take turns, because
   * thousands of accounts in one network may have long lists, and everybody who connects has to wait until their own list is written.
   */
  async function withWriteSlot(did: Did, work: () => Promise<void>) {
    if (freeSlots) freeSlots--;
    else await new Promise<void>((resolve) => waitingWrites.add(sources.surroundingsOf(did), resolve));
    try {
      await work();
    } finally {
      const next = waitingWrites.take();
      if (next) next();
      else freeSlots++;
    }
  }

  const set: FrameHandlers['Presence'] = (connection, { mode, allow, friends }) => {
    if (!PRESENCE_MODES.includes(mode)) return;
    const { did } = connection;
    const read = (list: unknown, besides: ReadonlySet<Did>) => {
      const entries = Array.isArray(list) ? list.slice(0, storedLimits.visible.most) : [];
      return new Set(
        entries.map(personDid).filter((one) => one !== undefined && one !== did && !besides.has(one)) as Did[],
      );
    };
    const allowed = read(mode === 'hidden' ? [] : allow, new Set());
    const others = read(friends, allowed);
    // Only a few people's lists of friends are written at the same time. Each person's own changes are written one after the other, so that
    // somebody who changes their list again and again does not keep all others waiting.
    const written = inTurnOf(did, () =>
      withWriteSlot(did, () => write(connection, mode as PresenceMode, allowed, others)),
    );
    const count = async () =>
      void connection.spend(
        ((await whenShownToOthers(did)).get(did) ?? 0) / PRESENCE_CHANGE_RECIPIENTS_PER_FRAME_CHARGED_TO_CLIENT,
      );
    follow(enter(did), written.then(count));
    return written;
  };

  function answer(connection: Connection) {
    const { text, length } = sights.listFor(connection.did);
    connection.spend(length / TRANSFERRED_PRESENCE_ENTRIES_PER_FRAME_CHARGED_TO_CLIENT);
    connection.sendText(text);
  }

  const list: FrameHandlers['ListOnline'] = (connection) => {
    const { did } = connection;
    const person = enter(did);
    if (!person.sees && !person.work) {
      note(did, { isOurs: true, looks: true });
      follow(
        person,
        whenShownToOthers(did).then(() => {}),
      );
    }
    return person.work ? person.work.then(() => answer(connection)) : answer(connection);
  };

  let isCollecting = false;
  siblings.hear('presence', (text) => {
    if (!isCollecting)
      setTimeout(() => {
        isCollecting = false;
        runRounds();
      }, BATCH_PRESENCE_REPORTS_OF_OTHER_GATEWAYS_FOR_MS);
    isCollecting = true;
    for (const entry of text.split(' ')) {
      const did = entry.replace(/^-/, '') as Did;
      // If this person is also connected to this gateway, it has to look up again whose presence they can see. They may have changed their
      // presence settings on their other device.
      note(did, { isHeard: true, isNarrower: did !== entry, looks: people.get(did)?.sees !== undefined });
    }
  });
  siblings.onGone(async (gateway) => {
    try {
      const dids = await lists.presentOn(gateway);
      for (const did of dids) note(did, { isHeard: true });
      if (dids.length) runRounds();
    } catch (error) {
      report('some who are gone still seem to be there', error);
    }
  });
  siblings.onGap(async () => {
    try {
      for (const did of await storeConnected([...people.keys()])) note(did, { isOurs: true });
      setTimeout(() => {
        for (const did of people.keys()) note(did, { looks: true });
        runRounds();
      }, PRESENCE_READ_DELAY_AFTER_DATABASE_OUTAGE_MS);
    } catch (error) {
      report('some do not see who is there', error);
    }
  });

  // Stores every 15 minutes that people are still online. So the time when they were last online is roughly right even after a crash.
  chores.every(1_000, async () => {
    const before = now() - STORE_LAST_SEEN_INTERVAL_MS;
    const staying = [...people.values()]
      .filter(({ did, notedAt }) => notedAt <= before && !arrivals.has(did))
      .slice(0, MAX_LAST_SEEN_TIMES_PER_DATABASE_WRITE);
    for (const person of staying) person.notedAt = now();
    if (staying.length) await lists.noteSeen(staying.map(({ did }) => did));
  });

  chores.every(1_000, async () => {
    for (const [did, lastSeen] of arrivals.due()) {
      for (const connection of arrivals.end(did)) people.get(did)?.shown.add(connection);
      note(did, { isOurs: true });
      await lists.noteSeen([did], lastSeen);
    }
    if (changes.size) runRounds();
  });

  // If thousands of accounts are all friends of each other, the lists of whose presence they see could fill the memory. Then people from
  // the IP network with the longest lists are disconnected.
  chores.every(1_000, () =>
    cutHeaviest([...people.values()], MAX_PRESENCE_LIST_ENTRIES_IN_MEMORY, {
      amountOf: ({ sees }) => sees?.size ?? 0,
      sourceOf: ({ did }) => sources.surroundingsOf(did),
      cut({ did }) {
        for (const connection of sockets().of(did)) connection.cut();
      },
    }),
  );

  return {
    set,
    list,
    left(connection: Connection) {
      const { did } = connection;
      arrivals.left(connection);
      const person = people.get(did);
      if (!person) return;
      const hasLeft = person.shown.delete(connection) && !person.shown.size;
      if (!sockets().of(did).size) people.delete(did);
      if (people.has(did) && !hasLeft) return;
      note(did, { isOurs: true, hasLeft });
      runRounds();
    },
    whenShownToOthers,
  };
}
export type Presence = ReturnType<typeof createPresence>;
