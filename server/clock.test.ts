import { expect, inject, test } from 'vitest';
import { createClock, wasDoubted } from './clock';
import { runGateway } from './testing/runGateway';
import { connectTestClient } from './testing/testClient';

const HOUR_MS = 3_600_000;
const DAY_MS = 24 * HOUR_MS;

test.each(['sleeps', 'is off'])(
  'old data is still deleted on a machine that %s for most of the day, although the gateway then doubts its clock',
  (rest) => {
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
    expect(clock.tell().earliest).toBeCloseTo(clock.earliest(), -3);

    // A clock that was wrong for only some hours must not cause any deletion.
    const before = clock.earliest();
    time += 31 * DAY_MS;
    clock.pass(5 * HOUR_MS);
    expect(clock.earliest() - before).toBeLessThan(2 * DAY_MS);
    time -= 31 * DAY_MS;
    clock.pass(5 * HOUR_MS);
    expect(clock.earliest() - before).toBeLessThan(4 * DAY_MS);
  },
);

/** A gateway's clock on a machine whose time is wrong by `wrongByMs`. */
function wrongClock(machineUpMs?: number) {
  const world = { time: 1_800_000_000_000, wrongByMs: 0 };
  const clock = createClock(() => world.time + world.wrongByMs, machineUpMs);
  return { world, clock };
}

test('envelopes never get an earlier time than those before them, even if the clock is set back by some minutes', () => {
  const { world, clock } = wrongClock();
  const minutes = (count: number) => count * 60_000;
  let [last, passedMs] = [clock.mailTime(), 0];
  for (const wrongBy of [10, 0, -14, -31 * 24 * 60, -14]) {
    world.wrongByMs = minutes(wrongBy);
    for (let minute = 0; minute < 60; minute++) {
      const time = clock.mailTime();
      expect(time, `${wrongBy} minutes`).toBeGreaterThanOrEqual(last);
      last = time;
      clock.pass(minutes(1));
      passedMs += minutes(1);
    }
    // An hour later, the gateway's time is the same as that of the machine again.
    if (wrongBy > -60) expect(clock.now(), `${wrongBy} minutes`).toBe(world.time + passedMs + world.wrongByMs);
  }
});

test('if the machine’s clock jumps by weeks, the gateway deletes nothing because of this during the next hours', () => {
  const { world, clock } = wrongClock();
  let passedMs = 0;
  const daysOff = (time: number) => Math.round((time - world.time - passedMs) / DAY_MS) + 0;
  for (const [wrongDays, hours, earliest, now, isDoubted] of [
    [0, 1, 0, 0, false],
    [31, 5, 0, 31, true],
    [0, 5, 0, 0, false],
    [-31, 5, -31, 0, true],
    [31, 5, 0, 31, true],
    [31, 2, 31, 31, false],
  ] as const) {
    world.wrongByMs = wrongDays * DAY_MS;
    clock.now();
    clock.pass(hours * HOUR_MS);
    passedMs += hours * HOUR_MS;
    const seen = [daysOff(clock.earliest()), daysOff(clock.now()), clock.tell().isDoubted ?? false];
    expect(seen, `${wrongDays} days, for ${hours} hours`).toEqual([earliest, now, isDoubted]);
    expect(wasDoubted(clock.mailTime())).toBe(isDoubted);
  }
});

test('the clock of a machine that has just started is doubted, because it may show when the machine was switched off', () => {
  const { clock } = wrongClock(2 * 60_000);
  expect(clock.tell()).toMatchObject({ isDoubted: true });
  clock.pass(8 * 60_000);
  expect(clock.tell()).not.toHaveProperty('isDoubted');
});

// Skipped with PostgreSQL, because gateways with a shared database use the time of the database and not that of their machine.
test.skipIf(inject('postgresUrl'))(
  'apps are told that the time is in doubt after a clock jump, and the log names each jump once',
  async () => {
    let ahead = 0;
    const said: string[] = [];
    const gateway = await runGateway({ clock: () => Date.now() + ahead, log: (line) => void said.push(line) });
    const ann = await connectTestClient(gateway.origin);
    /**
     * Sends a heartbeat. Returns by how many days the time in the answer is wrong, and whether the gateway says that it doubts its clock.
     */
    const hear = async () => {
      await ann.receipt();
      const pong = ann.events.filter((one) => one.event === 'HEARTBEAT_PONG').at(-1)!;
      await gateway.advance(6_000);
      return [Math.round((pong.ts! - Date.now()) / DAY_MS) + 0, pong.isDoubted];
    };
    const heard = [];
    for (const days of [0, 40, -40, 0]) {
      ahead = days * DAY_MS;
      heard.push(await hear());
    }
    expect(heard).toEqual([
      [0, undefined],
      [40, true],
      [0, true],
      [0, undefined],
    ]);
    expect(said.filter((line) => line.includes('clock'))).toEqual([
      expect.stringContaining('ahead by 40 days'),
      expect.stringContaining('back by 40 days'),
      expect.stringContaining('trusted again'),
    ]);
  },
);
