/** What waits under one name stays in its order, and the names take turns: a flood under one of them holds up no other. */
export function createLanes<T>() {
  const lanes = new Map<string, T[]>();
  // It also comes to those that were added since, so it has ended only when nothing is left.
  let turns = lanes.entries();
  return {
    isEmpty: () => !lanes.size,
    /** Under how many names something waits. */
    count: () => lanes.size,
    add(name: string, one: T) {
      const lane = lanes.get(name);
      if (lane) lane.push(one);
      else lanes.set(name, [one]);
    },
    take(): T | undefined {
      let turn = turns.next();
      if (turn.done) {
        turns = lanes.entries();
        turn = turns.next();
      }
      if (turn.done) return undefined;
      const [name, lane] = turn.value;
      const one = lane.shift();
      lanes.delete(name);
      if (lane.length) lanes.set(name, lane);
      return one;
    },
  };
}
