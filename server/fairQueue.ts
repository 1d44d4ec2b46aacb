type Place<T> = { one: T; next?: Place<T> };
/**
 * All entries of the queue with the same name. This is a linked list and not an array, because removing the first entry of a long array is
 * slow.
 */
type Lane<T> = { first: Place<T>; last: Place<T> };

/**
 * A queue in which each entry has a name, such as that of its sender. The names take turns, so that thousands of entries under one name do
 * not delay the entries of others. Entries with the same name stay in order.
 */
export function createFairQueue<T>() {
  const lanes = new Map<string, Lane<T>>();
  // Goes through the names in the queue. `take` moves a name to the end as long as it has further entries, so this iterator ends only when
  // the queue is empty.
  let turns = lanes.entries();
  return {
    isEmpty: () => !lanes.size,
    /** The number of different names in the queue, and not of its entries. */
    count: () => lanes.size,
    add(name: string, one: T) {
      const lane = lanes.get(name);
      const place: Place<T> = { one };
      if (!lane) {
        lanes.set(name, { first: place, last: place });
        return;
      }
      lane.last.next = place;
      lane.last = place;
    },
    take(): T | undefined {
      let turn = turns.next();
      if (turn.done) {
        turns = lanes.entries();
        turn = turns.next();
      }
      if (turn.done) return undefined;
      const [name, lane] = turn.value;
      const { one, next } = lane.first;
      lanes.delete(name);
      if (next) {
        lane.first = next;
        lanes.set(name, lane);
      }
      return one;
    },
  };
}
