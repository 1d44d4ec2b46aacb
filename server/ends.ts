/** Whatever was begun ends in the opposite order, also when what should have followed could not begin. */
export function createEnds() {
  const ends: (() => unknown)[] = [];
  return {
    /** Each part names its own end as soon as it has begun. */
    add: (end: () => unknown) => void ends.push(end),
    async run() {
      for (let end = ends.pop(); end; end = ends.pop()) await end();
    },
  };
}
export type Ends = ReturnType<typeof createEnds>;
