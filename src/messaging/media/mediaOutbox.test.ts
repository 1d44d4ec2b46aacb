import { expect, test } from 'vitest';
import { createMemoryKv } from '../../device/testing/memoryKv';
import { keepQuiet } from '../../gateway/testing/quiet';
import { BEA, messagingStore, T } from '../testing/fixtures';
import { createMediaOutbox } from './mediaOutbox';

keepQuiet();

test('the row of a file that is deleted just as its turn comes does not return', async () => {
  const store = messagingStore({ isCryptoLeader: true, gatewayStatus: 'ok' });
  const world = { isOnline: false, uploads: 0 };
  const outbox = createMediaOutbox({
    store,
    kv: createMemoryKv(),
    now: () => T,
    services: {
      session: { gateway: { isReady: () => world.isOnline, putBlob: async () => String(++world.uploads) } },
      stateSaver: { save: async () => void (await outbox.takeBack(T)) },
    } as never,
  });
  await outbox.add({ id: T, text: 'a file' }, BEA, { content: new Blob(['a']), mime: 'text/plain', name: 'a.txt' });
  await outbox.flush();
  world.isOnline = true;
  await outbox.flush();
  expect([store.get().conversations, world.uploads, await outbox.getAll()]).toEqual([{}, 0, []]);
});
