/** What may happen to two people at any moment, and how often. */
import type { Page } from 'playwright';
import { appIn } from '../appInPage';
import type { Device } from './device';
import type { StormGateway } from './gateway';
import type { LineState } from './line';

const HOUR = 3_600_000;
const NIGHT_MS = 8 * HOUR;
/** Fewer hours than the shortest timer, so that no text may have disappeared at the end. */
const MOST_NIGHTS = 2;

export async function leaveThreads({ tabs }: Device) {
  for (const page of tabs) await (await appIn(page)).evaluate(({ services }) => services.threads.exitThreadView());
}

/** Of each text: who wrote it, and who deleted it on their own device. */
export type Written = {
  key: string;
  by: string;
  /** False when its page died at that moment, or its writer was told that it could not be sent. */
  isSure: boolean;
  /** Perhaps, by somebody on their own device; and by whom for sure. */
  isDeleted: boolean;
  deletedBy: string[];
  /** Those whose page died meanwhile stay so: nobody knows whether they were made. */
  reactionsUnderWay: number;
};

type Deps = { random(): number; gateway: StormGateway; people: [Device, Device]; log(line: string): void };

export function createSchedule({ random, gateway, people, log }: Deps) {
  const written: Written[] = [];
  const pending = new Set<Promise<unknown>>();
  /** How wrong each clock is. */
  const wrong = new Map<Device, number>();
  let count = 0;
  let nights = 0;

  const between = (least: number, most: number) => least + random() * (most - least);
  const oneOf = <T>(list: readonly T[]): T => list[Math.floor(random() * list.length)]!;
  const wait = (ms: number) => new Promise((done) => setTimeout(done, ms));
  const other = (person: Device) => people[person === people[0] ? 1 : 0];

  async function write(person: Device, page: Page) {
    const entry = {
      key: `${person.name.slice(0, 3)}${++count}`,
      by: person.name,
      isSure: false,
      isDeleted: false,
      deletedBy: [] as string[],
      reactionsUnderWay: 0,
    };
    written.push(entry);
    const outcome = await (await appIn(page)).evaluate(
      ({ services }, [did, body]) => services.messageSender.send(did, { body }),
      [other(person).did, entry.key] as const,
    );
    log(`${entry.key} ${outcome}`);
    entry.isSure = outcome === 'sent' || outcome === 'parked';
  }

  const openThread = async (person: Device, page: Page) =>
    (await appIn(page)).evaluate(({ services }, did) => services.threads.openThread(did), other(person).did);

  /** The newest that the other wrote, in this tab. */
  async function deleteNewest(person: Device, page: Page) {
    const app = await appIn(page);
    const newest = await app.evaluate(({ store }, did) => {
      const message = store.get().conversations[did]?.findLast(({ isSelf, isSystem }) => !isSelf && !isSystem);
      return message && { id: message.id, key: message.text.match(/(ada|ben)\d+/)?.[0] };
    }, other(person).did);
    const entry = written.find(({ key }) => key === newest?.key);
    if (!newest || !entry) return;
    log(`  (${entry.key})`);
    // Its page may die at that moment.
    entry.isDeleted = true;
    await app.evaluate(({ services }, [did, id]) => services.messageActions.batchDeleteMessages(did, [id]), [
      other(person).did,
      newest.id,
    ] as const);
    entry.deletedBy.push(person.name);
  }

  /** Whoever wrote it. */
  async function reactToNewest(person: Device, page: Page, emoji: string) {
    const app = await appIn(page);
    const newest = await app.evaluate(({ store }, did) => {
      const message = store.get().conversations[did]?.findLast(({ isSystem }) => !isSystem);
      return message && { id: message.id, key: message.text.match(/(ada|ben)\d+/)?.[0] };
    }, other(person).did);
    const entry = written.find(({ key }) => key === newest?.key);
    if (!newest || !entry) return;
    // Its page may die at that moment.
    entry.reactionsUnderWay++;
    await app.evaluate(({ services }, [did, id, emoji]) => services.messageActions.sendReaction(did, id, emoji), [
      other(person).did,
      newest.id,
      emoji,
    ] as const);
    entry.reactionsUnderWay--;
  }

  const setClock = (person: Device) => person.setClock(nights * NIGHT_MS + (wrong.get(person) ?? 0));

  /** Both devices sleep: their lines die, and in the morning the page's own count of time has missed the night. */
  async function sleep() {
    for (const { line } of people) line.set('dead');
    nights++;
    gateway.advance(NIGHT_MS);
    await Promise.all(people.map(setClock));
    for (const { line } of people) line.set('good');
  }

  async function breakLine(person: Device, state: LineState, forMs: number) {
    person.line.set(state);
    await wait(forMs);
    person.line.set('good');
  }

  type Step = (person: Device, page: Page) => Promise<unknown> | unknown;
  /** How often, and what. A step draws its numbers before it waits, so that they follow from the seed alone. */
  const steps: readonly [weight: number, name: string, make: () => [detail: string, step: Step]][] = [
    [30, 'writes', () => ['', write]],
    [
      6,
      'writes a few',
      () => ['', async (person, page) => void (await Promise.all([1, 2, 3, 4].map(() => write(person, page))))],
    ],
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
          async (person, page) => {
            if (isCut) person.line.set('cut');
            await openThread(person, page);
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
            wrong.set(person, hours * HOUR);
            return setClock(person);
          },
        ];
      },
    ],
    [2, 'sleeps, as the other does', () => ['', () => nights < MOST_NIGHTS && sleep()]],
    [3, 'deletes the newest text', () => ['', deleteNewest]],
    [
      2,
      'deletes the newest text and closes the tab',
      () => [
        '',
        async (person, page) => {
          await deleteNewest(person, page);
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
        return [emoji, (person, page) => reactToNewest(person, page, emoji)];
      },
    ],
    [4, 'has a full disk', () => ['', (person) => person.refuseWrites(1_500)]],
    [
      3,
      'sets the timer',
      () => {
        const seconds = oneOf([0, 86_400, 604_800]);
        return [
          `to ${seconds} s`,
          async (person, page) =>
            (await appIn(page)).evaluate(
              ({ services }, [did, seconds]) => services.peerSignals.sendExpireSetting(did, seconds),
              [other(person).did, seconds] as const,
            ),
        ];
      },
    ],
  ];
  const hat = steps.flatMap((step) => Array.from({ length: step[0] }, () => step));

  function start(person: Device) {
    const [, name, make] = oneOf(hat);
    const [detail, step] = make();
    const tab = random();
    const page = person.tabs[Math.floor(tab * person.tabs.length)];
    // All of its pages are just starting.
    if (!page) return;
    log(`${person.name} ${name} ${detail}`);
    const run = Promise.resolve()
      .then(() => step(person, page))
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
