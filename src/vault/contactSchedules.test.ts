/**
 * A user with three devices adds, deletes, blocks and mutes people, joins and leaves groups, changes names and passwords, signs out and in,
 * and loses phones, all in random order. Pages are closed before random writes to the disk, and answers of the gateway get lost. In the
 * end, all devices must show the same. `SCHEDULES=1000` runs more simulations, `SEED=123` repeats one.
 */
import { expect, test, vi } from 'vitest';
import type { Chance } from '../crypto/core/testing/chance';
import { isGroupDid } from '../foundation/did';
import { fetchWithTimeout } from '../foundation/fetchWithTimeout';
import type { Contact, Did } from '../foundation/records';
import { keepQuiet } from '../gateway/testing/quiet';
import { playSchedules } from '../groups/testing/playSchedules';
import { blockPeer, loadBlocklist, saveBlocklist, unblockPeer } from '../messaging/contacts/blocklist';
import { ProfileStore } from '../messaging/stored/profileStore';
import { generate12Words } from './seedDerivation';
import { type Page, setUpTestDevices } from './testing/testDevices';
import { openVault } from './vaultRecord';

const { gateway, newDevice } = setUpTestDevices();
keepQuiet();

const PEOPLE_DIDS: readonly Did[] = ['b', 'c', 'd', 'e'].map((letter) => `did:quor:${letter.repeat(32)}`);
const GROUP_DIDS: readonly Did[] = ['1', '2'].map((digit) => `did:quor:group:${digit.repeat(16)}`);
const contactOf = (did: Did): Contact => ({ did, name: did, ...(isGroupDid(did) && { isGroup: true }) });
type Decision = 'friend' | 'deleted' | 'blocked' | 'unblocked';

let accounts = 0;

async function run(chance: Chance, log: string[]) {
  // Let an hour pass, so that the gateway forgets earlier wrong passwords.
  gateway().advance(3_600_000);
  const [phrase, quorId] = [generate12Words(), `person_${process.pid % 10_000}_${++accounts}`];
  const devices = [0, 1, 2].map(newDevice);
  const passwords = ['password 0'];
  /** For each person, what the user decided last, such as blocking them, on which device, and whether that device has synced since. */
  const words = new Map<Did, { word: Decision; by: number; isSafe: boolean }>();
  /** For each person, whether the user has muted or unmuted them last, on which device, and whether that device has synced since. */
  const mutes = new Map<Did, { isMuted: boolean; by: number; isSafe: boolean }>();
  let newest = { password: passwords[0]!, by: 0, isSafe: false };

  let uploads = 0;
  let isLineBad = false;
  /** Opens a page on this device. `isInUse` says whether the user is using the device. */
  async function start(device: number, writesLeft?: number, isInUse = chance.below(3) > 0): Promise<Page> {
    let started: Page | undefined;
    started = await devices[device]!.start(writesLeft, {
      isInUse: () => isInUse,
      async fetch(...request) {
        const loses = () => isLineBad && chance.below(4) === 0;
        if (started?.isDead() || loses()) throw new TypeError('No line');
        if (request[0].endsWith('/vault/people')) uploads++;
        const answer = await fetchWithTimeout(...request);
        if (loses()) throw new TypeError('The answer got lost');
        return answer;
      },
    });
    return started;
  }

  let current = 0;
  let page = await start(0);
  const account = { secret: phrase, quorId };
  await page.installAccount({ ...account, password: passwords[0]!, isNew: true });
  page.enter();
  await page.online();
  newest.isSafe = true;

  const stateOf = async (did: Did): Promise<Decision | undefined> => {
    if (loadBlocklist().some((peer) => peer.did === did)) return 'blocked';
    return (await page.contactStore.loadContacts()).some((contact) => contact.did === did) ? 'friend' : undefined;
  };
  function say(did: Did, word: Decision) {
    words.set(did, { word, by: current, isSafe: false });
    mutes.delete(did);
  }

  async function setPerson(did: Did): Promise<void> {
    const now = await stateOf(did);
    const next: Decision =
      now === 'friend'
        ? isGroupDid(did)
          ? 'deleted'
          : chance.pick(['deleted', 'blocked'])
        : now === 'blocked'
          ? 'unblocked'
          : 'friend';
    log.push(`${next} ${did.at(-1)}`);
    if (next === 'blocked') saveBlocklist(blockPeer(loadBlocklist(), did, did));
    if (next === 'unblocked') saveBlocklist(unblockPeer(loadBlocklist(), did));
    if (next !== 'unblocked')
      await page.setFriends((all) =>
        next === 'friend' ? [...all, contactOf(did)] : all.filter((contact) => contact.did !== did),
      );
    if (!page.isDead()) return void say(did, next);
    // The page was closed while it was storing what the user had decided about this person. So find out whether the person is now a friend,
    // blocked or neither.
    page = await start(current);
    const after = await stateOf(did);
    if (after !== now) say(did, after ?? (now === 'blocked' ? 'unblocked' : 'deleted'));
  }

  const steps: Record<string, () => Promise<unknown>> = {
    person: () => setPerson(chance.pick([...PEOPLE_DIDS, ...GROUP_DIDS])),
    mute: async () => {
      const friends = await page.contactStore.loadContacts();
      if (!friends.length) return;
      const { did, muted: isMuted } = chance.pick(friends);
      log.push(`${isMuted ? 'unmuted' : 'muted'} ${did.at(-1)}`);
      await page.setFriends((all) => all.map((one) => (one.did === did ? { ...one, muted: !isMuted } : one)));
      if (!page.isDead()) mutes.set(did, { isMuted: !isMuted, by: current, isSafe: false });
      else mutes.delete(did);
    },
    name: async () => ProfileStore.choose({ nickname: `Name ${log.length}` }),
    online: async () => {
      isLineBad = chance.below(3) === 0;
      const isUp = await page.online();
      isLineBad = false;
      if (!isUp) return;
      for (const mute of mutes.values()) if (mute.by === current) mute.isSafe = true;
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
      await page.installAccount({ ...account, password, isNewPassword: true }).catch((error) => {
        if (!page.isDead()) throw error;
      });
      page.enter();
      if (page.isDead()) page = await start(current);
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
      devices[current] = newDevice();
      for (const said of [words, mutes])
        for (const [did, { by, isSafe }] of said) if (by === current && !isSafe) said.delete(did);
      if (newest.by === current && !newest.isSafe) newest = { ...newest, by: -1 };
    },
  };
  const bag =
    'person person person person mute mute name online online online signOut unlock unlock words cloud lose'.split(' ');

  for (let i = 0; i < 18; i++) {
    // Wait a moment, so that each decision of the user has a date of its own.
    const decidedAt = Date.now();
    await vi.waitUntil(() => Date.now() > decidedAt + 1, { interval: 1 });
    const device = chance.pick([0, 0, 0, 1, 1, 2]);
    const isDying = chance.below(5) === 0;
    if (device !== current || isDying) page = await start(device, isDying ? chance.below(9) : undefined);
    current = device;
    const step = chance.pick(bag);
    const isIn = page.did() !== null;
    if (['person', 'mute', 'name', 'online', 'signOut'].includes(step) !== isIn && step !== 'lose') continue;
    log.push(`${step} on ${device}${isDying ? ' dying' : ''}`);
    await steps[step]!().catch((error) => {
      if (!page.isDead()) throw error;
    });
    if (page.isDead() || step === 'lose') page = await start(device);
    if (!page.did() && devices[device]) expect(await devices[device]!.remnants(), 'behind the gate').toEqual([]);
  }

  // A new device gets everything that was synced, by the recovery phrase alone.
  devices.push(newDevice());
  const onEach = async <T>(look: (device: number) => Promise<T>) => {
    const seen: T[] = [];
    for (const device of devices.keys()) {
      // Mark the newest device as in use, because only a device in use renews the date of the contact list.
      page = await start(device, undefined, device === devices.length - 1 || undefined);
      for (const password of passwords) if (!page.did()) await page.unlock(password).catch(() => {});
      if (!page.did()) await page.installAccount({ ...account, password: 'the very last', isNewPassword: true });
      page.enter();
      const isUp = await page.online();
      // Only the newest device has to sync successfully. The sync of the others fails if they still have a former password.
      if (device === devices.length - 1) expect(isUp).toBe(true);
      seen.push(await look(device));
    }
    return seen;
  };
  await onEach(async () => {});
  uploads = 0;
  const [first, ...others] = await onEach(async () => ({
    people: (await page.contactStore.loadContacts())
      .map(({ did, muted }) => `${did.at(-1)}${muted ? ' muted' : ''}`)
      .sort(),
    blocked: page.blocked().sort(),
    name: ProfileStore.load().nickname,
  }));
  for (const other of others) expect(other, 'on every device').toEqual(first);
  expect(uploads, 'the copy rests').toBe(0);
  for (const [did, { isMuted, isSafe }] of mutes)
    if (isSafe && (await stateOf(did)) === 'friend')
      expect(first?.people.includes(`${did.at(-1)} muted`), `${did.at(-1)} is muted`).toBe(isMuted);
  for (const [did, { word, isSafe }] of words)
    if (isSafe) {
      const state = await stateOf(did);
      // A person whom the user has deleted may be blocked, because another device has blocked them. A person whom the user has blocked and
      // unblocked may be a friend, because the page was closed after it had stored the block, but before it removed the friend.
      const holds = {
        friend: state === 'friend',
        blocked: state === 'blocked',
        deleted: state !== 'friend',
        unblocked: state !== 'blocked',
      };
      expect(holds[word], `${did.at(-1)} was ${word}, and is ${state}`).toBe(true);
    }
}

test('decisions about other people, such as blocking them, reach all devices of the user, unless the deciding device never goes online again', async () => {
  await playSchedules(run, () => {}, { usual: 12 });
}, 3_600_000);
