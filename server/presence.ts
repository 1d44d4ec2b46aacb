/**
 * Who may see whom. A person is visible only to those they allow: as "mutual" to those who allow them back, exactly;
 * as "fuzzy" to all of them, but only by a rounded time, never as online; as "hidden" to nobody.
 */
import type { Did, PresenceMode, PresenceState } from '../src/foundation/records';
import type { PeerPresence } from '../src/gateway/wire';
import type { Chores } from './chores';
import { personDid } from './credentials';
import type { Connection, FrameHandlers, Sockets } from './sockets';
import type { Store } from './store';

const MOST_ALLOWED = 5_000;
/** So many are as much work as another frame. */
const CHANGES_AS_A_FRAME = 50;
const ENTRIES_AS_A_FRAME = 200;
const HOUR_MS = 3_600_000;
const MODES: readonly unknown[] = ['mutual', 'fuzzy', 'hidden'] satisfies PresenceMode[];

type Row = { mode: PresenceMode; allow: string; last_seen: number };
type Seen = { did: Did; mode: PresenceMode; last_seen: number; allowed_back: number };

type Deps = { store: Store; chores: Chores; sockets(): Sockets; now(): number };

export function createPresence({ store, chores, sockets, now }: Deps) {
  const find = store.read<Row>('SELECT * FROM presence WHERE did = ?');
  const put = store.write('INSERT OR REPLACE INTO presence VALUES (?, ?, ?, ?)');
  const touch = store.write('UPDATE presence SET last_seen = ? WHERE did = ?');
  const allow = store.write('INSERT OR IGNORE INTO visible VALUES (?, ?)');
  const disallow = store.write('DELETE FROM visible WHERE viewer = ? AND did = ?');
  const isAllowed = store.read('SELECT 1 FROM visible WHERE viewer = ? AND did = ?');
  const seenBy = store.read<Seen>(`
    SELECT p.did, p.mode, p.last_seen,
      EXISTS (SELECT 1 FROM visible back WHERE back.viewer = p.did AND back.did = v.viewer) AS allowed_back
    FROM visible v JOIN presence p ON p.did = v.did WHERE v.viewer = ?`);
  /** Connections that said how they want to be seen: before that, somebody who has just hidden would flash up. */
  const shown = new Set<Connection>();

  const isShown = (did: Did) => [...sockets().of(did)].some((connection) => shown.has(connection));

  /** Connected people who may know at this moment that this one is online. */
  function watchers(did: Did): Set<Did> {
    const row = isShown(did) ? find.one(did) : undefined;
    if (row?.mode !== 'mutual') return new Set();
    const allowed: Did[] = JSON.parse(row.allow);
    return new Set(allowed.filter((other) => sockets().isOnline(other) && isAllowed.one(did, other)));
  }

  function tell(watchers: Iterable<Did>, event: 'PEER_ONLINE' | 'PEER_OFFLINE', did: Did) {
    for (const watcher of watchers) for (const connection of sockets().of(watcher)) connection.send({ event, did });
  }

  const set: FrameHandlers['Presence'] = (connection, { mode, allow: wanted }) => {
    if (!MODES.includes(mode)) return;
    const { did } = connection;
    const before = watchers(did);
    const old = find.one(did);
    const listed = mode !== 'hidden' && Array.isArray(wanted) ? wanted.slice(0, MOST_ALLOWED) : [];
    const next = new Set(listed.flatMap((entry) => personDid(entry) ?? []));
    next.delete(did);
    const text = JSON.stringify([...next]);
    if (old?.allow !== text) {
      const previous = new Set<Did>(JSON.parse(old?.allow ?? '[]'));
      const gone = [...previous].filter((viewer) => !next.has(viewer));
      const added = [...next].filter((viewer) => !previous.has(viewer));
      for (const viewer of gone) disallow(viewer, did);
      for (const viewer of added) allow(viewer, did);
      connection.spend((gone.length + added.length) / CHANGES_AS_A_FRAME);
    }
    put(did, mode, text, now());
    shown.add(connection);
    const after = watchers(did);
    tell(
      [...after].filter((one) => !before.has(one)),
      'PEER_ONLINE',
      did,
    );
    tell(
      [...before].filter((one) => !after.has(one)),
      'PEER_OFFLINE',
      did,
    );
  };

  function stateOf({ did, mode, last_seen }: Seen): PresenceState | undefined {
    const online = isShown(did);
    if (online && mode === 'mutual') return 'online';
    const hours = online ? 0 : (now() - last_seen) / HOUR_MS;
    if (hours < 1) return '1h';
    if (hours < 24) return 'today';
    return hours < 72 ? '3d' : undefined;
  }

  const list: FrameHandlers['ListOnline'] = (connection) => {
    const presence: PeerPresence[] = [];
    const visible = seenBy.all(connection.did);
    connection.spend(visible.length / ENTRIES_AS_A_FRAME);
    for (const seen of visible) {
      if (seen.mode === 'hidden' || (seen.mode === 'mutual' && !seen.allowed_back)) continue;
      const state = stateOf(seen);
      if (state) presence.push({ did: seen.did, state });
    }
    const peers = presence.filter(({ state }) => state === 'online').map(({ did }) => did);
    connection.send({ event: 'ONLINE_PEERS', peers, presence });
  };

  // A gateway that is killed still knows roughly when people were last here.
  chores.every(HOUR_MS / 4, () => {
    for (const did of sockets().dids()) touch(now(), did);
  });

  return {
    set,
    list,
    left(connection: Connection) {
      if (!shown.has(connection)) return;
      const { did } = connection;
      const isLast = !isShown(did);
      const row = isLast ? find.one(did) : undefined;
      shown.delete(connection);
      if (!row) return;
      touch(now(), did);
      if (row.mode !== 'mutual') return;
      const allowed: Did[] = JSON.parse(row.allow);
      tell(
        allowed.filter((other) => sockets().isOnline(other) && isAllowed.one(did, other)),
        'PEER_OFFLINE',
        did,
      );
    },
  };
}
export type Presence = ReturnType<typeof createPresence>;
