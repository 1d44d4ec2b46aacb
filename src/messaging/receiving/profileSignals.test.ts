import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { stubPage } from '../../device/testing/stubPage';
import type { AppState } from '../../foundation/app';
import type { Did } from '../../foundation/records';
import { parseControlMessage } from '../../protocol/controlMessage';
import { ProfileStore } from '../stored/profileStore';
import { BEA, CAL, messagingStore, onlyDevice, person, T } from '../testing/fixtures';
import { createProfileSignals } from './profileSignals';
import { forgetProfileSent } from './sentProfiles';

beforeEach(() => {
  stubPage();
  vi.useFakeTimers({ now: T });
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

/** Starts the app of a user with one friend, Bea. Cal is a stranger. `keyless`: the person whose keys cannot be fetched. */
function open(state: Partial<AppState> = {}) {
  const contacts = [person(BEA, 'Bea'), person(CAL, 'Cal', { unconfirmed: true })];
  const world = { isOnline: true, keyless: '', tries: 0, sent: [] as [Did, string][] };
  const sendControl = async (to: Did, text: string) => {
    world.tries++;
    if (to === world.keyless) return { outcome: 'failed' as const, error: new Error('No keys') };
    if (world.isOnline) world.sent.push([to, text]);
    return { outcome: world.isOnline ? ('sent' as const) : ('failed' as const) };
  };
  const signals = createProfileSignals({
    store: messagingStore({ contacts, ...state }),
    services: { sendControl, otherDevice: onlyDevice },
    now: Date.now,
  });
  /** Each signal that was sent since this function was last called: its receiver and kind. */
  const sentKinds = () =>
    world.sent.splice(0).map(([to, text]) => `${to === BEA ? 'Bea' : 'Cal'} ${parseControlMessage(text)?.kind}`);
  return { world, signals, sentKinds };
}

test('a friend who sends their profile gets the user’s at most every 8 s, and a broadcast skips friends who have its current version', async () => {
  const { signals, sentKinds } = open({ blockedPeers: [] });
  signals.maybeExchangeProfile(BEA);
  signals.maybeExchangeProfile(BEA);
  signals.maybeExchangeProfile(CAL);
  await vi.advanceTimersByTimeAsync(7_999);
  signals.maybeExchangeProfile(BEA);
  expect(sentKinds()).toEqual(['Bea profile']);
  signals.maybeExchangeProfile(BEA, true);
  await vi.advanceTimersByTimeAsync(1);
  signals.maybeExchangeProfile(BEA);
  expect(sentKinds()).toEqual(['Bea profile', 'Bea profile']);

  await signals.broadcastProfile();
  expect(sentKinds()).toEqual([]);
});

const DAY_MS = 86_400_000;
const choose = (nickname: string) => ProfileStore.choose({ nickname });
test.each<[what: string, meanwhile: () => unknown, isTold: boolean]>([
  ['nothing has changed', () => {}, false],
  ['the user has changed their name', () => choose('Two'), true],
  ['the user has changed their name and then returned to the old one', () => [choose('Two'), choose('One')], true],
  ['a friend has begun a new session, perhaps on a new phone', () => forgetProfileSent(BEA), true],
  ['the user was away for longer than gateways keep envelopes', () => vi.setSystemTime(T + 31 * DAY_MS), true],
  ['nothing is stored, as for a new friend', () => localStorage.clear(), true],
])(
  'after a restart, a friend gets the user’s profile again only if something has changed (%s)',
  async (_what, meanwhile, isTold) => {
    choose('One');
    const evening = open({ blockedPeers: [] });
    await evening.signals.broadcastProfile();
    expect(evening.sentKinds()).toEqual(['Bea profile']);
    meanwhile();
    const morning = open({ blockedPeers: [] });
    await morning.signals.broadcastProfile();
    expect(morning.sentKinds()).toEqual(isTold ? ['Bea profile'] : []);
  },
);

test('after a restart, the user’s profile is sent to friends who did not get it before, and to new friends', async () => {
  const contacts = [person(BEA, 'Bea'), person(CAL, 'Cal')];
  const first = open({ contacts, blockedPeers: [{ did: CAL } as never] });
  await first.signals.broadcastProfile();
  expect(first.sentKinds()).toEqual(['Bea profile']);
  const second = open({ contacts });
  await second.signals.broadcastProfile();
  expect(second.sentKinds()).toEqual(['Cal profile']);
});

test('if the user changes their profile twice within ten minutes after friends got it, it is sent only once more, when that time is over', async () => {
  const { signals, world, sentKinds } = open({ blockedPeers: [] });
  await signals.broadcastProfile();
  expect(sentKinds()).toEqual(['Bea profile']);
  for (const nickname of ['One', 'Two']) {
    await vi.advanceTimersByTimeAsync(60_000);
    ProfileStore.save({ nickname, avatarEmoji: '🙂' });
    await signals.broadcastProfile();
  }
  expect(sentKinds()).toEqual([]);
  await vi.advanceTimersByTimeAsync(480_000);
  expect(world.sent.map(([, text]) => parseControlMessage(text))).toMatchObject([{ nickname: 'Two' }]);
  await vi.advanceTimersByTimeAsync(3_600_000);
  expect(sentKinds()).toEqual(['Bea profile']);
});

test('if the user’s profile cannot be sent while the device is offline, it is sent later', async () => {
  const { signals, world, sentKinds } = open({ blockedPeers: [] });
  world.isOnline = false;
  const telling = signals.broadcastProfile();
  await vi.advanceTimersByTimeAsync(2_000);
  await telling;
  world.isOnline = true;
  await signals.broadcastProfile();
  expect(sentKinds()).toEqual(['Bea profile']);
});

test('if a friend’s keys cannot be fetched, this friend gets the user’s profile ten minutes later, and the others do not get it again', async () => {
  const { signals, world, sentKinds } = open({ contacts: [person(BEA, 'Bea'), person(CAL, 'Cal')] });
  world.keyless = BEA;
  await signals.broadcastProfile();
  expect(sentKinds()).toEqual(['Cal profile']);
  world.keyless = '';
  // The app broadcasts the profile after each login, so this is the second broadcast.
  await signals.broadcastProfile();
  await vi.advanceTimersByTimeAsync(3_600_000);
  expect(sentKinds()).toEqual(['Bea profile']);
});

test('attempts to send the user’s profile to a friend who cannot be reached become rarer', async () => {
  const { signals, world } = open({ contacts: [person(BEA, 'Bea')] });
  world.keyless = BEA;
  await signals.broadcastProfile();
  await vi.advanceTimersByTimeAsync(30 * 86_400_000);
  expect(world.tries).toBeLessThan(50);
});

test.each([true, false])(
  'the user’s changed profile is sent ten minutes after the former one, even if the clock was set back (online at that time: %s)',
  async (isOnline) => {
    const { signals, world, sentKinds } = open({ blockedPeers: [] });
    await signals.broadcastProfile();
    ProfileStore.save({ nickname: 'One', avatarEmoji: '🙂' });
    await signals.broadcastProfile();
    sentKinds();
    world.isOnline = isOnline;
    vi.setSystemTime(T - 300_000);
    await vi.advanceTimersByTimeAsync(602_000);
    world.isOnline = true;
    await signals.broadcastProfile();
    expect(sentKinds()).toEqual(['Bea profile']);
  },
);

test('the user’s profile is sent at the third attempt if two have failed, and contains the stored name', async () => {
  ProfileStore.save({ nickname: 'Myself', avatarEmoji: '🙂' });
  const { signals, world } = open();
  world.isOnline = false;
  const sending = signals.sendProfileTo(BEA);
  await vi.advanceTimersByTimeAsync(450);
  world.isOnline = true;
  await vi.advanceTimersByTimeAsync(900);
  await sending;
  expect(world.sent.map(([, text]) => parseControlMessage(text))).toMatchObject([{ nickname: 'Myself' }]);
});
