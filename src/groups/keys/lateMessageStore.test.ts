import { expect, test } from 'vitest';
import { createMemoryKv } from '../../device/testing/memoryKv';
import { knownClock } from '../../messaging/testing/fixtures';
import { createLateMessageStore } from './lateMessageStore';

test('nobody’s large texts without a key keep out those of the other members', async () => {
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
  await Promise.all([
    add('did:quor:bob', 1, 'hi'),
    ...[2, 3, 4, 5].map((id) => add('did:quor:eve', id, 'x'.repeat(1_500_000))),
  ]);
  // The newest ones of each sender are left.
  expect((await store.list(group)).map(({ msgLocalId }) => msgLocalId)).toEqual([1, 4, 5]);
});
