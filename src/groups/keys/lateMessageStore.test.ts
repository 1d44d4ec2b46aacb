import { expect, test } from 'vitest';
import { createMemoryKv } from '../../device/testing/memoryKv';
import { knownClock } from '../../messaging/testing/fixtures';
import { createLateMessageStore } from './lateMessageStore';

test.each([
  ['large messages', [1_500_000, 1_500_000, 1_500_000, 1_500_000, 1_500_000, 1_500_000]],
  ['many messages', Array<number>(10_100).fill(1)],
])(
  "a member's messages that wait for their key are kept, even if another member sends %s that wait for a key, too",
  async (_, lengths) => {
    const store = createLateMessageStore(
      createMemoryKv(),
      knownClock(() => 1_000),
    );
    const group = 'did:quor:group:0123456789abcdef';
    const add = (senderDid: string, msgLocalId: number, ct: string) =>
      store.enqueue(group, {
        senderDid,
        sk: { group_id: group, sender_did: senderDid, chain_id: 'a'.repeat(22), id: `${msgLocalId}`, ct },
        msgLocalId,
        receivedAt: 1_000,
        arrivedAt: 1_000,
        fromMe: false,
      });
    await add('did:quor:bob', 1, 'hi');
    await Promise.all(lengths.map((length, i) => add('did:quor:eve', 2 + i, 'x'.repeat(length))));
    await add('did:quor:cal', 20_000, 'hello');
    const left = (await store.list(group)).map(({ msgLocalId }) => msgLocalId);
    expect([left[0], ...left.slice(-2)]).toEqual([1, 1 + lengths.length, 20_000]);
    expect(left.length).toBeLessThan(2 + lengths.length);
  },
);
