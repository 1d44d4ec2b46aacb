import { expect, onTestFinished, test, vi } from 'vitest';
import type { Services } from '../foundation/app';
import { BEA, CAL, GROUP_DID, message, messagingStore, person, T } from '../messaging/testing/fixtures';
import { nameStrangers } from './nameStrangers';

const DAN = `did:quor:${'d'.repeat(32)}`;

test("the gateway is asked for the names of unknown group members until it answers, and for nobody else's name", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const speakers = [BEA, CAL, DAN, 'did:quor:agent:do-ruziz'];
  const store = messagingStore({
    contacts: [person(BEA, 'Bea'), person(GROUP_DID, 'Hikers', { isGroup: true })],
    conversations: { [GROUP_DID]: speakers.map((senderDid, i) => message(T + i, 'hi', { senderDid })) },
    groups: [{ id: GROUP_DID, members: [BEA, CAL, DAN] } as never],
    gatewayStatus: 'reconnect',
  });
  const handleOf = vi.fn(async () => ({ nickname: 'Carl' })).mockRejectedValueOnce(new Error('offline'));
  const dan = { did: DAN, nickname: 'Daniel', avatarEmoji: '' };
  const loadRegistry = () => ({ byQuorId: { dan: DAN }, byDid: { [DAN]: 'dan' }, profiles: { dan } });
  const quorIdService = { loadRegistry, handleOf };
  const stop = nameStrangers({ store, services: { quorIdService } as never as Services });
  store.set('activeContactDid', GROUP_DID);
  store.set('inThread', true);
  // Names that were looked up before are shown even while the app is offline.
  expect([store.get().nicknames, handleOf.mock.calls]).toEqual([{ [DAN]: 'Daniel' }, []]);
  store.set('gatewayStatus', 'ok');
  await vi.advanceTimersByTimeAsync(50_000);
  expect([store.get().nicknames, handleOf.mock.calls]).toEqual([{ [DAN]: 'Daniel' }, [[CAL]]]);
  await vi.advanceTimersByTimeAsync(20_000);
  store.set('conversations', (all) => ({ ...all }));
  await vi.advanceTimersByTimeAsync(60_000);
  expect([store.get().nicknames, handleOf.mock.calls]).toEqual([{ [DAN]: 'Daniel', [CAL]: 'Carl' }, [[CAL], [CAL]]]);
  stop();
});
