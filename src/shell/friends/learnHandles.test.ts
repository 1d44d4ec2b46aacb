/*
 * Runs learnHandles on a fake clock with a stubbed directory, and follows which DIDs it asks for
 * as the contact list grows and after it is stopped.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import type { Services } from '../../foundation/app';
import { BEA, CAL, GROUP_DID, messagingStore, person } from '../../messaging/testing/fixtures';
import { learnHandles } from './learnHandles';

test('when friends with unknown handles are added to the contact list, the app looks up their handles, a few at a time', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  // Neither contact needs a lookup: Bea's handle is in the registry below, and the other is a
  // group.
  const store = messagingStore({ contacts: [person(BEA, 'Bea'), person(GROUP_DID, 'Hikers', { isGroup: true })] });
  const askForHandle = vi.fn(async (_did: string) => null);
  const quorIdService = { askForHandle, loadRegistry: () => ({ byDid: { [BEA]: 'bea' } }) };
  const stop = learnHandles({ store, services: { quorIdService } as never as Services });
  expect(askForHandle).not.toHaveBeenCalled();

  const arriving = Array.from({ length: 20 }, (_, i) => person(`did:quor:${String(i).padStart(32, '0')}`, 'Friend'));
  // Cal is unconfirmed and must be skipped. The 20 friends go out in batches of 8, 8 and 4, six
  // seconds apart, well within the minute that passes below.
  store.set('contacts', (all) => [...all, ...arriving, person(CAL, 'Cal', { unconfirmed: true })]);
  expect(askForHandle.mock.calls.length).toBeLessThan(20);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(askForHandle.mock.calls.map(([did]) => did)).toEqual(arriving.map(({ did }) => did));

  stop();
  // Cal now counts as a friend, so only the stop keeps the number of lookups at 20.
  store.set('contacts', (all) => [...all, person(CAL, 'Cal')]);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(askForHandle).toHaveBeenCalledTimes(20);
});
