import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { deviceSettings } from '../../device/deviceSettings';
import { stubPage } from '../../device/testing/stubPage';
import type { AppState } from '../../foundation/app';
import type { GroupRecord } from '../../foundation/records';
import { BEA, CAL, GROUP_DID, ME, messagingStore, person, T } from '../testing/fixtures';
import { createPresenceGuard, PLACEHOLDER_DID_OF_ANONYMOUS_KEY_REQUESTER } from './presenceGuard';

const [HOUR_MS, MINUTE_MS] = [3_600_000, 60_000];

beforeEach(() => {
  stubPage();
  vi.useFakeTimers({ now: T });
  deviceSettings.presenceMode.set('hidden');
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

const group = { id: GROUP_DID, members: [ME, CAL] } as unknown as GroupRecord;

/** Bea is a friend, and Cal a stranger. */
function openPage(state: Partial<AppState> = {}) {
  const contacts = [person(BEA, 'Bea'), person(CAL, 'Cal', { unconfirmed: true })];
  const store = messagingStore({ contacts, ...state });
  const gateway = { isConnected: true, isReady: () => gateway.isConnected };
  const presenceGuard = createPresenceGuard({
    store,
    services: { session: { gateway } },
    now: Date.now,
    random: () => 0.5,
  });
  const answered: string[] = [];
  const answer = (did: string) => void presenceGuard.whenMayAnswer(did).then(() => answered.push(did));
  return { store, gateway, presenceGuard, answered, answer };
}
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms);

test('while the user hides their presence, friends and group members get receipts immediately, and strangers hours later', async () => {
  const { store, answered, answer } = openPage();
  for (const did of [BEA, CAL, PLACEHOLDER_DID_OF_ANONYMOUS_KEY_REQUESTER]) answer(did);
  await pass(HOUR_MS);
  expect(answered).toEqual([BEA]);
  await pass(11 * HOUR_MS);
  expect(answered).toEqual([BEA, CAL, PLACEHOLDER_DID_OF_ANONYMOUS_KEY_REQUESTER]);
  answer(CAL);
  await pass(HOUR_MS);
  expect(answered).toHaveLength(3);
  store.set('groups', [group]);
  await pass(MINUTE_MS);
  expect(answered).toHaveLength(4);
});

test.each<[what: string, happens: (page: ReturnType<typeof openPage>) => void]>([
  ['they become a friend', ({ store }) => store.set('contacts', [person(CAL, 'Cal')])],
  [
    'the user sends them a friend request',
    ({ store }) => store.set('friendReqs', [{ did: CAL, direction: 'out' } as never]),
  ],
  ['the user shows their presence', () => deviceSettings.presenceMode.set('mutual')],
])('if the user hides their presence, a stranger waits for receipts only until %s', async (_what, happens) => {
  const page = openPage();
  page.answer(CAL);
  await pass(MINUTE_MS);
  expect(page.answered).toEqual([]);
  happens(page);
  await pass(MINUTE_MS);
  expect(page.answered).toEqual([CAL]);
});

test('if the app is closed, asleep or offline when receipts to strangers are due, they are sent some minutes after it is back', async () => {
  const first = openPage();
  first.answer(CAL);
  first.presenceGuard.stop();
  vi.setSystemTime(T + 24 * HOUR_MS);
  const second = openPage();
  second.answer(CAL);
  await pass(4 * MINUTE_MS);
  expect(second.answered).toEqual([]);
  second.gateway.isConnected = false;
  await pass(HOUR_MS);
  second.gateway.isConnected = true;
  vi.setSystemTime(T + 48 * HOUR_MS);
  await pass(MINUTE_MS);
  expect(second.answered).toEqual([]);
  await pass(10 * MINUTE_MS);
  expect(second.answered).toEqual([CAL]);
});

test('while the user hides their presence, a blocked person never gets receipts or new keys, not even after a day', async () => {
  const { answered, answer } = openPage({ blockedPeers: [{ did: CAL, name: 'Cal' }], groups: [group] });
  answer(CAL);
  await pass(24 * HOUR_MS);
  expect(answered).toEqual([]);
});
