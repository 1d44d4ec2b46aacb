import { expect, test } from 'vitest';
import { createMemoryKv } from '../foundation/testing/memoryKv';
import { normalizeUnreadCounts, UNREAD_KEY } from './historyStore';
import { storedMap } from './storedMap';

test('many changes at once are few writes, and the last one stands', async () => {
  const kv = createMemoryKv();
  let writes = 0;
  const update: typeof kv.update = (...change) => {
    writes++;
    return kv.update(...change);
  };
  const counts = storedMap({ ...kv, update }, UNREAD_KEY, normalizeUnreadCounts);
  await counts.load();
  await Promise.all(Array.from({ length: 1_000 }, (_, i) => counts.save({ a: i + 1 })));
  expect([await kv.get(UNREAD_KEY), writes]).toEqual([{ a: 1_000 }, 1]);
});
