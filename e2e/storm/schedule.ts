/** The random actions and failures of the storm test, with how often each happens. */
import type { Page } from 'playwright';
import { appIn } from '../appInPage';
import { type Device, sendPicture } from './device';
import type { StormGateway } from './gateway';
import type { LineState } from './line';
import { leaveThreads, type Room } from './rooms';

const HOUR_MS = 3_600_000;
const SIMULATED_NIGHT_DURATION_MS = 8 * HOUR_MS;
/**
 * At most two nights are simulated. Together they are shorter than the shortest timer for disappearing messages, so no message may have
 * disappeared in the end.
 */
const MAX_SIMULATED_NIGHTS = 2;

/** A message, and what the test knows about its delivery, deletion and unsending. */
export type Written = {
  key: string;
  room: Room;
  isPhoto: boolean;
  by: string;
  /**
   * Whether the message must arrive. False if the writer's page ended at that moment, or if the app told the writer that sending had
   * failed.
   */
  isSure: boolean;
  /** `isDeleted`: somebody may have deleted the message on their own device. `deletedBy`: who has certainly done so. */
  isDeleted: boolean;
  deletedBy: string[];
  /** True if the writer tried to unsend the message. This may have failed, because the page ended or the message was too old. */
  isUnsent: boolean;
};

type Deps = {
  random(): number;
  gateway: StormGateway;
  people: readonly Device[];
  rooms: readonly Room[];
  log(line: string): void;
};
type Step = (person: Device, page: Page, room: Room) => Promise<unknown> | unknown;

export function createSchedule({ random, gateway, people, rooms, log }: Deps) {
  const written: Written[] = [];
  const pending = new Set<Promise<unknown>>();
  /** By how many milliseconds each device's clock is wrong. */
  const wrong = new Map<Device, number>();
  let count = 0;
  let nights = 0;
  let edits = 0;

  const between = (least: number, most: number) => least + random() * (most - least);
  const oneOf = <T>(list: readonly T[]): T => list[Math.floor(random() * list.length)]!;
  const wait = (ms: number) => new Promise((done) => setTimeout(done, ms));

  function begin(person: Device, room: Room, isPhoto = false): Written {
    const entry = {
      key: `${person.name.slice(0, 3)}${++count}`,
      room,
      isPhoto,
      by: person.name,
      isSure: false,
      isDeleted: false,
      deletedBy: [] as string[],
      isUnsent: false,
    };
    written.push(entry);
    return entry;
  }

  const write: Step = async (person, page, room) => {
    const entry = begin(person, room);
    const outcome = await (await appIn(page)).evaluate(
      ({ services }, [did, body]) => services.messageSender.send(did, { body }),
      [room.didFor(person), entry.key] as const,
    );
    log(`${entry.key} ${outcome}`);
    entry.isSure = outcome === 'sent' || outcome === 'parked';
  };

  const sendPhoto: Step = async (person, page, room) => {
    const entry = begin(person, room, true);
    entry.isSure = await sendPicture(page, room.didFor(person), entry.key);
    log(`${entry.key} ${entry.isSure ? 'chosen' : 'refused'}`);
  };

  const openThread: Step = async (person, page, room) =>
    (await appIn(page)).evaluate(({ services }, did) => services.threads.openThread(did), room.didFor(person));

  /** Finds the newest message that this browser tab shows in a conversation, and what the test knows about it. */
  async function newestOf(person: Device, page: Page, room: Room, by?: 'user' | 'others') {
    const did = room.didFor(person);
    const newest = await person.newest(page, did, by);
    const entry = written.find(({ key }) => key === newest?.key);
    return newest && entry && { did, id: newest.id, entry };
  }

  const deleteNewest: Step = async (person, page, room) => {
    const newest = await newestOf(person, page, room, 'others');
    if (!newest) return;
    const { did, id, entry } = newest;
    log(`  (${entry.key})`);
    // In the test's own records, mark the message as deleted first, because the page may end during the deletion.
    entry.isDeleted = true;
    await (await appIn(page)).evaluate(
      ({ services }, [did, id]) => services.messageActions.batchDeleteMessages(did, [id]),
      [did, id] as const,
    );
    entry.deletedBy.push(person.name);
  };

  /** Adds a reaction to the newest message, which may be the user's own or another person's. */
  async function reactToNewest(person: Device, page: Page, room: Room, emoji: string) {
    const newest = await newestOf(person, page, room);
    if (!newest) return;
    const { did, id, entry } = newest;
    log(`  (${entry.key})`);
    await (await appIn(page)).evaluate(
      ({ services }, [did, id, emoji]) => services.messageActions.sendReaction(did, id, emoji),
      [did, id, emoji] as const,
    );
  }

  /** Edits the writer's newest message. */
  const editNewest: Step = async (person, page, room) => {
    const newest = await newestOf(person, page, room, 'user');
    if (!newest || newest.entry.isPhoto) return;
    const { did, id, entry } = newest;
    const text = `${entry.key}~${++edits}`;
    log(`  (${text})`);
    await (await appIn(page)).evaluate(
      ({ services }, [did, id, text]) => services.messageActions.sendEdit(did, id, text),
      [did, id, text] as const,
    );
  };

  const unsendNewest: Step = async (person, page, room) => {
    const newest = await newestOf(person, page, room, 'user');
    if (!newest) return;
    const { did, id, entry } = newest;
    log(`  (${entry.key})`);
    entry.isUnsent = true;
    await (await appIn(page)).evaluate(
      async ({ store, services }, [did, id]) => {
        const message = store.get().conversations[did]?.find((row) => row.id === id);
        if (message) await services.messageActions.sendRecall(did, message);
      },
      [did, id] as const,
    );
  };

  const setClock = (person: Device) => person.setClock(nights * SIMULATED_NIGHT_DURATION_MS + (wrong.get(person) ?? 0));

  /** Simulates a night in which all devices sleep: connections end, and the clocks jump ahead, but the timers in the pages do not. */
  async function sleep() {
    for (const { line } of people) line.set('dead');
    nights++;
    gateway.advance(SIMULATED_NIGHT_DURATION_MS);
    await Promise.all(people.map(setClock));
    for (const { line } of people) line.set('good');
  }

  async function breakLine(person: Device, state: LineState, forMs: number) {
    person.line.set(state);
    await wait(forMs);
    person.line.set('good');
  }

  /**
   * Each step of the schedule with its weight, which says how often it happens. A step draws all its random numbers before it waits for
   * anything. Otherwise the timing would change them, and a seed would not repeat its schedule.
   */
  const steps: readonly [weight: number, name: string, make: () => [detail: string, step: Step]][] = [
    [30, 'writes', () => ['', write]],
    [
      6,
      'writes a few',
      () => ['', async (...where) => void (await Promise.all([1, 2, 3, 4].map(() => write(...where))))],
    ],
    [5, 'sends a photo', () => ['', sendPhoto]],
    [8, 'reads', () => ['', openThread]],
    [5, 'leaves the thread', () => ['', leaveThreads]],
    [
      3,
      'reads and closes the page',
      () => {
        const afterMs = between(0, 500);
        const isCut = random() < 0.5;
        return [
          `after ${afterMs.toFixed()} ms${isCut ? ', without a line' : ''}`,
          async (person, page, room) => {
            if (isCut) person.line.set('cut');
            await openThread(person, page, room);
            await wait(afterMs);
            await person.close(page);
            if (isCut) person.line.set('good');
            await person.open();
          },
        ];
      },
    ],
    [
      8,
      'has no good line',
      () => {
        const [state, forMs] = [oneOf(['cut', 'slow', 'dead'] as const), between(200, 5_000)];
        return [`(${state}) for ${forMs.toFixed()} ms`, (person) => breakLine(person, state, forMs)];
      },
    ],
    [3, 'meets a killed gateway', () => ['', () => gateway.kill()]],
    [5, 'reloads', () => ['', (person, page) => person.reload(page)]],
    [4, 'opens another tab', () => ['', (person) => person.tabs.length < 3 && person.open()]],
    [
      5,
      'closes a tab',
      () => [
        '',
        async (person, page) => {
          await person.close(page);
          if (!person.tabs.length) await person.open();
        },
      ],
    ],
    [
      2,
      'has a tab that crashes',
      () => [
        '',
        async (person, page) => {
          await person.crash(page);
          if (!person.tabs.length) await person.open();
        },
      ],
    ],
    [
      4,
      'sets the clock',
      () => {
        const hours = oneOf([48, 5, 0.2, 0, 0, -0.2, -5]);
        return [
          `${hours} h ahead`,
          (person) => {
            wrong.set(person, hours * HOUR_MS);
            return setClock(person);
          },
        ];
      },
    ],
    [2, 'sleeps, as all do', () => ['', () => nights < MAX_SIMULATED_NIGHTS && sleep()]],
    [3, 'deletes the newest text', () => ['', deleteNewest]],
    [
      2,
      'deletes the newest text and closes the tab',
      () => [
        '',
        async (person, page, room) => {
          await deleteNewest(person, page, room);
          await wait(50);
          await person.close(page);
          if (!person.tabs.length) await person.open();
        },
      ],
    ],
    [
      5,
      'reacts to the newest text',
      () => {
        const emoji = oneOf(['👍', '❤️', '😂']);
        return [emoji, (person, page, room) => reactToNewest(person, page, room, emoji)];
      },
    ],
    [8, 'edits the newest text', () => ['', editNewest]],
    [6, 'unsends the newest text', () => ['', unsendNewest]],
    [4, 'has a full disk', () => ['', (person) => person.refuseWrites(1_500)]],
    [
      3,
      'sets the timer',
      () => {
        const seconds = oneOf([0, 86_400, 604_800]);
        return [
          `to ${seconds} s`,
          async (person, page, room) =>
            // In this group, which has no admins, only the owner may change the timer for disappearing messages.
            (!room.isGroup || person === room.people[0]) &&
            (await appIn(page)).evaluate(
              ({ services }, [did, seconds]) => services.peerSignals.sendExpireSetting(did, seconds),
              [room.didFor(person), seconds] as const,
            ),
        ];
      },
    ],
  ];
  const hat = steps.flatMap((step) => Array.from({ length: step[0] }, () => step));

  function start(person: Device) {
    const room = oneOf(rooms.filter((room) => room.people.includes(person)));
    const [, name, make] = oneOf(hat);
    const [detail, step] = make();
    const tab = random();
    const page = person.tabs[Math.floor(tab * person.tabs.length)];
    // Skip this step if the person has no open tab, because all pages are still loading.
    if (!page) return;
    log(`${person.name} ${name} ${detail} (${room.name})`);
    const run = Promise.resolve()
      .then(() => step(person, page, room))
      .catch((error) => log(`  (${name}: ${String(error.message).split('\n')[0]})`))
      .finally(() => pending.delete(run));
    pending.add(run);
  }

  return {
    written,

    async forMs(ms: number) {
      const end = Date.now() + ms;
      while (Date.now() < end) {
        start(oneOf(people));
        await wait(between(20, 600));
      }
    },

    async calm() {
      while (pending.size) await Promise.all(pending);
      for (const person of people) {
        person.line.set('good');
        if (!person.tabs.length) await person.open();
      }
    },
  };
}
