import { expect, test, vi } from 'vitest';
import type { Services } from '../foundation/app';
import { BEA, CAL, GROUP, message, messagingStore, person, T } from '../messaging/testing/fixtures';
import { nameStrangers } from './nameStrangers';

test('the gateway is asked for the names of strangers, and for nobody else', async () => {
  const speakers = [BEA, CAL, 'did:quor:agent:do-ruziz'];
  const store = messagingStore({
    contacts: [person(BEA, 'Bea'), person(GROUP, 'Hikers', { isGroup: true })],
    conversations: { [GROUP]: speakers.map((senderDid, i) => message(T + i, 'hi', { senderDid })) },
    groups: [{ id: GROUP, members: [BEA, CAL] } as never],
    gatewayStatus: 'ok',
  });
  const lookupQuorIdByDidRemote = vi.fn(async () => ({ nickname: 'Carl' }));
  const stop = nameStrangers({ store, services: { quorIdService: { lookupQuorIdByDidRemote } } as never as Services });
  store.set('activeContactDid', GROUP);
  store.set('inThread', true);
  await vi.waitFor(() => expect(store.get().nicknames).toEqual({ [CAL]: 'Carl' }), 60_000);
  expect(lookupQuorIdByDidRemote).toHaveBeenCalledExactlyOnceWith(CAL);
  stop();
});
