/**
 * Deliveries that keep failing, and those that were processed alone when the page froze, if that happened twice. All others are
 * processed before them. Stored in local storage, because a frozen page can write nothing more.
 */
import {
  type LocalName,
  readLocal,
  readLocalJson,
  removeLocal,
  writeLocal,
  writeLocalJson,
} from '../../device/localStore';
import { readFilledText, readList } from '../../foundation/readers';

const FAILING_DELIVERIES_KEY = 'halvex_delivery_dedup_v2:hard' satisfies LocalName;
const DELIVERY_IN_PROGRESS_KEY = 'halvex_delivery_dedup_v2:in-hand' satisfies LocalName;
/** Only the newest ids are kept, because gateways do not store more envelopes for long. */
const MAX_FAILING_DELIVERIES = 1_000;
const SEVERAL_IN_PROGRESS = '*';
/** After a page froze, the next one processes this many deliveries one at a time, to find out which one causes it. */
const ISOLATED_DELIVERIES_AFTER_FREEZE = 100;

const loadIds = (key: LocalName) =>
  readList(readLocalJson(key), MAX_FAILING_DELIVERIES, (id) => readFilledText(id)) ?? [];

export function createFailingDeliveries() {
  let failing: Set<string> | undefined;
  const inProgress = new Set<string>();
  let noted = '';
  /** How many deliveries are still to be processed one at a time. */
  let isolatedLeft = 0;

  /** Reads the stored ids once for each page, before its first delivery. */
  function load(): Set<string> {
    if (failing) return failing;
    failing = new Set(loadIds(FAILING_DELIVERIES_KEY));
    const last = readLocal(DELIVERY_IN_PROGRESS_KEY);
    if (!last) return failing;
    removeLocal(DELIVERY_IN_PROGRESS_KEY);
    isolatedLeft = ISOLATED_DELIVERIES_AFTER_FREEZE;
    const suspects = loadIds(`${FAILING_DELIVERIES_KEY}:once`);
    if (suspects.includes(last)) add(last);
    else if (last !== SEVERAL_IN_PROGRESS)
      writeLocalJson(`${FAILING_DELIVERIES_KEY}:once`, [...suspects, last].slice(-MAX_FAILING_DELIVERIES));
    return failing;
  }

  function add(id: string) {
    load().add(id);
    writeLocalJson(FAILING_DELIVERIES_KEY, [...load()].slice(-MAX_FAILING_DELIVERIES));
  }

  function note() {
    const [first = ''] = inProgress;
    const now = inProgress.size > 1 ? SEVERAL_IN_PROGRESS : first;
    if (now === noted) return;
    noted = now;
    if (now) writeLocal(DELIVERY_IN_PROGRESS_KEY, now);
    else removeLocal(DELIVERY_IN_PROGRESS_KEY);
  }

  return {
    has: (id: string): boolean => load().has(id),
    add,
    delete(id: string): boolean {
      if (!load().delete(id)) return false;
      writeLocalJson(FAILING_DELIVERIES_KEY, [...load()]);
      return true;
    },

    begin(id: string): void {
      load();
      inProgress.add(id);
      note();
    },
    /** The delivery ended without freezing the page. */
    end(id: string): void {
      isolatedLeft = Math.max(0, isolatedLeft - 1);
      inProgress.delete(id);
      note();
    },
    /** Whether each delivery has to be processed alone. */
    mustIsolate: (): boolean => isolatedLeft > 0,
    /** The page ends normally, so no delivery in progress is to blame. */
    leave(): void {
      inProgress.clear();
      note();
    },
  };
}
