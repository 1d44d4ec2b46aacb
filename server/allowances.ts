/**
 * What each person may leave here besides files: letters that wait for others, commits of groups, copies of their account.
 * No honest use comes near the limit, since a refused commit has no answer.
 */
import type { Did } from '../src/foundation/records';
import type { Chores } from './chores';
import { DID_LENGTH } from './credentials';
import type { Refusals } from './refusals';
import type { Settings } from './settings';
import type { Sources } from './sources';
import { one, type Query, type Store } from './store/store';

const MOST_KNOWN = 50_000;
const LOOK_MS = 10_000;
/** No text is longer that people write to each other. */
const LONG_BYTES = 8_192;

type Deps = {
  store: Store;
  /** Several gateways note what each letter changes, and add it up now and then. */
  addUp(): Promise<unknown>;
  sources: Sources;
  chores: Chores;
  settings: Settings;
  noteRefusal: Refusals;
  report(event: string, error: unknown): void;
};

/** Several gateways may count for one person, so each writes what it has added. */
type Usage = { bytes: number; unsaved: number };

export function createAllowances({ store, addUp, sources, chores, settings, noteRefusal, report }: Deps) {
  const { query } = store;
  const known = new Map<Did, Usage>();
  const changed = new Map<Did, Usage>();
  /** People whose sums change elsewhere, too. */
  const noted = new Set<Did>();

  /** One statement for all: each of its own would cost as much as to write a letter. */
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

  async function lookAnew() {
    const dids = JSON.stringify([...noted]);
    // What changes from now on is looked at next time.
    noted.clear();
    await addUp();
    const sums = 'SELECT did, bytes FROM text_usage WHERE did IN (SELECT value FROM json_each(?))';
    for (const { did, bytes } of await query<{ did: Did; bytes: number }>(sums, dids)) {
      const usage = known.get(did);
      if (!usage) continue;
      const before = usage.bytes;
      usage.bytes = bytes + usage.unsaved;
      // Mostly letters that were read on other gateways: their room is free again for this address, too.
      sources.add(did, usage.bytes - before);
    }
    if (known.size > MOST_KNOWN) known.clear();
  }
  chores.every(LOOK_MS, lookAnew);

  let sweptUpTo = '';
  // Accounts are free, and each of them would leave a row for good.
  chores.every(LOOK_MS, async () => {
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

  /** Whoever was not asked about before has left nothing until the database says otherwise, a moment later. */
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
    /** `isTaken`: by people who are there. */
    hasRoom(did: Did, bytes: number, isTaken = false): boolean {
      if (usageOf(did).bytes + bytes <= settings.textQuotaBytes)
        return (bytes > LONG_BYTES ? sources.hasRoomForFile : sources.hasRoom)(did, bytes, isTaken);
      noteRefusal(did, 'has filled the room that one person has for texts', 'HALVEX_TEXTS_MB');
      return false;
    },
    /** Writes what changes together with the thing itself, by the `query` that writes the thing. `use` then has to hear of it, too. */
    note: (ask: Query, did: Did, bytes: number) => noteAll(ask, [[did, bytes]]),
    /** Fewer than none when something of theirs is gone. `isNoted`: that is written already, and else by the next `save`. */
    use(did: Did, bytes: number, isNoted = false) {
      const usage = usageOf(did);
      usage.bytes += bytes;
      sources.add(did, bytes);
      if (isNoted) return void noted.add(did);
      usage.unsaved += bytes;
      changed.set(did, usage);
    },
    /** Whoever has left the most here, files included. */
    heaviest: () =>
      one(
        query<{ did: Did; bytes: number }>(`
          SELECT did, sum(bytes) AS bytes FROM (SELECT did, bytes FROM text_usage UNION ALL SELECT did, bytes FROM files) AS kept
          GROUP BY did ORDER BY 2 DESC LIMIT 1`),
      ),
    save,
    /** After a lost commit the disk holds the truth. */
    reload() {
      known.clear();
      changed.clear();
    },
  };
}
export type Allowances = ReturnType<typeof createAllowances>;
