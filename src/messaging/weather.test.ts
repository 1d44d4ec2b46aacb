/**
 * A storm without browsers: people with several tabs write, edit, unsend and react while lines, tabs, disks, clocks and the gateway
 * fail, and must see the same in the end. Apps are the real ones but for their screens; timers and clocks are those of the test, so a
 * schedule takes a part of a second. `SCHEDULES=500` runs more of them, `SEED=123` one again, and `-t groups` those of one kind.
 */
import { setMaxListeners } from 'node:events';
import { test, vi } from 'vitest';
import { type Chance, createChance } from '../crypto/core/testing/chance';
import { keepQuiet } from '../gateway/testing/quiet';
import { playSchedules } from '../groups/testing/playSchedules';
import { person } from './testing/fixtures';
import { createGateway } from './testing/weather/gateway';
import { expectAgreement, expectAllRead } from './testing/weather/judge';
import { beginTime, closePage, inPage, stubPages } from './testing/weather/pages';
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
const { setImmediate } = globalThis;

/** They are friends, and in a group if there are more than two. */
async function meet(world: Parameters<typeof createPerson>[1], count: number) {
  const all: Person[] = [];
  for (const name of NAMES.slice(0, count)) all.push(await createPerson(name, world));
  for (const { did, open, tabs } of all) {
    await open();
    const [{ page, app }] = tabs as [Required<Person['tabs'][0]>];
    await inPage(page, () => {
      const friends = all.filter((one) => one.did !== did);
      app.store.set(
        'contacts',
        friends.map((friend) => person(friend.did, friend.name)),
      );
      return app.services.stateSaver.saveOrFail();
    });
  }
  await sleep(3_000);
  const [first, second, ...more] = all as [Person, Person];
  if (!more.length) return { all, placeOf: ({ did }: Person) => (did === first.did ? second.did : first.did) };
  const [{ page, app }] = first.tabs as [Required<Person['tabs'][0]>];
  const others = all.slice(1).map(({ did }) => did);
  const { id } = await inPage(page, () => app.services.groupLogs.create('Lab', others));
  await sleep(10_000);
  return { all, placeOf: () => id };
}

async function play(chance: Chance, log: string[], { people = 2, steps }: { people?: number; steps: Steps }) {
  // What people do is the same, however long everything takes.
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
    const tabs = person.tabs.filter(({ app }) => app);
    const choice = chance.below(6);
    const pause = 20 + chance.below(580);
    const own = createChance(chance.below(1e9));
    if (tabs.length) {
      const tab = tabs[choice % tabs.length]!;
      log.push(`${Date.now() - began} ${person.name}/${person.tabs.indexOf(tab)} ${name}`);
      const failed = (error: unknown) => void log.push(`${name} failed: ${error}`);
      void (async () => step({ ...world, person, tab, chance: own }))().catch(failed);
    }
    await sleep(pause);
  }
  await settle(world, chance).finally(() => {
    for (const { tabs } of all) for (const { page } of tabs) closePage(page);
  });
}

/** Everything arrives in the end, and is compared. */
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
  // What was lost is called so after a minute.
  for (let i = 0; i < 5; i++) {
    for (const { reconnect } of all) reconnect();
    await sleep(5_000);
    // A device that is not in use leaves the account to the former one.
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
          if (i > 1e6) throw new Error('It never ends');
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
