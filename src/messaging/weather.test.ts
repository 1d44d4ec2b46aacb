/**
 * Random schedules: users with several tabs write, edit, unsend and react while connections, tabs, disks, clocks and the gateway fail,
 * and must all see the same in the end. The apps are real, without screens; time is simulated, so a schedule takes a fraction of a
 * second. `SCHEDULES=500` runs 500 new ones of each kind, `SEED=123` repeats one, and `-t groups` runs one kind only.
 */
import { setMaxListeners } from 'node:events';
import { test, vi } from 'vitest';
import { type Chance, createChance } from '../crypto/core/testing/chance';
import { keepQuiet } from '../gateway/testing/quiet';
import { playSchedules } from '../groups/testing/playSchedules';
import { person } from './testing/fixtures';
import { createGateway } from './testing/weather/gateway';
import { expectAgreement, expectAllRead } from './testing/weather/judge';
import { beginTime, closePage, stubPages } from './testing/weather/pages';
import { createPerson, type Person, sleep } from './testing/weather/person';
import {
  DAILY,
  GATEWAY_CLOCK,
  NEW_PHONES,
  read,
  type Steps,
  UNRELIABLE,
  use,
  type World,
  WRONG_CLOCKS,
  write,
} from './testing/weather/steps';
import { createTexts } from './testing/weather/texts';

vi.mock('../foundation/clock', async (load) =>
  (await import('./testing/weather/pages')).clockOfPage(await load<typeof import('../foundation/clock')>()),
);
keepQuiet();
stubPages();

const NAMES = ['ann', 'bob', 'cal'];
/** A usual schedule has some 3,000. */
const MOST_TIMERS = 1e6;
/** The real one: it lets all promises settle between two simulated timers. */
const { setImmediate } = globalThis;

/** All are friends of each other, and members of one group if there are more than two. */
async function meet(world: Parameters<typeof createPerson>[1], count: number) {
  const all: Person[] = [];
  for (const name of NAMES.slice(0, count)) all.push(await createPerson(name, world));
  for (const { did, open, inLeadingTab } of all) {
    await open();
    const friends = all.filter((one) => one.did !== did).map((friend) => person(friend.did, friend.name));
    await inLeadingTab(({ store, services }) => {
      store.set('contacts', friends);
      return services.stateSaver.saveOrFail();
    });
  }
  await sleep(3_000);
  const [first, ...others] = all as [Person, Person];
  const dids = others.map(({ did }) => did);
  if (count === 2) return { all, placeOf: ({ did }: Person) => (did === first.did ? dids[0]! : first.did) };
  const group = await first.inLeadingTab(({ services }) => services.groupLogs.create('Lab', dids));
  await sleep(10_000);
  return { all, placeOf: () => group!.id };
}

/** One schedule. `chance` decides everything that is random. */
async function play(chance: Chance, log: string[], { people = 2, steps }: { people?: number; steps: Steps }) {
  // Delays and ids have a source of their own, so that the users do the same whatever the app changes.
  const luck = createChance(chance.below(1e9));
  vi.spyOn(Math, 'random').mockImplementation(() => luck.below(2 ** 32) / 2 ** 32);
  vi.spyOn(crypto, 'getRandomValues').mockImplementation((array) => {
    const bytes = array as unknown as Uint8Array;
    bytes.set(luck.bytes(bytes.length));
    return array;
  });
  const [gateway, texts] = [createGateway(), createTexts()];
  const world: World = { gateway, texts, ...(await meet({ gateway, chance: luck, watch: texts.watch }, people)) };
  const { all } = world;
  const drawn = [...DAILY, ...steps].flatMap((one) => Array.from({ length: one[0] }, () => one));
  const began = Date.now();
  for (let i = 10 + chance.below(40); i > 0; i--) {
    const person = chance.pick(all);
    const [, name, step] = chance.pick(drawn);
    // Drawn even if no tab is ready, for the same reason.
    const [choice, pauseMs, own] = [chance.below(6), 20 + chance.below(580), createChance(chance.below(1e9))];
    const tabs = person.tabs.filter(({ app }) => app);
    if (tabs.length) {
      const tab = tabs[choice % tabs.length]!;
      log.push(`${Date.now() - began} ${person.name}/${person.tabs.indexOf(tab)} ${name}`);
      const act = async () => step({ ...world, person, tab, chance: own });
      void act().catch((error) => log.push(`${name} failed: ${error}`));
    }
    await sleep(pauseMs);
  }
  await settle(world, chance).finally(() => {
    for (const { tabs } of all) for (const { page } of tabs) closePage(page);
  });
}

/** Gives everything time to arrive, and compares. */
async function settle(world: World, chance: Chance) {
  const { all, gateway } = world;
  const eachUses = (act: Parameters<typeof use>[1], people = all) => {
    for (const person of people) use({ ...world, person, tab: person.tabs[0]!, chance }, act);
  };
  await sleep(5_000);
  gateway.setClock(0);
  for (const person of all) person.setClock(0);
  for (const { reconnect } of all) reconnect();
  await sleep(5_000);
  eachUses(({ app, did }) => app.services.peerSignals.sendExpireSetting(did, 0), all.slice(0, 1));
  await sleep(10_000);
  eachUses(write);
  // A message that was lost is marked as failed after a minute.
  for (let i = 0; i < 5; i++) {
    for (const { reconnect } of all) reconnect();
    await sleep(5_000);
    // A new phone speaks for the account only while its user touches it.
    eachUses(() => {});
    await sleep(15_000);
  }
  expectAgreement(world);
  eachUses(read);
  await sleep(10_000);
  expectAllRead(world);
}

const KINDS: readonly [kind: string, { people?: number; steps: Steps }][] = [
  ['two friends', { steps: [] }],
  ['a gateway that forgets', { steps: UNRELIABLE }],
  ['new phones', { steps: NEW_PHONES }],
  ["the gateway's clock jumps", { steps: GATEWAY_CLOCK }],
  ['wrong clocks of phones', { steps: WRONG_CLOCKS }],
  ['groups', { people: 3, steps: [] }],
  ['members with new phones', { people: 3, steps: NEW_PHONES }],
];

test.each(KINDS)(
  'all see the same after any weather: %s',
  async (_kind, conditions) => {
    setMaxListeners(0);
    await playSchedules(
      async (chance, log) => {
        beginTime();
        let isOver = false;
        const playing = play(chance, log, conditions).finally(() => {
          isOver = true;
        });
        playing.catch(() => 'met below');
        for (let i = 0; !isOver; i++) {
          if (i > MOST_TIMERS) throw new Error('It never ends');
          vi.advanceTimersToNextTimer();
          await new Promise((next) => setImmediate(next));
        }
        await playing;
      },
      () => {},
    );
  },
  3_600_000,
);
