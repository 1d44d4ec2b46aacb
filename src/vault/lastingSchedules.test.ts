/**
 * One account on three devices. Its user adds, deletes and blocks people, signs out and in, sets passwords and loses phones at
 * random, while any page may end at any write. `SCHEDULES=1000` runs more of it, `SEED=123` one again.
 */
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { type Gateway, startGateway } from '../../server/gateway';
import { type Chance, createChance } from '../crypto/core/testing/chance';
import type { Did } from '../foundation/records';
import { blockPeer, loadBlocklist, saveBlocklist, unblockPeer } from '../messaging/contacts/blocklist';
import { generate12Words } from './seedDerivation';
import { createLastingDevice, type Page, weakenPasswords } from './testing/lastingDevice';
import { openVault } from './vaultRecord';

let gateway: Gateway;
beforeAll(async () => {
  gateway = await startGateway({ lookupsPerMinute: 100_000 });
});
afterAll(() => gateway.stop());
beforeEach(weakenPasswords);
afterEach(() => {
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
});

const PEOPLE: readonly Did[] = ['b', 'c', 'd', 'e'].map((letter) => `did:quor:${letter.repeat(32)}`);
type Word = 'friend' | 'deleted' | 'blocked' | 'unblocked';

let accounts = 0;

async function run(chance: Chance, log: string[]) {
  // Passwords tried before no longer count.
  gateway.advance(3_600_000);
  const [phrase, quorId] = [generate12Words(), `person_${process.pid % 10_000}_${++accounts}`];
  const devices = [0, 1, 2].map(() => createLastingDevice(gateway.origin, Date.now));
  const passwords = ['password 0'];
  /** What the user said last of somebody, on which device, and whether that device has been online since. */
  const words = new Map<Did, { word: Word; by: number; isSafe: boolean }>();
  let newest = { password: passwords[0]!, by: 0, isSafe: false };

  let current = 0;
  let page: Page = await devices[0]!.start();
  const account = { secret: phrase, quorId };
  await page.installAccount({ ...account, password: passwords[0]!, isNew: true });
  page.enter();
  await page.online();
  newest.isSafe = true;

  const stateOf = async (did: Did): Promise<Word | undefined> => {
    if (loadBlocklist().some((peer) => peer.did === did)) return 'blocked';
    return (await page.contactStore.loadContacts()).some((contact) => contact.did === did) ? 'friend' : undefined;
  };
  const say = (did: Did, word: Word) => words.set(did, { word, by: current, isSafe: false });

  async function setPerson(did: Did): Promise<void> {
    const now = await stateOf(did);
    const next: Word =
      now === 'friend' ? chance.pick(['deleted', 'blocked']) : now === 'blocked' ? 'unblocked' : 'friend';
    log.push(`${next} ${did[9]}`);
    if (next === 'blocked') saveBlocklist(blockPeer(loadBlocklist(), did, did));
    if (next === 'unblocked') saveBlocklist(unblockPeer(loadBlocklist(), did));
    if (next !== 'unblocked')
      await page.setFriends((all) =>
        next === 'friend' ? [...all, { did, name: did }] : all.filter((contact) => contact.did !== did),
      );
    if (!page.isDead()) return void say(did, next);
    // Half of it may have been stored.
    page = await devices[current]!.start();
    const after = await stateOf(did);
    if (after !== now) say(did, after ?? (now === 'blocked' ? 'unblocked' : 'deleted'));
  }

  const steps: Record<string, () => Promise<unknown>> = {
    person: () => setPerson(chance.pick(PEOPLE)),
    online: async () => {
      if (!(await page.online())) return;
      for (const word of words.values()) if (word.by === current) word.isSafe = true;
      if (newest.by === current) newest.isSafe = true;
    },
    signOut: () => page.signOut(),
    unlock: async () => {
      for (const password of passwords)
        if (
          await page.unlock(password).then(
            () => true,
            () => false,
          )
        )
          return;
    },
    words: async () => {
      const password = `password ${passwords.length}`;
      passwords.unshift(password);
      await page.installAccount({ ...account, password }).catch((error) => {
        if (!page.isDead()) throw error;
      });
      page.enter();
      if (page.isDead()) page = await devices[current]!.start();
      const isSet = await openVault(password).catch(() => null);
      if (isSet) newest = { password, by: current, isSafe: false };
    },
    cloud: async () => {
      const restored = await page.gateActions.restore({
        text: '',
        quorId,
        nickname: '',
        password: newest.password,
        confirmPassword: '',
      });
      if (newest.isSafe) expect(restored, 'the newest password opens the copy').toHaveProperty('data');
      page.enter();
    },
    lose: async () => {
      devices[current] = createLastingDevice(gateway.origin, Date.now);
      for (const [did, word] of words) if (word.by === current && !word.isSafe) words.delete(did);
      if (newest.by === current && !newest.isSafe) newest = { ...newest, by: -1 };
    },
  };
  const bag = 'person person person person online online signOut unlock unlock words cloud lose'.split(' ');

  for (let i = 0; i < 14; i++) {
    // Nobody decides twice within a millisecond.
    const decidedAt = Date.now();
    await vi.waitUntil(() => Date.now() > decidedAt + 1, { interval: 1 });
    const device = chance.pick([0, 0, 0, 1, 1, 2]);
    const isDying = chance.below(5) === 0;
    if (device !== current || isDying) page = await devices[device]!.start(isDying ? chance.below(9) : undefined);
    current = device;
    const step = chance.pick(bag);
    const isIn = page.did() !== null;
    if (['person', 'online', 'signOut'].includes(step) !== isIn && step !== 'lose') continue;
    log.push(`${step} on ${device}${isDying ? ' dying' : ''}`);
    await steps[step]!().catch((error) => {
      if (!page.isDead()) throw error;
    });
    if (page.isDead() || step === 'lose') page = await devices[device]!.start();
    if (!page.did() && devices[device]) expect(await devices[device]!.remnants(), 'behind the gate').toEqual([]);
  }

  // Everything that had the chance to leave its device comes back with the words alone.
  const last = createLastingDevice(gateway.origin, Date.now);
  page = await last.start();
  await page.installAccount({ ...account, password: 'the very last' });
  page.enter();
  expect(await page.online()).toBe(true);
  for (const [did, { word, isSafe }] of words)
    if (isSafe) {
      const state = await stateOf(did);
      // Deleting somebody takes no block of another device away; a page that ends in between may have blocked and not deleted.
      const holds = {
        friend: state === 'friend',
        blocked: state === 'blocked',
        deleted: state !== 'friend',
        unblocked: state !== 'blocked',
      };
      expect(holds[word], `${did[9]} was ${word}, and is ${state}`).toBe(true);
    }
}

test('everything that a user said of somebody holds, unless it had no chance to leave its device', async () => {
  const { SEED, SCHEDULES } = process.env;
  const first = Number(SEED ?? Date.now() % 1e9);
  const times = Number(SCHEDULES ?? (SEED ? 1 : 12));
  for (let seed = first; seed < first + times; seed++) {
    const log: string[] = [];
    await run(createChance(seed), log).catch((error) => {
      throw new Error(`SEED=${seed}: ${log.join(' → ')}\n${error instanceof Error ? error.stack : error}`);
    });
  }
}, 3_600_000);
