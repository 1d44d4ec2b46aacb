type Place<T> = { one: T; next?: Place<T> };
/** Each place names the next one: to take the first of an array costs more the longer it is, and a whole town may wait under one name. */
type Lane<T> = { first: Place<T>; last: Place<T> };

/** What waits under one name stays in its order, and the names take turns: a flood under one of them holds up no other. */
export function createLanes<T>() {
  const lanes = new Map<string, Lane<T>>();
  // It also comes to those that were added since, so it has ended only when nothing is left.
  let turns = lanes.entries();
  return {
    isEmpty: () => !lanes.size,
    /** Under how many names something waits. */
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
