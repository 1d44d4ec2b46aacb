import { expect, test } from 'vitest';
import { createStore } from './app';

test('a change is visible at once, reaches every listener once, and only when something changed', () => {
  const store = createStore({ count: 1, name: 'a' });
  const seen: number[] = [];
  const stop = store.subscribe(() => seen.push(store.get().count));
  const before = store.get();

  store.set('count', (old) => old + 1);
  store.set('count', 2);
  expect(seen).toEqual([2]);
  expect(before.count).toBe(1);

  stop();
  store.set('count', 3);
  expect(seen).toEqual([2]);
});
