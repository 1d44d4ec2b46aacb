/**
 * Random simulations: users with several tabs write, edit, unsend and react while connections, tabs, disks, clocks and the gateway fail. In
 * the end all users must see the same. The apps are real, without screens; time is simulated, so a simulation takes a fraction of a second.
 * `SCHEDULES=500` runs 500 new ones of each kind, `SEED=123` repeats one, and `-t groups` runs one kind only.
 */
import { test, vi } from 'vitest';
import { type Chance, createChance } from '../crypto/core/testing/chance';
import { keepQuiet } from '../gateway/testing/quiet';
import { playSchedules } from '../groups/testing/playSchedules';
import { expectAgreement, expectAllRead } from './testing/weather/expectAgreement';
import { stubPages } from './testing/weather/pages';
import { sleep } from './testing/weather/person';
import {
  EVERYDAY_STEPS,
  FORGETFUL_GATEWAY_STEPS,
  GATEWAY_CLOCK_STEPS,
  NEW_PHONE_STEPS,
  PHONE_CLOCK_STEPS,
  read,
  type Steps,
  use,
  type World,
  write,
} from './testing/weather/steps';
import { inSimulatedTime } from './testing/weather/world';

vi.mock('../foundation/clock', async (load) =>
  (await import('./testing/weather/pages')).clockOfPage(await load<typeof import('../foundation/clock')>()),
);
keepQuiet();
stubPages();

/** Runs one random simulation. `chance` decides everything that is random. */
async function play(world: World, chance: Chance, log: string[], steps: Steps) {
  const { all } = world;
  const drawn = [...EVERYDAY_STEPS, ...steps].flatMap((one) => Array.from({ length: one[0] }, () => one));
  const began = Date.now();
  for (let i = 10 + chance.below(40); i > 0; i--) {
    const person = chance.pick(all);
    const [, name, step] = chance.pick(drawn);
    // Draw these random numbers even if no tab is ready, so that the same seed always leads to the same steps.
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
  await settle(world, chance);
}

/** Gives all messages time to arrive, and compares what the users see. */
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
  // Wait longer than a minute, because only then is a lost message marked as failed.
  for (let i = 0; i < 5; i++) {
    for (const { reconnect } of all) reconnect();
    await sleep(5_000);
    // All users touch their apps, because a new phone sends nothing to friends before its user has touched it.
    eachUses(() => {});
    await sleep(15_000);
  }
  expectAgreement(world);
  eachUses(read);
  await sleep(10_000);
  expectAllRead(world);
}

const SCHEDULE_KINDS: readonly [kind: string, { people?: number; steps: Steps }][] = [
  ['two friends', { steps: [] }],
  ['a gateway that forgets', { steps: FORGETFUL_GATEWAY_STEPS }],
  ['new phones', { steps: NEW_PHONE_STEPS }],
  ["the gateway's clock jumps", { steps: GATEWAY_CLOCK_STEPS }],
  ['wrong clocks of phones', { steps: PHONE_CLOCK_STEPS }],
  ['groups', { people: 3, steps: [] }],
  ['members with new phones', { people: 3, steps: NEW_PHONE_STEPS }],
  ['a group whose gateway forgets', { people: 3, steps: FORGETFUL_GATEWAY_STEPS }],
];

test.each(SCHEDULE_KINDS)(
  'in random simulations (%s), all users see the same messages in the end, whatever fails meanwhile',
  async (_kind, { people = 2, steps }) => {
    await playSchedules(
      (chance, log) => inSimulatedTime(people, chance, (world) => play(world, chance, log, steps)),
      () => {},
    );
  },
  3_600_000,
);
