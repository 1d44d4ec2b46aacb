/**
 * Who may see whom. A person is visible only to those they allow: as "mutual" to those who allow them back, exactly;
 * as "fuzzy" to all of them, but only by a rounded time, never as online; as "hidden" to nobody. What each connected person
 * sees is kept in memory and changed by what the others do, so that an answer costs no look into the database.
 */
import type { Did, PresenceMode, PresenceState } from '../src/foundation/records';
import type { Chores } from './chores';
import { personDid } from './credentials';
import type { Disk } from './disk';
import type { Connection, FrameHandlers, Sockets } from './sockets';
import type { Sources } from './sources';
import type { Sqlite } from './store/sqlite/sqliteStore';

const MOST_ALLOWED = 5_000;
/** Written at once: more would hold up the others. */
const CHANGES_AT_ONCE = 500;
/** So many are as much work as another frame. */
const CHANGES_AS_A_FRAME = 50;
const TOLD_AS_A_FRAME = 10;
const ENTRIES_AS_A_FRAME = 200;
const HOUR_MS = 3_600_000;
/** Nobody is told about a longer absence. */
const MOST_HOURS = 72;
/** Of those who are "fuzzy", only the last ones to be here are asked whether they allow somebody. */
const MOST_FUZZY = 2_000;
const NOTED_AT_ONCE = 200;
const MODES: readonly unknown[] = ['mutual', 'fuzzy', 'hidden'] satisfies PresenceMode[];

/** How somebody appears who is there, or when they were here last. */
type Sight = 'online' | '1h' | number;
type Person = {
  did: Did;
  /** Connections that said how they want to be seen: before that, somebody who has just hidden would flash up. */
  shown: Set<Connection>;
  /** Counts what they said. */
  version: number;
  sees: Map<Did, Sight>;
  /** When the database last heard that this person is here. */
  notedAt: number;
};
type Row = { did: Did; mode: PresenceMode; last_seen: number };

/** What one name in a list takes on the disk. */
const ROW_BYTES = 100;

type Deps = { sqlite: Sqlite; disk: Disk; sources: Sources; chores: Chores; sockets(): Sockets; now(): number };

export function createPresence({ sqlite, disk, sources, chores, sockets, now }: Deps) {
  const put = sqlite.write('INSERT OR REPLACE INTO presence VALUES (?, ?, ?)');
  const note = sqlite.write('UPDATE presence SET last_seen = ? WHERE did = ?');
  const allowedBy = sqlite.read<{ viewer: Did }>('SELECT viewer FROM visible WHERE did = ?');
  // Lists as JSON: a statement for each viewer would cost more than all the rest.
  const allow = sqlite.write('INSERT OR IGNORE INTO visible SELECT ?, value FROM json_each(?)');
  const disallow = sqlite.write('DELETE FROM visible WHERE did = ? AND viewer IN (SELECT value FROM json_each(?))');
  const friendsOf = sqlite.read<Row>(`
    SELECT p.* FROM visible own
      CROSS JOIN visible back ON back.did = own.viewer AND back.viewer = own.did
      CROSS JOIN presence p ON p.did = back.did
    WHERE own.did = ?`);
  const fuzzyFor = sqlite.read<Row>(`
    SELECT p.* FROM (SELECT * FROM presence WHERE mode = 'fuzzy' ORDER BY last_seen DESC LIMIT ${MOST_FUZZY}) p
      CROSS JOIN visible v ON v.did = p.did AND v.viewer = ?`);
  /** Those who said or asked something and are still connected. */
  const people = new Map<Did, Person>();

  const viewersOf = (did: Did) => allowedBy.all(did).map(({ viewer }) => viewer);

  function enter(did: Did): Person {
    const known = people.get(did);
    if (known) return known;
    const person: Person = { did, shown: new Set(), version: 0, sees: new Map(), notedAt: now() };
    people.set(did, person);
    return person;
  }

  function sightOf({ did, mode, last_seen }: Row): Sight {
    if (!people.get(did)?.shown.size) return last_seen;
    return mode === 'mutual' ? 'online' : '1h';
  }

  /** Reads anew whom this person sees, and returns those who allow each other. */
  function look(person: Person): Set<Did> {
    const friends = friendsOf.all(person.did);
    person.sees.clear();
    for (const row of [...fuzzyFor.all(person.did), ...friends])
      if (row.mode !== 'hidden') person.sees.set(row.did, sightOf(row));
    return new Set(friends.map(({ did }) => did));
  }

  /** Changes how this person appears to those of the viewers who are here. Returns how many had to be told. */
  function appear(did: Did, viewers: Iterable<Did>, sightFor: (viewer: Person) => Sight | undefined): number {
    let told = 0;
    for (const one of viewers) {
      const viewer = people.get(one);
      if (!viewer) continue;
      const before = viewer.sees.get(did);
      const sight = sightFor(viewer);
      if (sight === undefined) viewer.sees.delete(did);
      else viewer.sees.set(did, sight);
      if ((before === 'online') === (sight === 'online')) continue;
      told++;
      const event = sight === 'online' ? 'PEER_ONLINE' : 'PEER_OFFLINE';
      for (const connection of sockets().of(one)) connection.send({ event, did });
    }
    return told;
  }

  const set: FrameHandlers['Presence'] = (connection, { mode, allow: wanted }) => {
    if (!MODES.includes(mode)) return;
    const { did } = connection;
    const listed = mode !== 'hidden' && Array.isArray(wanted) ? wanted.slice(0, MOST_ALLOWED) : [];
    const allowed = new Set(listed.flatMap((entry) => personDid(entry) ?? []));
    allowed.delete(did);
    const person = enter(did);
    const version = ++person.version;
    const before = new Set(viewersOf(did));
    const gone = [...before].filter((one) => !allowed.has(one));
    const news = [...allowed].filter((one) => !before.has(one));
    const added = disk.hasRoomFor('mail') && sources.hasRoom(did, news.length * ROW_BYTES) ? news : [];
    sources.add(did, (added.length - gone.length) * ROW_BYTES);
    connection.spend((gone.length + added.length) / CHANGES_AS_A_FRAME + allowed.size / ENTRIES_AS_A_FRAME);
    person.shown.add(connection);
    put(did, mode, now());
    let told = appear(did, gone, () => undefined);

    function change() {
      // Another device has said something newer.
      if (person.version !== version) return;
      disallow(did, JSON.stringify(gone.splice(0, CHANGES_AT_ONCE)));
      allow(did, JSON.stringify(added.splice(0, CHANGES_AT_ONCE)));
      if (gone.length || added.length) return connection.next(change);
      if (allowed.size > CHANGES_AT_ONCE) return connection.next(show);
      show();
    }

    function show() {
      const friends = look(person);
      told += appear(did, allowed, (viewer) => {
        if (mode === 'mutual') return friends.has(viewer.did) ? 'online' : undefined;
        return friends.has(viewer.did) || viewer.sees.size < MOST_ALLOWED ? '1h' : undefined;
      });
      connection.spend(told / TOLD_AS_A_FRAME);
    }

    change();
  };

  function stateOf(sight: Sight): PresenceState | undefined {
    if (typeof sight === 'string') return sight;
    const hours = (now() - sight) / HOUR_MS;
    if (hours < 1) return '1h';
    if (hours < 24) return 'today';
    return hours < MOST_HOURS ? '3d' : undefined;
  }

  const list: FrameHandlers['ListOnline'] = (connection) => {
    const { did } = connection;
    if (!people.has(did)) look(enter(did));
    const { sees } = people.get(did)!;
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
  };

  // A gateway that is killed still knows roughly when people were last here.
  chores.every(1_000, () => {
    const due = now() - HOUR_MS / 4;
    let rest = NOTED_AT_ONCE;
    for (const person of people.values()) {
      if (person.notedAt > due) continue;
      note(now(), person.did);
      person.notedAt = now();
      if (!--rest) return;
    }
  });

  return {
    set,
    list,
    left(connection: Connection) {
      const { did } = connection;
      const person = people.get(did);
      if (!person) return;
      if (!sockets().of(did).size) people.delete(did);
      if (!person.shown.delete(connection) || person.shown.size) return;
      note(now(), did);
      const leftAt = now();
      appear(did, viewersOf(did), ({ sees }) => (sees.has(did) ? leftAt : undefined));
    },
  };
}
export type Presence = ReturnType<typeof createPresence>;
