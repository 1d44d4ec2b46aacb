/**
 * The database queries for presence, which means who sees whom online. The database knows whom each person allows to see them, and who is
 * connected to which gateway.
 */
import type { Did, PresenceMode } from '../../src/foundation/records';
import type { Chores } from '../chores';
import type { Disk } from '../disk';
import { inPieces } from '../inPieces';
import type { Rounds } from '../rounds';
import type { Siblings } from '../siblings';
import type { Sources } from '../sources';
import { isThere, one, type Store } from '../store/store';
import { storedLimits } from '../storedLimits';

/** How many entries of a person's list of friends one query writes. Other clients would have to wait for a longer write. */
const FRIEND_LIST_ENTRIES_PER_DATABASE_WRITE = 200;
/**
 * An app asks which people with the mode "fuzzy" it may see. The gateway looks only at this many people with this mode: those who were
 * online most recently.
 */
const MOST_RECENT_FUZZY_PRESENCES_SEARCHED_PER_QUERY = 2_000;
const ENDED_GATEWAY_PRESENCE_CLEANUP_INTERVAL_MS = 600_000;
/**
 * For people with the mode "fuzzy", the time when they were last online is stored too early by a random amount, up to this. It has to be
 * less than an hour. Otherwise a person who has just left would already appear as away for longer than an hour.
 */
const MAX_RANDOM_SHIFT_OF_FUZZY_LAST_SEEN_MS = 50 * 60_000;

/**
 * A row of a query: how the presence of the person `did` appears to the person `viewer`. `is_friend` is null if the query did not look up
 * whether they are friends.
 */
export type Row = {
  did: Did;
  viewer: Did;
  mode: PresenceMode;
  last_seen: number;
  is_here: unknown;
  is_friend: unknown;
};

type ListTable = 'visible' | 'other_friends';
/** How a person's new list of friends differs from the stored one: who is no longer in it (`gone`), and who was added. */
type Difference = { gone: Did[]; added: Did[] };
/**
 * What changes in the stored lists when a person chooses who may see them online. `isNarrower`: the person has removed others from the list
 * or has changed the mode, so some of those who saw this person online are perhaps no longer allowed to.
 */
type Change = {
  visible: Difference;
  others: Difference;
  isNew: boolean;
  isNarrower: boolean;
  /** When the person was last online, as the database has stored it so far. */
  lastSeen: number;
};

const GIVEN_DIDS_AS_TABLE_SQL = '(SELECT value AS did FROM json_each(?)) AS listed';

/**
 * Creates the SQL queries. `gateway` is the name of this gateway. It is empty for a single gateway, which need not ask the database who is
 * connected.
 */
function questions(gateway: string) {
  const isHere = gateway
    ? isThere('FROM present CROSS JOIN gateways WHERE present.did = p.did AND shown = 1 AND name = gateway')
    : '0';
  const asSeen = `p.did, p.mode, p.last_seen, ${isHere} AS is_here`;
  const toThoseHere = (isFriend: string) => `
    SELECT v.viewer, ${asSeen}, ${isFriend} AS is_friend
    FROM ${GIVEN_DIDS_AS_TABLE_SQL} CROSS JOIN presence p CROSS JOIN visible v ${gateway && 'CROSS JOIN present me'}
    WHERE p.did = listed.did AND v.did = p.did ${gateway && `AND me.did = v.viewer AND me.gateway = '${gateway}'`}`;
  return {
    viewers: toThoseHere(isThere('FROM visible back WHERE back.did = v.viewer AND back.viewer = p.did')),
    oldViewers: toThoseHere('NULL'),
    friends: `
      SELECT own.did AS viewer, ${asSeen}, 1 AS is_friend
      FROM ${GIVEN_DIDS_AS_TABLE_SQL} CROSS JOIN visible own CROSS JOIN visible back CROSS JOIN presence p
      WHERE own.did = listed.did AND back.did = own.viewer AND back.viewer = own.did AND p.did = back.did`,
    fuzzy: `
      SELECT v.viewer, ${asSeen}, 0 AS is_friend
      FROM ${GIVEN_DIDS_AS_TABLE_SQL}
        CROSS JOIN (SELECT * FROM presence WHERE mode = 'fuzzy' ORDER BY last_seen DESC LIMIT ${MOST_RECENT_FUZZY_PRESENCES_SEARCHED_PER_QUERY}) AS p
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

  /**
   * Gateways that had already ended at the last cleanup of the list of connected people. Their entries in this list are deleted only at the
   * next cleanup, when all other gateways have surely noticed that they have ended.
   */
  let ended: string[] = [];
  if (own)
    chores.every(ENDED_GATEWAY_PRESENCE_CLEANUP_INTERVAL_MS, async () => {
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

  /** Adds or removes many people in a list of friends. Does so in several steps, between which other clients are served. */
  const writeInPieces = (did: Did, list: Did[], sql: string) =>
    inPieces(list, FRIEND_LIST_ENTRIES_PER_DATABASE_WRITE, async (piece) => {
      await nextRound(sources.surroundingsOf(did));
      await query(sql, did, JSON.stringify(piece));
    });

  // A list is passed to the database as one JSON text, because a statement for each entry would take longer than all the other work.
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
    /**
     * Compares the new lists of a person's friends with the stored ones. `allowed`: the people who may see whether this person is online.
     * `friends`: this person's other friends, who may not see it.
     */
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
      // The row in the table `presence` is never deleted, and accounts cost nothing. So the row counts for the storage limit of the
      // person's IP address.
      if (isNew && !hasRoom(did, storedLimits.presence.bytes)) return;
      if (isNew) sources.add(did, storedLimits.presence.bytes);
      // New entries are added before old ones are removed. So a friend who moves from the table `visible` to `other_friends`, or back, is
      // always in at least one of them.
      await add('visible', did, visible.added);
      await add('other_friends', did, others.added);
      await remove('visible', 'viewer', did, visible.gone);
      await remove('other_friends', 'friend', did, others.gone);
      await query(
        `INSERT INTO presence (did, mode, last_seen) VALUES (?, ?, ?)
          ON CONFLICT (did) DO UPDATE SET mode = excluded.mode, last_seen = excluded.last_seen`,
        did,
        mode,
        // With the mode "fuzzy", friends must not see yet that the person has come online (see `arrivals`). So the time when they were last
        // online stays as it was.
        mode === 'fuzzy' ? lastSeen : now(),
      );
    },

    /**
     * Returns how the presence of these people appears to everybody who may see it and is connected to this gateway. If there is only one
     * gateway, people who are not connected are included. `isOld`: these people's lists of friends are still the old ones, because the
     * people have only connected or disconnected. Then the query need not look up who is a friend.
     */
    viewersOf: (dids: readonly Did[], isOld: boolean) =>
      query<Row>(isOld ? ask.oldViewers : ask.viewers, JSON.stringify(dids)),

    /**
     * Returns whose presence these people can see: friends, if each allows the other, and people who let them see only a rough time (the
     * mode "fuzzy").
     */
    async seenBy(dids: readonly Did[]) {
      const list = JSON.stringify(dids);
      return { fuzzy: await query<Row>(ask.fuzzy, list), friends: await query<Row>(ask.friends, list) };
    },

    /**
     * Stores when these people were last online. With the mode "fuzzy", the stored time is too early by a random amount. Otherwise friends
     * could calculate the exact time from the moment when "within an hour" changes to "today".
     */
    noteSeen: (dids: readonly Did[], at = now()) =>
      query(
        `UPDATE presence SET last_seen = CASE mode WHEN 'fuzzy' THEN CAST(? AS BIGINT) ELSE CAST(? AS BIGINT) END
         WHERE did IN (SELECT value FROM json_each(?))`,
        at - Math.floor(random() * MAX_RANDOM_SHIFT_OF_FUZZY_LAST_SEEN_MS),
        at,
        JSON.stringify(dids),
      ),

    /**
     * Stores which people are connected to this gateway (`here`), and which are not any more (`absent`). `isShown`: the person has said how
     * they want to be seen, so others may see them. Returns those people in `here` whose entry in the database is new or has changed.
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
