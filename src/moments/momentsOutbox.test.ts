import { expect, test } from 'vitest';
import { createMemoryKv } from '../device/testing/memoryKv';
import type { App } from '../foundation/app';
import { BEA, knownClock, ME, messagingStore, T } from '../messaging/testing/fixtures';
import { createMomentsOutbox } from './momentsOutbox';
import { createSentPosts } from './sentPosts';

test('if two tabs send a post in the same millisecond, both posts are stored', async () => {
  const kv = createMemoryKv();
  const app = { store: messagingStore({}), services: { session: null } } as unknown as App;
  const tabs = [1, 2].map(() =>
    createMomentsOutbox({
      ...app,
      kv,
      now: () => T,
      clock: knownClock(() => T),
      nextMessageId: () => T,
      sentPosts: createSentPosts(kv),
    }),
  );
  await Promise.all(
    tabs.map((tab, i) => tab.tell({ text: `${i}`, to: [BEA], alerts: [], post: { id: `${i}`, authorDid: ME } })),
  );
  const waiting = Object.values((await kv.get('halvex_moments_outbox_v1')) as Record<string, { text: string }>);
  expect(waiting.map(({ text }) => text).sort()).toEqual(['0', '1']);
});
