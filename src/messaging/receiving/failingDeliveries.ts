/**
 * The list of failing deliveries, which are processed after all others: those that could not be processed although others could, and those
 * with which the page froze twice while nothing else was being processed. Stored in local storage, which is written without delay, because
 * a frozen page cannot write any more.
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

/** In this key of local storage, "hard" is an old word for "failing". */
const FAILING_INCOMING_DELIVERIES_STORAGE_KEY = 'halvex_delivery_dedup_v2:hard' satisfies LocalName;
/** The name in local storage of the id of the delivery that is being processed. If the page freezes, the next page finds the id there. */
const INCOMING_DELIVERY_IN_PROGRESS_STORAGE_KEY = 'halvex_delivery_dedup_v2:in-hand' satisfies LocalName;
const MAX_REMEMBERED_DELIVERIES_TO_RETRY_LAST = 1_000;
/**
 * The app stores which delivery it is processing, to find the cause if the page freezes. While it processes several deliveries, it stores
 * this instead of an id, because any of them could be the cause.
 */
const PLACEHOLDER_ID_OF_SEVERAL_DELIVERIES_IN_PROGRESS = '*';
/** After the page froze and was loaded again, it processes this many deliveries one at a time, to find out which one causes the freeze. */
const DELIVERIES_PROCESSED_SEQUENTIALLY_AFTER_PAGE_FREEZE = 100;

const loadIds = (key: LocalName) =>
  readList(readLocalJson(key), MAX_REMEMBERED_DELIVERIES_TO_RETRY_LAST, (id) => readFilledText(id)) ?? [];

export function createFailingDeliveries() {
  let failing: Set<string> | undefined;
  const inProgress = new Set<string>();
  let noted = '';
  /** After a freeze of the page: how many more deliveries are processed one at a time. */
  let isolatedLeft = 0;

  /**
   * Reads the stored list of failing deliveries when it is first needed. If the page froze and was loaded again, also notes with which
   * delivery that happened.
   */
  function load(): Set<string> {
    if (failing) return failing;
    failing = new Set(loadIds(FAILING_INCOMING_DELIVERIES_STORAGE_KEY));
    const last = readLocal(INCOMING_DELIVERY_IN_PROGRESS_STORAGE_KEY);
    if (!last) return failing;
    removeLocal(INCOMING_DELIVERY_IN_PROGRESS_STORAGE_KEY);
    isolatedLeft = DELIVERIES_PROCESSED_SEQUENTIALLY_AFTER_PAGE_FREEZE;
    const suspects = loadIds(`${FAILING_INCOMING_DELIVERIES_STORAGE_KEY}:once`);
    if (suspects.includes(last)) add(last);
    else if (last !== PLACEHOLDER_ID_OF_SEVERAL_DELIVERIES_IN_PROGRESS)
      writeLocalJson(
        `${FAILING_INCOMING_DELIVERIES_STORAGE_KEY}:once`,
        [...suspects, last].slice(-MAX_REMEMBERED_DELIVERIES_TO_RETRY_LAST),
      );
    return failing;
  }

  function add(id: string) {
    load().add(id);
    writeLocalJson(
      FAILING_INCOMING_DELIVERIES_STORAGE_KEY,
      [...load()].slice(-MAX_REMEMBERED_DELIVERIES_TO_RETRY_LAST),
    );
  }

  function note() {
    const [first = ''] = inProgress;
    const now = inProgress.size > 1 ? PLACEHOLDER_ID_OF_SEVERAL_DELIVERIES_IN_PROGRESS : first;
    if (now === noted) return;
    noted = now;
    if (now) writeLocal(INCOMING_DELIVERY_IN_PROGRESS_STORAGE_KEY, now);
    else removeLocal(INCOMING_DELIVERY_IN_PROGRESS_STORAGE_KEY);
  }

  return {
    has: (id: string): boolean => load().has(id),
    add,
    delete(id: string): boolean {
      if (!load().delete(id)) return false;
      writeLocalJson(FAILING_INCOMING_DELIVERIES_STORAGE_KEY, [...load()]);
      return true;
    },

    begin(id: string): void {
      load();
      inProgress.add(id);
      note();
    },
    /** To be called when a delivery was processed, or takes so long that others may begin. In both cases, it has not frozen the page. */
    end(id: string): void {
      isolatedLeft = Math.max(0, isolatedLeft - 1);
      inProgress.delete(id);
      note();
    },
    /** Whether deliveries have to be processed one at a time, because the page froze and was loaded again. */
    mustIsolate: (): boolean => isolatedLeft > 0,
    /** To be called when the page is closed normally, so that the deliveries in progress are not suspected of having frozen it. */
    leave(): void {
      inProgress.clear();
      note();
    },
  };
}
