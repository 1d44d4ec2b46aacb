/**
 * Three people write, edit, react and send photos, while connections, pages, clocks, disks and the gateway fail at random. In the end all
 * must have the same messages. Then one of them moves to a new phone. A seed repeats the same schedule, but not the exact timing.
 */
import type { Browser } from 'playwright';
import { compare } from './compare';
import { createDevice, type Device } from './device';
import { openGateway } from './gateway';
import { openLine } from './line';
import { newPhone } from './newPhone';
import { openRooms } from './rooms';
import { createSchedule } from './schedule';

/** A random generator for numbers from 0 to 1 (mulberry32). */
function chance(seed: number) {
  let state = seed >>> 0;
  return () => {
    state = (state + 0x6d2b79f5) | 0;
    let t = Math.imul(state ^ (state >>> 15), 1 | state);
    t = (t + Math.imul(t ^ (t >>> 7), 61 | t)) ^ t;
    return ((t ^ (t >>> 14)) >>> 0) / 4_294_967_296;
  };
}

export type StormOptions = { browser: Browser; seed: number; forMs: number; log(line: string): void };

/** Runs the test, and returns what went wrong, as sentences. An empty list means success. */
export async function storm({ browser, seed, forMs, log: write }: StormOptions): Promise<string[]> {
  const began = Date.now();
  const log = (line: string) => write(`${((Date.now() - began) / 1000).toFixed(2).padStart(7)} ${line}`);
  const problems: string[] = [];
  const gateway = await openGateway();
  const firstAt = { has: new Map<string, number>(), read: new Map<string, number>() };
  const note = (what: 'has' | 'read', key: string, reader: string, at: number) => {
    const id = `${key} ${reader}`;
    firstAt[what].set(id, Math.min(at, firstAt[what].get(id) ?? at));
  };
  const people: Device[] = [];
  try {
    for (const name of ['ada', 'ben', 'cal'])
      people.push(
        await createDevice({ browser, name: `${name}_${seed}`, line: await openLine(gateway.port), note, log }),
      );
    await Promise.all(people.map((person) => person.signUp()));
    const rooms = await openRooms(people);

    const run = createSchedule({ random: chance(seed), gateway, people, rooms, log });
    log('the storm begins');
    await run.forMs(forMs);
    log('the line is good');
    await run.calm();
    problems.push(...(await compare(people, rooms, run.written, gateway, log)));
    for (const person of people) await person.noteKept();
    for (const [key, readAt] of firstAt.read) {
      const earlyMs = (firstAt.has.get(key) ?? Infinity) - readAt;
      if (earlyMs > 0) problems.push(`${key} was called read ${earlyMs.toFixed(1)} ms before it stood there`);
    }
    // Begin a new sequence of random numbers, so that a seed always repeats the same test of the new phone. How many numbers the steps
    // before it have used depends on timing.
    if (!problems.length)
      problems.push(...(await newPhone({ random: chance(~seed), gateway, reader: people[1]!, rooms, log })));
    return problems;
  } finally {
    for (const person of people) {
      person.line.close();
      await person.end();
    }
    await gateway.stop();
  }
}
