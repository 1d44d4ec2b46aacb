import { expect, test } from 'vitest';
import type { Did } from '../../../src/foundation/records';
import { createPlaces } from './places';

test('after a crash of the database, the gateway tells it again who is connected, even if it crashes twice within a moment', async () => {
  const [ann, bob] = ['did:quor:a', 'did:quor:b'];
  const here = new Set<Did>([ann]);
  /** The people whom the simulated database lists as connected to this gateway. */
  const named = new Set<string>();
  const answers: (() => void)[] = [];
  const places = createPlaces({
    own: 'g1',
    sockets: () => ({ isOnline: (did) => here.has(did), dids: () => here.keys() }),
    report: (_event, error) => expect.unreachable(String(error)),
    onPlaced() {},
    postgres: {
      async query(sql: string, _place: string, dids: string) {
        await new Promise<void>((resolve) => answers.push(resolve));
        if (sql.startsWith('UPDATE')) named.clear();
        else for (const did of dids.slice(1, -1).split(',')) named.add(did);
        return [];
      },
    } as never,
  });
  /** Answers all database queries of the tested code, one after the other, until no new ones come. */
  const settle = async () => {
    for (let quiet = 0; quiet < 5; quiet++) {
      await new Promise(setImmediate);
      if (answers.length) quiet = 0;
      answers.shift()?.();
    }
  };

  places.placeAnew();
  await expect.poll(() => answers.length).toBe(1);
  answers.shift()!();
  // The gateway is telling the database that Ann is connected when the database crashes again.
  await expect.poll(() => answers.length).toBe(1);
  here.add(bob);
  places.placeAnew();
  await settle();
  expect([...named].sort()).toEqual([ann, bob]);
  expect([places.has(ann), places.has(bob)]).toEqual([true, true]);
});
