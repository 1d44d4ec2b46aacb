/** The database queries for presence: who may see whom, and who is connected at which gateway. */
import type { Did, PresenceMode } from '../../src/foundation/records';
import type { Chores } from '../chores';
import type { Disk } from '../disk';
import { inPieces } from '../inPieces';
import type { Rounds } from '../rounds';
import type { Siblings } from '../siblings';
import type { Sources } from '../sources';
import { isThere, one, type Store } from '../store/store';
import { storedLimits } from '../storedLimits';

/** How many entries of a person's lists are written at once. More would hold up other requests. */
const PRESENCE_LIST_ENTRIES_PER_WRITE = 200;
/** To find the people with the mode "fuzzy" who allow a viewer to see them, only this many are searched: those who were online last. */
const MAX_FUZZY_PEOPLE_SEARCHED = 2_000;
const PRESENCE_CLEANUP_INTERVAL_MS = 600_000;
/**
 * With the mode "fuzzy", the time when a person was last online is stored with an error: it is up to this much too early. This is less than
 * an hour, so that a person who has just left does not appear to be away for longer.
 */
const MAX_LAST_SEEN_ERROR_MS = 50 * 60_000;

/** How a person appears to a viewer. `is_friend` is null if it was not looked up. */
export type Row = {
  did: Did;
  viewer: Did;
  mode: PresenceMode;
  last_seen: number;
  is_here: unknown;
  is_friend: unknown;
};

type ListTable = 'visible' | 'other_friends';
/** The entries that were removed from one list of a person, and those that were added. */
type Difference = { gone: Did[]; added: Did[] };
/** What changes when a person sets their presence. `isNarrower`: some people may not see them any more. */
type Change = {
  visible: Difference;
  others: Difference;
  isNew: boolean;
  isNarrower: boolean;
  /** When the person was last online before this change. */
  lastSeen: number;
};

const LISTED_DIDS_SQL = '(SELECT value AS did FROM json_each(?)) AS listed';

/** `gateway` is empty for a single gateway, which knows without the database who is connected. */
function questions(gateway: string) {
  const isHere = gateway
    ? isThere('FROM present CROSS JOIN gateways WHERE present.did = p.did AND shown = 1 AND name = gateway')
    : '0';
  const asSeen = `p.did, p.mode, p.last_seen, ${isHere} AS is_here`;
  const toThoseHere = (isFriend: string) => `
    SELECT v.viewer, ${asSeen}, ${isFriend} AS is_friend
    FROM ${LISTED_DIDS_SQL} CROSS JOIN presence p CROSS JOIN visible v ${gateway && 'CROSS JOIN present me'}
    WHERE p.did = listed.did AND v.did = p.did ${gateway && `AND me.did = v.viewer AND me.gateway = '${gateway}'`}`;
  return {
    viewers: toThoseHere(isThere('FROM visible back WHERE back.did = v.viewer AND back.viewer = p.did')),
    oldViewers: toThoseHere('NULL'),
    friends: `
      SELECT own.did AS viewer, ${asSeen}, 1 AS is_friend
      FROM ${LISTED_DIDS_SQL} CROSS JOIN visible own CROSS JOIN visible back CROSS JOIN presence p
      WHERE own.did = listed.did AND back.did = own.viewer AND back.viewer = own.did AND p.did = back.did`,
    fuzzy: `
      SELECT v.viewer, ${asSeen}, 0 AS is_friend
      FROM ${LISTED_DIDS_SQL}
        CROSS JOIN (SELECT * FROM presence WHERE mode = 'fuzzy' ORDER BY last_seen DESC LIMIT ${MAX_FUZZY_PEOPLE_SEARCHED}) AS p
        CROSS JOIN visible v
      WHERE v.did = p.did AND v.viewer = listed.did`,
  };
}

type Deps = {
  store: Store;
  siblings: Siblings;
  disk: Disk;
  sources: Sources;
  nextRound: Rounds;
  chores: Chores;
  now(): number;
  random(): number;
};

export function createLists({
  store: { query },
  siblings: { own },
  disk,
  sources,
  nextRound,
  chores,
  now,
  random,
}: Deps) {
  const ask = questions(own);

  /** Gateways that had already ended at the last check. At the next check, their lists of connected people can be deleted. */
  let ended: string[] = [];
  if (own)
    chores.every(PRESENCE_CLEANUP_INTERVAL_MS, async () => {
      const hasEnded = 'gateway NOT IN (SELECT name FROM gateways)';
      await query(
        `DELETE FROM present WHERE gateway IN (SELECT value FROM json_each(?)) AND ${hasEnded}`,
        JSON.stringify(ended),
      );
      const rows = await query<{ gateway: string }>(`SELECT DISTINCT gateway FROM present WHERE ${hasEnded}`);
      ended = rows.map(({ gateway }) => gateway);
    });

  const hasRoom = (did: Did, bytes: number) => disk.hasRoomFor('mail') && sources.hasRoom(did, bytes);
  function differenceOf(did: Did, before: ReadonlySet<Did>, wanted: ReadonlySet<Did>): Difference {
    const gone = [...before].filter((one) => !wanted.has(one));
    const news = [...wanted].filter((one) => !before.has(one));
    return { gone, added: hasRoom(did, news.length * storedLimits.visible.bytes) ? news : [] };
  }

  /** A list of thousands is written in many rounds of the event loop, so that other requests have their turns. */
  const writeInPieces = (did: Did, list: Did[], sql: string) =>
    inPieces(list, PRESENCE_LIST_ENTRIES_PER_WRITE, async (piece) => {
      await nextRound(sources.surroundingsOf(did));
      await query(sql, did, JSON.stringify(piece));
    });

  // Lists are passed as JSON, because a statement for each entry would cost more than everything else.
  function add(table: ListTable, did: Did, added: Did[]) {
    sources.add(did, added.length * storedLimits[table].bytes);
    const sql = `INSERT INTO ${table} SELECT CAST(? AS TEXT), value FROM json_each(?) WHERE true ON CONFLICT DO NOTHING`;
    return writeInPieces(did, added, sql);
  }
  function remove(table: ListTable, column: string, did: Did, gone: Did[]) {
    sources.add(did, -gone.length * storedLimits[table].bytes);
    const sql = `DELETE FROM ${table} WHERE did = ? AND ${column} IN (SELECT value FROM json_each(?))`;
    return writeInPieces(did, gone, sql);
  }

  return {
    /** Compares the lists of a person with the stored ones. `friends` are those who are not in `allowed`. */
    async compare(did: Did, mode: PresenceMode, allowed: ReadonlySet<Did>, friends: ReadonlySet<Did>): Promise<Change> {
      const [seeing, others, said] = await Promise.all([
        query<{ viewer: Did }>('SELECT viewer FROM visible WHERE did = ?', did),
        query<{ friend: Did }>('SELECT friend FROM other_friends WHERE did = ?', did),
        one(
          query<{ mode: PresenceMode; last_seen: number }>('SELECT mode, last_seen FROM presence WHERE did = ?', did),
        ),
      ]);
      const visible = differenceOf(did, new Set(seeing.map(({ viewer }) => viewer)), allowed);
      return {
        visible,
        others: differenceOf(did, new Set(others.map(({ friend }) => friend)), friends),
        isNew: said === undefined,
        isNarrower: visible.gone.length > 0 || (said !== undefined && said.mode !== mode),
        lastSeen: Number(said?.last_seen ?? 0),
      };
    },

    async write(did: Did, mode: PresenceMode, { visible, others, isNew, lastSeen }: Omit<Change, 'isNarrower'>) {
      // Accounts cost nothing, and each leaves a row for good, so these rows count for the limits.
      if (isNew && !hasRoom(did, storedLimits.presence.bytes)) return;
      if (isNew) sources.add(did, storedLimits.presence.bytes);
      // Adds before it removes, so that a person who moves from one list to the other stays a friend all the time.
      await add('visible', did, visible.added);
      await add('other_friends', did, others.added);
      await remove('visible', 'viewer', did, visible.gone);
      await remove('other_friends', 'friend', did, others.gone);
      await query(
        `INSERT INTO presence (did, mode, last_seen) VALUES (?, ?, ?)
          ON CONFLICT (did) DO UPDATE SET mode = excluded.mode, last_seen = excluded.last_seen`,
        did,
        mode,
        // People with the mode "fuzzy" appear as online later, see `arrivals`.
        mode === 'fuzzy' ? lastSeen : now(),
      );
    },

    /**
     * How these people appear to people who are connected. `isOld`: their lists have not changed, so nobody has to look up who is a friend.
     */
    viewersOf: (dids: readonly Did[], isOld: boolean) =>
      query<Row>(isOld ? ask.oldViewers : ask.viewers, JSON.stringify(dids)),

    /** Whom these people see: friends who allow each other, and people with the mode "fuzzy" who allow them. */
    async seenBy(dids: readonly Did[]) {
      const list = JSON.stringify(dids);
      return { fuzzy: await query<Row>(ask.fuzzy, list), friends: await query<Row>(ask.friends, list) };
    },

    /**
     * Stores when these people were last online. For the mode "fuzzy", the time is too early by a random amount. Otherwise their friends
     * would learn the exact time an hour later.
     */
    noteSeen: (dids: readonly Did[], at = now()) =>
      query(
        `UPDATE presence SET last_seen = CASE mode WHEN 'fuzzy' THEN CAST(? AS BIGINT) ELSE CAST(? AS BIGINT) END
         WHERE did IN (SELECT value FROM json_each(?))`,
        at - Math.floor(random() * MAX_LAST_SEEN_ERROR_MS),
        at,
        JSON.stringify(dids),
      ),

    /**
     * Stores who is connected here, and who is not any more. `isShown`: this person has said how they want to be seen. Returns everybody
     * for whom this is new.
     */
    async storeConnected(
      here: readonly (readonly [did: Did, isShown: boolean])[],
      absent: readonly Did[],
    ): Promise<Did[]> {
      const news: Did[] = [];
      for (const shown of [false, true]) {
        const some = here.filter(([, isShown]) => isShown === shown).map(([did]) => did);
        if (!some.length) continue;
        const rows = await query<{ did: Did }>(
          `INSERT INTO present SELECT value, CAST(? AS TEXT), ${Number(shown)} FROM json_each(?) WHERE true
            ON CONFLICT (did, gateway) DO UPDATE SET shown = excluded.shown WHERE present.shown <> excluded.shown
            RETURNING did`,
          own,
          JSON.stringify(some),
        );
        for (const { did } of rows) news.push(did);
      }
      if (absent.length)
        await query(
          'DELETE FROM present WHERE gateway = ? AND did IN (SELECT value FROM json_each(?))',
          own,
          JSON.stringify(absent),
        );
      return news;
    },

    async presentOn(gateway: string): Promise<Did[]> {
      return (await query<{ did: Did }>('SELECT did FROM present WHERE gateway = ?', gateway)).map(({ did }) => did);
    },
  };
}
export type Lists = ReturnType<typeof createLists>;
