/**
 * Limits how many bytes each person can store at the gateway besides files: envelopes that wait for their recipients, commits of groups,
 * and copies of their account. Ordinary use stays far below the limit.
 */
import type { Did } from '../src/foundation/records';
import type { Chores } from './chores';
import { DID_LENGTH } from './credentials';
import type { Refusals } from './refusals';
import type { Settings } from './settings';
import type { Sources } from './sources';
import { one, type Query, type Store } from './store/store';

const CLEAR_CACHE_OF_STORAGE_USE_ABOVE_ACCOUNTS = 50_000;
const ACCOUNT_STORAGE_USE_REFRESH_INTERVAL_MS = 10_000;
/** Envelopes above this size count as files, which may fill only a part of the disk. Messages that people type are smaller. */
const ENVELOPE_COUNTS_AS_FILE_ABOVE_BYTES = 8_192;

type Deps = {
  store: Store;
  /**
   * Adds up how much space each person uses. This is needed if several gateways share a database, because they write a separate row for
   * each change.
   */
  addUp(): Promise<unknown>;
  sources: Sources;
  chores: Chores;
  settings: Settings;
  noteRefusal: Refusals;
  report(event: string, error: unknown): void;
};

/** How many bytes a person has stored. `unsaved` is the part of this number that this gateway has not written to the database yet. */
type Usage = { bytes: number; unsaved: number };

export function createAllowances({ store, addUp, sources, chores, settings, noteRefusal, report }: Deps) {
  const { query } = store;
  const known = new Map<Did, Usage>();
  const changed = new Map<Did, Usage>();
  /** People whose number of stored bytes was changed directly in the database, so this gateway has to read it again. */
  const changedInDatabase = new Set<Did>();

  /**
   * Writes to the database how many bytes of data each person has added or deleted. Uses one SQL statement for all people, because a
   * statement for each person would take as long as storing an envelope.
   */
  const noteAll = (ask: Query, changes: readonly (readonly [did: Did, bytes: number])[]) =>
    ask(
      `INSERT INTO text_usage
       SELECT substr(value, 1, ${DID_LENGTH}), CAST(substr(value, ${DID_LENGTH + 1}) AS BIGINT) FROM json_each(?) WHERE true
       ON CONFLICT (did) DO UPDATE SET bytes = text_usage.bytes + excluded.bytes`,
      JSON.stringify(changes.map(([did, bytes]) => did + bytes)),
    );

  async function save() {
    const changes: [Did, number][] = [];
    for (const [did, usage] of changed) {
      if (usage.unsaved) changes.push([did, usage.unsaved]);
      usage.unsaved = 0;
    }
    changed.clear();
    if (changes.length) await noteAll(query, changes);
  }

  async function refreshUsage() {
    const dids = JSON.stringify([...changedInDatabase]);
    // People are removed from `changedInDatabase` before the query. So if a person's stored data changes while the query runs, its size is
    // read again the next time.
    changedInDatabase.clear();
    await addUp();
    const sums = 'SELECT did, bytes FROM text_usage WHERE did IN (SELECT value FROM json_each(?))';
    for (const { did, bytes } of await query<{ did: Did; bytes: number }>(sums, dids)) {
      const usage = known.get(did);
      if (!usage) continue;
      const before = usage.bytes;
      usage.bytes = bytes + usage.unsaved;
      // Recipients may have fetched this person's envelopes from other gateways, so the person uses less space now. The person's network
      // address gets this space back, too.
      sources.add(did, usage.bytes - before);
    }
    if (known.size > CLEAR_CACHE_OF_STORAGE_USE_ABOVE_ACCOUNTS) known.clear();
  }
  chores.every(ACCOUNT_STORAGE_USE_REFRESH_INTERVAL_MS, refreshUsage);

  let sweptUpTo = '';
  // Deletes the rows of people who store nothing any more. Accounts cost nothing, and otherwise each would leave a row forever.
  chores.every(ACCOUNT_STORAGE_USE_REFRESH_INTERVAL_MS, async () => {
    const part = await one(
      query<{ last: Did | null }>(
        'SELECT max(did) AS last FROM (SELECT did FROM text_usage WHERE did > ? ORDER BY did LIMIT 5000) AS part',
        sweptUpTo,
      ),
    );
    const from = sweptUpTo;
    sweptUpTo = part?.last ?? '';
    if (part?.last) await query('DELETE FROM text_usage WHERE did > ? AND did <= ? AND bytes = 0', from, part.last);
  });

  /**
   * For a person who is not in memory yet, the number of stored bytes begins with 0. The number from the database is added a moment later.
   */
  function usageOf(did: Did): Usage {
    const found = known.get(did);
    if (found) return found;
    const usage = { bytes: 0, unsaved: 0 };
    known.set(did, usage);
    one(query<{ bytes: number }>('SELECT bytes FROM text_usage WHERE did = ?', did)).then(
      (saved) => {
        usage.bytes += saved?.bytes ?? 0;
      },
      (error) => report('nobody knows how much somebody has left here', error),
    );
    return usage;
  }

  return {
    /**
     * Whether `bytes` more can be stored for this person. `isTaken`: the recipients are online and fetch the envelope immediately, so the
     * limit for the sender's address is higher.
     */
    hasRoom(did: Did, bytes: number, isTaken = false): boolean {
      if (usageOf(did).bytes + bytes <= settings.textQuotaBytes)
        return (bytes > ENVELOPE_COUNTS_AS_FILE_ABOVE_BYTES ? sources.hasRoomForFile : sources.hasRoom)(
          did,
          bytes,
          isTaken,
        );
      noteRefusal(did, 'has filled the room that one person has for texts', 'HALVEX_TEXTS_MB');
      return false;
    },
    /**
     * Changes in the database how many bytes this person has stored. Pass the `query` of the transaction that stores the data as `ask`, so
     * that both are committed together. Afterwards call `use`, which counts the bytes in memory.
     */
    note: (ask: Query, did: Did, bytes: number) => noteAll(ask, [[did, bytes]]),
    /**
     * Changes how many bytes a person has stored; `bytes` is negative when data was deleted. `isNoted`: the change is already in the
     * database. Otherwise the next `save` writes it.
     */
    use(did: Did, bytes: number, isNoted = false) {
      const usage = usageOf(did);
      usage.bytes += bytes;
      sources.add(did, bytes);
      if (isNoted) return void changedInDatabase.add(did);
      usage.unsaved += bytes;
      changed.set(did, usage);
    },
    /** Returns the person who has stored the most bytes at this gateway, files included. */
    heaviest: () =>
      one(
        query<{ did: Did; bytes: number }>(`
          SELECT did, sum(bytes) AS bytes FROM (SELECT did, bytes FROM text_usage UNION ALL SELECT did, bytes FROM files) AS kept
          GROUP BY did ORDER BY 2 DESC LIMIT 1`),
      ),
    save,
    /**
     * Forgets how many bytes each person has stored. After a failed commit of the database, these numbers are wrong, and have to be read
     * again.
     */
    reload() {
      known.clear();
      changed.clear();
    },
  };
}
export type Allowances = ReturnType<typeof createAllowances>;
