import { expect, test } from 'vitest';
import { createMemoryKv } from '../../device/testing/memoryKv';
import { knownClock } from '../../messaging/testing/fixtures';
import { createLateMessageStore } from './lateMessageStore';

const GROUP = 'did:quor:group:0123456789abcdef';

function open() {
  const released: string[] = [];
  const clock = knownClock(() => 1_000);
  const store = createLateMessageStore(createMemoryKv(), clock, (ids) => released.push(...ids));
  const add = (senderDid: string, msgLocalId: number, ct: string) =>
    store.enqueue(GROUP, {
      senderDid,
      sk: { group_id: GROUP, sender_did: senderDid, chain_id: 'a'.repeat(22), id: `${msgLocalId}`, ct },
      msgLocalId,
      receivedAt: 1_000,
      arrivedAt: 1_000,
      deliveryId: `${msgLocalId}`,
      fromMe: false,
    });
  return { store, add, released };
}

test('nobody’s large texts without a key keep out those of the other members', async () => {
  const { store, add } = open();
  await Promise.all([
    add('did:quor:bob', 1, 'hi'),
    ...[2, 3, 4, 5].map((id) => add('did:quor:eve', id, 'x'.repeat(1_500_000))),
  ]);
  // The newest ones of each sender are left.
  expect((await store.list(GROUP)).map(({ msgLocalId }) => msgLocalId)).toEqual([1, 4, 5]);
});

test('a member whose texts cannot be decrypted does not fill the mailbox with them', async () => {
  const { store, add, released } = open();
  await add('did:quor:bob', 1, 'hi');
  for (const first of [2, 152])
    await Promise.all(Array.from({ length: 150 }, (_, i) => add('did:quor:eve', first + i, 'x')));
  const left = (await store.list(GROUP)).filter(({ deliveryId }) => deliveryId);
  expect(left.map(({ msgLocalId }) => msgLocalId)).toEqual([1, ...Array.from({ length: 200 }, (_, i) => 102 + i)]);
  expect(released).toEqual(Array.from({ length: 100 }, (_, i) => `${2 + i}`));
});
