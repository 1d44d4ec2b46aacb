import { expect, test } from 'vitest';
import { createClock } from './clock';

const HOUR_MS = 3_600_000;
const DAY_MS = 24 * HOUR_MS;

test.each(['sleeps', 'is off'])('a machine that %s for most of the day still lets old things go', (rest) => {
  let time = 1_800_000_000_000;
  let clock = createClock(() => time);
  for (let day = 0; day < 30; day++) {
    for (let hour = 0; hour < 4; hour++) {
      clock.pass(HOUR_MS);
      clock.earliest();
    }
    time += 20 * HOUR_MS;
    if (rest === 'sleeps') continue;
    const saved = clock.save();
    time = clock.now();
    clock = createClock(() => time);
    clock.resume(saved);
  }
  expect(clock.now() - clock.earliest()).toBeLessThan(4 * DAY_MS);

  // One that was wrong for some hours lets nothing go.
  const before = clock.earliest();
  time += 31 * DAY_MS;
  clock.pass(5 * HOUR_MS);
  expect(clock.earliest() - before).toBeLessThan(2 * DAY_MS);
  time -= 31 * DAY_MS;
  clock.pass(5 * HOUR_MS);
  expect(clock.earliest() - before).toBeLessThan(4 * DAY_MS);
});
