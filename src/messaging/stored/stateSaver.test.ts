import { afterEach, expect, test, vi } from 'vitest';
import { createMemoryKv } from '../../device/testing/memoryKv';
import { stubPage } from '../../device/testing/stubPage';
import { appendMessages } from '../conversations';
import { BEA, message, messagingStore, T } from '../testing/fixtures';
import { createContactStore } from './contactStore';
import { createHistoryStore } from './historyStore';
import { createStateSaver } from './stateSaver';

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test('after a slow save, the next one begins only after a pause of the same length', async () => {
  vi.useFakeTimers();
  stubPage();
  const kv = createMemoryKv();
  const historyStore = createHistoryStore({ kv, contactStore: createContactStore({ kv }), now: () => T });
  await historyStore.loadConversations();
  const begun: number[] = [];
  const store = messagingStore({ storedStateLoaded: true });
  const saver = createStateSaver({
    store,
    historyStore: {
      ...historyStore,
      async saveConversations(...given) {
        begun.push(performance.now());
        await new Promise((done) => setTimeout(done, 800));
        return historyStore.saveConversations(...given);
      },
    },
  });
  for (let i = 0; i < 100; i++) {
    store.set('conversations', (all) => appendMessages(all, BEA, message(T + i)));
    saver.onSaved(() => {});
    await vi.advanceTimersByTimeAsync(50);
  }
  expect(begun.length).toBeGreaterThan(2);
  for (const [i, at] of begun.slice(1).entries()) expect(at - begun[i]!).toBeGreaterThanOrEqual(1_600);
});
