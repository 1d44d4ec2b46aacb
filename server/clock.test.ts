import { expect, inject, test } from 'vitest';
import { createClock } from './clock';
import { runGateway } from './testing/runGateway';
import { connectTestClient } from './testing/testClient';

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

// Several gateways go by the clock of their database.
test.skipIf(inject('postgresUrl'))(
  'apps hear what the time can be while it has only just jumped, and the host reads of each jump once',
  async () => {
    let ahead = 0;
    const said: string[] = [];
    const gateway = await runGateway({ clock: () => Date.now() + ahead, log: (line) => void said.push(line) });
    const ann = await connectTestClient(gateway.origin);
    /** Days from now, as the next answer to a heartbeat names them. */
    const hear = async () => {
      await ann.receipt();
      const pong = ann.events.filter((one) => one.event === 'HEARTBEAT_PONG').at(-1)!;
      const days = (time?: number) => time && Math.round((time - Date.now()) / DAY_MS) + 0;
      await gateway.advance(6_000);
      return [days(pong.ts), days(pong.earliest), days(pong.latest)];
    };
    const heard = [];
    for (const days of [0, 40, -40, 0]) {
      ahead = days * DAY_MS;
      heard.push(await hear());
    }
    expect(heard).toEqual([
      [0, 0, undefined],
      [40, 0, undefined],
      [-40, -40, 0],
      [0, 0, undefined],
    ]);
    expect(said.filter((line) => line.includes('clock'))).toEqual([
      expect.stringContaining('ahead by 40 days'),
      expect.stringContaining('back by 40 days'),
      expect.stringContaining('trusted again'),
    ]);
  },
);
