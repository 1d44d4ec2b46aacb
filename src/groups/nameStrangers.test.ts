import { expect, onTestFinished, test, vi } from 'vitest';
import type { Services } from '../foundation/app';
import { BEA, CAL, GROUP, message, messagingStore, person, T } from '../messaging/testing/fixtures';
import { nameStrangers } from './nameStrangers';

test('the gateway is asked for the names of strangers until it answers, and for nobody else', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const speakers = [BEA, CAL, 'did:quor:agent:do-ruziz'];
  const store = messagingStore({
    contacts: [person(BEA, 'Bea'), person(GROUP, 'Hikers', { isGroup: true })],
    conversations: { [GROUP]: speakers.map((senderDid, i) => message(T + i, 'hi', { senderDid })) },
    groups: [{ id: GROUP, members: [BEA, CAL] } as never],
    gatewayStatus: 'ok',
  });
  const handleOf = vi.fn(async () => ({ nickname: 'Carl' })).mockRejectedValueOnce(new Error('offline'));
  const quorIdService = { lookupProfile: () => null, handleOf };
  const stop = nameStrangers({ store, services: { quorIdService } as never as Services });
  store.set('activeContactDid', GROUP);
  store.set('inThread', true);
  await vi.advanceTimersByTimeAsync(50_000);
  expect([store.get().nicknames, handleOf.mock.calls]).toEqual([{}, [[CAL]]]);
  await vi.advanceTimersByTimeAsync(20_000);
  store.set('conversations', (all) => ({ ...all }));
  await vi.advanceTimersByTimeAsync(60_000);
  expect([store.get().nicknames, handleOf.mock.calls]).toEqual([{ [CAL]: 'Carl' }, [[CAL], [CAL]]]);
  stop();
});
