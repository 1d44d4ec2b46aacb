/** Creates some friends with their phones and a gateway, in simulated time. */
import { setMaxListeners } from 'node:events';
import { vi } from 'vitest';
import { type Chance, createChance } from '../../../crypto/core/testing/chance';
import { person } from '../fixtures';
import { createGateway } from './gateway';
import { beginTime, closePage } from './pages';
import { createPerson, type Person, sleep } from './person';
import type { World } from './steps';
import { createTexts } from './writtenMessages';

const SIMULATED_USER_NAMES = ['ann', 'bob', 'cal'];
/** A simulation in which more timers than this have fired is endless, so the test fails. Usually about 3,000 fire. */
const MAX_TIMERS_FIRED_PER_SIMULATION = 1e6;
/** The real `setImmediate` lets all promises settle between two simulated timers. */
const { setImmediate } = globalThis;

/** Creates users who are all friends, and members of one group if there are more than two. */
async function meet(world: Parameters<typeof createPerson>[1], count: number) {
  const all: Person[] = [];
  for (const name of SIMULATED_USER_NAMES.slice(0, count)) all.push(await createPerson(name, world));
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

/** Runs a random simulation with this number of people. `chance` decides everything that is random. */
async function runSchedule(people: number, chance: Chance, play: (world: World) => Promise<void>): Promise<void> {
  // Delays and ids have their own source of random numbers, so that a seed still makes the users do the same after the app was changed.
  const luck = createChance(chance.below(1e9));
  vi.spyOn(Math, 'random').mockImplementation(() => luck.below(2 ** 32) / 2 ** 32);
  vi.spyOn(crypto, 'getRandomValues').mockImplementation((array) => {
    const bytes = array as unknown as Uint8Array;
    bytes.set(luck.bytes(bytes.length));
    return array;
  });
  // Real ciphers and files are read on other threads, so the order of events would not depend on the seed alone.
  vi.spyOn(Blob.prototype, 'arrayBuffer').mockImplementation(async () => new ArrayBuffer(1));
  vi.spyOn(crypto.subtle, 'importKey').mockImplementation(async () => ({}) as CryptoKey);
  vi.spyOn(crypto.subtle, 'encrypt').mockImplementation(async () => new ArrayBuffer(1));
  const [gateway, texts] = [createGateway(), createTexts()];
  const world: World = { gateway, texts, ...(await meet({ gateway, chance: luck, texts }, people)) };
  await play(world).finally(() => {
    for (const { tabs } of world.all) for (const { page } of tabs) closePage(page);
  });
}

/** Runs a random simulation with a simulated clock, as fast as the computer can. */
export async function inSimulatedTime(...given: Parameters<typeof runSchedule>): Promise<void> {
  setMaxListeners(0);
  beginTime();
  let isOver = false;
  const playing = runSchedule(...given).finally(() => {
    isOver = true;
  });
  playing.catch(() => 'met below');
  for (let i = 0; !isOver; i++) {
    if (i > MAX_TIMERS_FIRED_PER_SIMULATION) throw new Error('It never ends');
    vi.advanceTimersToNextTimer();
    await new Promise((next) => setImmediate(next));
  }
  await playing;
}
