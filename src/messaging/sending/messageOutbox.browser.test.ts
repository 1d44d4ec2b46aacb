import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createStores, deleteIdbDatabase, sharedIdb } from '../../device/idb';
import { createKv } from '../../device/kv';
import { T } from '../testing/fixtures';
import { outboxHarness } from '../testing/outboxHarness';

beforeEach(() => void vi.useFakeTimers({ now: T, toFake: ['Date'] }));
afterEach(() => {
  vi.useRealTimers();
  return deleteIdbDatabase('halvex-app-v1');
});

const openTab = () => outboxHarness(createKv(sharedIdb('halvex-app-v1', 1, createStores('kv'))), navigator.locks);

test('two tabs that come online together send each waiting message once', async () => {
  const [a, b] = [openTab(), openTab()];
  a.world.isOnline = b.world.isOnline = false;
  for (const [tab, id] of [
    [a, T],
    [b, T + 1],
    [a, T + 2],
    [b, T + 3],
  ] as const)
    await tab.outbox.sendNew(tab.text(id));
  a.world.isOnline = b.world.isOnline = true;
  await Promise.all([a.outbox.flush(), b.outbox.flush(), a.outbox.flush()]);
  expect([...a.world.relayed, ...b.world.relayed]).toEqual([T, T + 1, T + 2, T + 3].map((id) => `text ${id}`));
  expect(await b.outbox.getPendingCount()).toBe(0);
});
