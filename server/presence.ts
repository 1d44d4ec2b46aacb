/**
 * Who may see whom. A person is visible only to those they allow: as "mutual" to those who allow them back, exactly;
 * as "fuzzy" to all of them, but only by a rounded time, never as online; as "hidden" to nobody.
 *
 * What each person here sees is kept in memory, so that an answer costs no look into the database. Who came, went or changed a list is
 * collected for a moment; then each gateway asks once how all of them appear to its own people. They tell each other only who it was.
 */
import { createQueues } from '../src/foundation/queues';
import type { Did, PresenceMode, PresenceState } from '../src/foundation/records';
import type { Chores } from './chores';
import { personDid } from './credentials';
import type { Disk } from './disk';
import type { Siblings } from './siblings';
import type { Connection, FrameHandlers, Sockets } from './sockets';
import type { Sources } from './sources';
import { one, type Store } from './store/store';

const MOST_ALLOWED = 5_000;
/** Written at once: more would hold up the others. */
const CHANGES_AT_ONCE = 500;
/** So many are as much work as another frame. */
const CHANGES_AS_A_FRAME = 50;
const TOLD_AS_A_FRAME = 10;
const ENTRIES_AS_A_FRAME = 200;
/** People in one question to the database. */
const ASKED_AT_ONCE = 50;
/** What other gateways say is collected for so long. */
const HEARD_MS = 100;
/** After the database was away, the others first say anew who is there. */
const SETTLING_MS = 1_000;
const SWEEP_MS = 600_000;
const HOUR_MS = 3_600_000;
/** Nobody is told about a longer absence. */
const MOST_HOURS = 72;
/** Of those who are "fuzzy", only the last ones to be here are asked whether they allow somebody. */
const MOST_FUZZY = 2_000;
const NOTED_AT_ONCE = 200;
/** When everybody comes back at once, lists leave the database time for mail. */
const LISTS_AT_ONCE = 3;
const MODES: readonly unknown[] = ['mutual', 'fuzzy', 'hidden'] satisfies PresenceMode[];

/** How somebody appears who is there, or when they were here last. */
type Sight = 'online' | '1h' | number;
type Person = {
  did: Did;
  /** Connections that said how they want to be seen: before that, somebody who has just hidden would flash up. */
  shown: Set<Connection>;
  mode?: PresenceMode;
  /** Nothing before the first look. */
  sees?: Map<Did, Sight>;
  /** Until what they said last counts, they are not answered. */
  work?: Promise<void>;
  /** When the database last heard that this person is here. */
  notedAt: number;
};
/** What the next round has to do. */
const createDue = () => ({
  /** Who came, went or changed a list: here, and on other gateways. */
  changed: new Set<Did>(),
  heard: new Set<Did>(),
  /** Those of both whom somebody may have lost sight of. */
  narrowed: new Set<Did>(),
  left: new Set<Did>(),
  /** People here who look around anew. */
  looking: new Set<Did>(),
});
/** How many had to be told of each. */
type Told = Map<Did, number>;
type Row = { did: Did; viewer: Did; mode: PresenceMode; last_seen: number; is_here: unknown; is_friend: unknown };

/** What one name in a list takes on the disk. */
const ROW_BYTES = 100;

const LISTED = '(SELECT value AS did FROM json_each(?)) AS listed';

/** A gateway alone knows by itself who is here. */
function questions(gateway: string) {
  const isHere = gateway
    ? 'EXISTS (SELECT 1 FROM present CROSS JOIN gateways WHERE present.did = p.did AND shown = 1 AND name = gateway)'
    : '0';
  const asSeen = `p.did, p.mode, p.last_seen, ${isHere} AS is_here`;
  const toThoseHere = (isFriend: string) => `
    SELECT v.viewer, ${asSeen}, ${isFriend} AS is_friend
    FROM ${LISTED} CROSS JOIN presence p CROSS JOIN visible v ${gateway && 'CROSS JOIN present me'}
    WHERE p.did = listed.did AND v.did = p.did ${gateway && `AND me.did = v.viewer AND me.gateway = '${gateway}'`}`;
  return {
    /** How the listed people appear to those who are here. */
    viewers: toThoseHere('EXISTS (SELECT 1 FROM visible back WHERE back.did = v.viewer AND back.viewer = p.did)'),
    /** The same of people who changed no list. */
    oldViewers: toThoseHere('NULL'),
    /** Whom the listed people see: friends, who allow each other, and those who show themselves to all whom they allow. */
    friends: `
      SELECT own.did AS viewer, ${asSeen}, 1 AS is_friend
      FROM ${LISTED} CROSS JOIN visible own CROSS JOIN visible back CROSS JOIN presence p
      WHERE own.did = listed.did AND back.did = own.viewer AND back.viewer = own.did AND p.did = back.did`,
    fuzzy: `
      SELECT v.viewer, ${asSeen}, 0 AS is_friend
      FROM ${LISTED}
        CROSS JOIN (SELECT * FROM presence WHERE mode = 'fuzzy' ORDER BY last_seen DESC LIMIT ${MOST_FUZZY}) AS p
        CROSS JOIN visible v
      WHERE v.did = p.did AND v.viewer = listed.did`,
  };
}

/** Works on a long list without holding up the others. */
async function inPieces<T>(list: Iterable<T>, length: number, work: (piece: T[]) => Promise<unknown>) {
  const rest = [...list];
  while (rest.length) {
    await work(rest.splice(0, length));
    if (rest.length) await new Promise(setImmediate);
  }
}

type Deps = {
  store: Store;
  siblings: Siblings;
  disk: Disk;
  sources: Sources;
  chores: Chores;
  sockets(): Sockets;
  now(): number;
  report(event: string, error: unknown): void;
};

export function createPresence({ store, siblings, disk, sources, chores, sockets, now, report }: Deps) {
  const { query } = store;
  const ask = questions(siblings.own);
  const inTurn = createQueues();
  /** Those who said or asked something and are still connected. */
  const people = new Map<Did, Person>();

  let due = createDue();

  function enter(did: Did): Person {
    const known = people.get(did);
    if (known) return known;
    const person: Person = { did, shown: new Set(), notedAt: now() };
    people.set(did, person);
    return person;
  }

  const noteSeen = (dids: readonly Did[]) =>
    query(
      'UPDATE presence SET last_seen = ? WHERE did IN (SELECT value FROM json_each(?))',
      now(),
      JSON.stringify(dids),
    );

  /** Writes who is here, and answers who was not before. */
  async function enroll(dids: readonly Did[]): Promise<Did[]> {
    const news: Did[] = [];
    for (const shown of [0, 1]) {
      const some = dids.filter((did) => people.has(did) && Number(people.get(did)!.shown.size > 0) === shown);
      if (!some.length) continue;
      const rows = await query<{ did: Did }>(
        `INSERT INTO present SELECT value, CAST(? AS TEXT), ${shown} FROM json_each(?) WHERE true
          ON CONFLICT (did, gateway) DO UPDATE SET shown = excluded.shown WHERE present.shown <> excluded.shown RETURNING did`,
        siblings.own,
        JSON.stringify(some),
      );
      for (const { did } of rows) news.push(did);
    }
    const absent = dids.filter((did) => !people.has(did));
    if (absent.length)
      await query(
        'DELETE FROM present WHERE gateway = ? AND did IN (SELECT value FROM json_each(?))',
        siblings.own,
        JSON.stringify(absent),
      );
    return news;
  }

  function sightOf({ did, mode, last_seen, is_here, is_friend }: Row): Sight | undefined {
    if (mode === 'hidden' || (mode === 'mutual' && !is_friend)) return undefined;
    if (!is_here && !people.get(did)?.shown.size) return last_seen;
    return mode === 'mutual' ? 'online' : '1h';
  }

  /** Changes how somebody appears to a person here, and counts who had to be told. */
  function show(viewer: Person, did: Did, sight: Sight | undefined, told?: Told) {
    if (!viewer.sees) return;
    const before = viewer.sees.get(did);
    if (sight === undefined) viewer.sees.delete(did);
    else viewer.sees.set(did, sight);
    if ((before === 'online') === (sight === 'online')) return;
    const event = sight === 'online' ? 'PEER_ONLINE' : 'PEER_OFFLINE';
    for (const connection of sockets().of(viewer.did)) connection.send({ event, did });
    told?.set(did, (told.get(did) ?? 0) + 1);
  }

  /** Nobody else sees them any more. */
  function hide(did: Did, viewers: ReadonlySet<Did>, told: Told) {
    for (const viewer of people.values())
      if (viewer.sees?.has(did) && !viewers.has(viewer.did)) show(viewer, did, undefined, told);
  }

  /** Answers who are friends of each. */
  async function lookAround(dids: readonly Did[]): Promise<Map<Did, Set<Did>>> {
    const list = JSON.stringify(dids);
    const fuzzy = await query<Row>(ask.fuzzy, list);
    const friends = await query<Row>(ask.friends, list);
    const sights = new Map(dids.map((did) => [did, new Map<Did, Sight>()]));
    for (const rows of [fuzzy, friends])
      for (const row of rows) {
        const sight = sightOf(row);
        if (sight !== undefined) sights.get(row.viewer)!.set(row.did, sight);
      }
    for (const [did, sees] of sights) {
      const person = people.get(did);
      // The app asks for the first list.
      if (person?.sees)
        for (const other of [...person.sees.keys(), ...sees.keys()]) show(person, other, sees.get(other));
      else if (person) person.sees = sees;
    }
    const friendsOf = new Map(dids.map((did) => [did, new Set<Did>()]));
    for (const { viewer, did } of friends) friendsOf.get(viewer)!.add(did);
    return friendsOf;
  }

  async function appear(sql: string, dids: readonly Did[], mayBeLost: ReadonlySet<Did>, told: Told) {
    const viewersOf = new Map(dids.flatMap((did) => (mayBeLost.has(did) ? [[did, new Set<Did>()]] : [])));
    for (const row of await query<Row>(sql, JSON.stringify(dids))) {
      viewersOf.get(row.did)?.add(row.viewer);
      const viewer = people.get(row.viewer);
      if (!viewer?.sees) continue;
      const isSeen = viewer.sees.has(row.did);
      // Whoever has changed no list is seen by the same people as before.
      if (row.is_friend === null) row.is_friend = isSeen;
      if (isSeen || row.is_friend || (row.mode === 'fuzzy' && viewer.sees.size < MOST_ALLOWED))
        show(viewer, row.did, sightOf(row), told);
    }
    for (const [did, viewers] of viewersOf) hide(did, viewers, told);
  }

  let lastRound: Promise<unknown> = Promise.resolve();
  let nextRound: Promise<Told> | undefined;

  async function goRound(): Promise<Told> {
    nextRound = undefined;
    const current = due;
    due = createDue();
    try {
      return await catchUp(current);
    } catch (error) {
      // Next time, then.
      for (const kind of ['changed', 'heard', 'narrowed', 'left', 'looking'] as const)
        for (const did of current[kind]) due[kind].add(did);
      throw error;
    }
  }

  async function catchUp({ changed, heard, narrowed, left, looking }: typeof due): Promise<Told> {
    const told: Told = new Map();
    if (left.size) await noteSeen([...left]);
    if (changed.size && siblings.own) {
      await enroll([...changed]);
      siblings.tell('presence', [...changed].map((did) => (narrowed.has(did) ? `-${did}` : did)).join(' '));
    }
    const isSeenByFriends = new Set<Did>();
    await inPieces(looking, ASKED_AT_ONCE, async (dids) => {
      for (const [did, friends] of await lookAround(dids)) {
        const person = people.get(did);
        if (!changed.has(did) || !person?.shown.size || person.mode === 'fuzzy') continue;
        // They see each other, so that is answered as well.
        isSeenByFriends.add(did);
        for (const friend of friends) {
          const viewer = people.get(friend);
          if (viewer) show(viewer, did, 'online', told);
        }
        if (narrowed.has(did)) hide(did, friends, told);
      }
    });
    const others = new Set(heard);
    for (const did of changed) if (looking.has(did) && !isSeenByFriends.has(did)) others.add(did);
    const own = [...changed].filter((did) => !isSeenByFriends.has(did) && !others.has(did));
    await inPieces(own, ASKED_AT_ONCE, (dids) => appear(ask.oldViewers, dids, narrowed, told));
    await inPieces(others, ASKED_AT_ONCE, (dids) => appear(ask.viewers, dids, narrowed, told));
    return told;
  }

  /** Resolves when all that has changed so far counts. */
  function settled() {
    if (!nextRound) {
      nextRound = lastRound.then(goRound, goRound);
      lastRound = nextRound;
    }
    return nextRound;
  }
  const settleLater = () => void settled().catch((error) => report('some do not see who is there', error));

  async function write(connection: Connection, mode: PresenceMode, allowed: ReadonlySet<Did>) {
    const { did } = connection;
    const [rows, said] = await Promise.all([
      query<{ viewer: Did }>('SELECT viewer FROM visible WHERE did = ?', did),
      one(query<{ mode: PresenceMode }>('SELECT mode FROM presence WHERE did = ?', did)),
    ]);
    const before = new Set(rows.map(({ viewer }) => viewer));
    const gone = [...before].filter((one) => !allowed.has(one));
    const news = [...allowed].filter((one) => !before.has(one));
    const added = disk.hasRoomFor('mail') && sources.hasRoom(did, news.length * ROW_BYTES) ? news : [];
    sources.add(did, (added.length - gone.length) * ROW_BYTES);
    connection.spend((gone.length + added.length) / CHANGES_AS_A_FRAME + allowed.size / ENTRIES_AS_A_FRAME);
    // Lists as JSON: a statement for each viewer would cost more than all the rest.
    await inPieces(gone, CHANGES_AT_ONCE, (piece) =>
      query(
        'DELETE FROM visible WHERE did = ? AND viewer IN (SELECT value FROM json_each(?))',
        did,
        JSON.stringify(piece),
      ),
    );
    await inPieces(added, CHANGES_AT_ONCE, (piece) =>
      query(
        'INSERT INTO visible SELECT CAST(? AS TEXT), value FROM json_each(?) WHERE true ON CONFLICT DO NOTHING',
        did,
        JSON.stringify(piece),
      ),
    );
    await query(
      `INSERT INTO presence VALUES (?, ?, ?)
        ON CONFLICT (did) DO UPDATE SET mode = excluded.mode, last_seen = excluded.last_seen`,
      did,
      mode,
      now(),
    );
    due.changed.add(did);
    if (gone.length || (said && said.mode !== mode)) due.narrowed.add(did);
    // They may have left meanwhile.
    if (!sockets().named(connection.name)) return void due.heard.add(did);
    const person = enter(did);
    person.mode = mode;
    person.shown.add(connection);
    due.looking.add(did);
  }

  function follow(person: Person, work: Promise<void>): Promise<void> {
    const end = () => {
      if (person.work === work) person.work = undefined;
    };
    person.work = work;
    work.then(end, end);
    return work;
  }

  const set: FrameHandlers['Presence'] = (connection, { mode, allow }) => {
    if (!MODES.includes(mode)) return;
    const { did } = connection;
    const listed = mode !== 'hidden' && Array.isArray(allow) ? allow.slice(0, MOST_ALLOWED) : [];
    const allowed = new Set(listed.flatMap((entry) => personDid(entry) ?? []));
    allowed.delete(did);
    const lane = Number.parseInt(did.slice(-6), 16) % LISTS_AT_ONCE;
    const written = inTurn(String(lane), () => write(connection, mode as PresenceMode, allowed));
    const count = async () => connection.spend(((await settled()).get(did) ?? 0) / TOLD_AS_A_FRAME);
    follow(enter(did), written.then(count));
    return written;
  };

  function stateOf(sight: Sight): PresenceState | undefined {
    if (typeof sight === 'string') return sight;
    const hours = (now() - sight) / HOUR_MS;
    if (hours < 1) return '1h';
    if (hours < 24) return 'today';
    return hours < MOST_HOURS ? '3d' : undefined;
  }

  function answer(connection: Connection) {
    const sees = people.get(connection.did)?.sees ?? new Map<Did, Sight>();
    connection.spend(sees.size / ENTRIES_AS_A_FRAME);
    // Written by hand, since every app asks every few seconds: as objects it would be twice the work.
    let peers = '';
    let presence = '';
    for (const [other, sight] of sees) {
      const state = stateOf(sight);
      if (state) presence += `,{"did":"${other}","state":"${state}"}`;
      if (state === 'online') peers += `,"${other}"`;
    }
    connection.sendText(`{"event":"ONLINE_PEERS","peers":[${peers.slice(1)}],"presence":[${presence.slice(1)}]}`);
  }

  const list: FrameHandlers['ListOnline'] = (connection) => {
    const { did } = connection;
    const person = enter(did);
    if (!person.sees && !person.work) {
      due.changed.add(did);
      due.looking.add(did);
      follow(
        person,
        settled().then(() => {}),
      );
    }
    return person.work ? person.work.then(() => answer(connection)) : answer(connection);
  };

  let isCollecting = false;
  siblings.hear('presence', (text) => {
    if (!isCollecting)
      setTimeout(() => {
        isCollecting = false;
        settleLater();
      }, HEARD_MS);
    isCollecting = true;
    for (const entry of text.split(' ')) {
      const did = entry.replace(/^-/, '') as Did;
      due.heard.add(did);
      if (did !== entry) due.narrowed.add(did);
      // Another device of somebody who is here, too: it may have changed whom both of them see.
      if (people.get(did)?.sees) due.looking.add(did);
    }
  });
  siblings.onGone(async (gateway) => {
    try {
      for (const { did } of await query<{ did: Did }>('SELECT did FROM present WHERE gateway = ?', gateway))
        due.heard.add(did);
      if (due.heard.size) settleLater();
    } catch (error) {
      report('some who are gone still seem to be there', error);
    }
  });
  siblings.onGap(async () => {
    try {
      for (const did of await enroll([...people.keys()])) due.changed.add(did);
      setTimeout(() => {
        for (const did of people.keys()) due.looking.add(did);
        settleLater();
      }, SETTLING_MS);
    } catch (error) {
      report('some do not see who is there', error);
    }
  });

  /** Gateways that had ended at the last look: by now nobody needs to know any more who was there. */
  let ended: string[] = [];
  if (siblings.own)
    chores.every(SWEEP_MS, async () => {
      const hasEnded = 'gateway NOT IN (SELECT name FROM gateways)';
      await query(
        `DELETE FROM present WHERE gateway IN (SELECT value FROM json_each(?)) AND ${hasEnded}`,
        JSON.stringify(ended),
      );
      const rows = await query<{ gateway: string }>(`SELECT DISTINCT gateway FROM present WHERE ${hasEnded}`);
      ended = rows.map(({ gateway }) => gateway);
    });

  // A gateway that is killed still knows roughly when people were last here.
  chores.every(1_000, async () => {
    const before = now() - HOUR_MS / 4;
    const staying = [...people.values()].filter(({ notedAt }) => notedAt <= before).slice(0, NOTED_AT_ONCE);
    for (const person of staying) person.notedAt = now();
    if (staying.length) await noteSeen(staying.map(({ did }) => did));
  });

  return {
    set,
    list,
    left(connection: Connection) {
      const { did } = connection;
      const person = people.get(did);
      if (!person) return;
      if (person.shown.delete(connection) && !person.shown.size) due.left.add(did);
      if (!sockets().of(did).size) people.delete(did);
      if (people.has(did) && !due.left.has(did)) return;
      due.changed.add(did);
      settleLater();
    },
    settled,
  };
}
export type Presence = ReturnType<typeof createPresence>;
