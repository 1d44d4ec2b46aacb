type Place<T> = { one: T; next?: Place<T> };
/**
 * A linked list, because removing the first entry of an array takes longer the longer it is, and thousands of people may wait under one
 * name.
 */
type Lane<T> = { first: Place<T>; last: Place<T> };

/**
 * A queue whose entries each have a name, such as that of a sender. The names take turns, so that a flood under one name does not hold up
 * others. Entries under the same name stay in order.
 */
export function createFairQueue<T>() {
  const lanes = new Map<string, Lane<T>>();
  // This iterator also reaches names that were added after its start, so it only ends when the queue is empty.
  let turns = lanes.entries();
  return {
    isEmpty: () => !lanes.size,
    /** The number of names under which entries wait. */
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
