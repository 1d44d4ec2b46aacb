import { expect, test } from 'vitest';
import { createStore } from './app';

test("the store of the app's state returns a new value immediately, and calls each listener once if the value has changed", () => {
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

test('several changes of the store in one batch cause only one call of each listener, even if the batch throws an error', () => {
  const store = createStore({ count: 1, name: 'a' });
  const seen: unknown[] = [];
  store.subscribe(() => seen.push(store.get()));
  store.together(() => {
    store.set('count', 2);
    store.together(() => store.set('name', 'b'));
    expect([store.get(), seen]).toEqual([{ count: 2, name: 'b' }, []]);
  });
  store.together(() => {});
  expect(seen).toEqual([{ count: 2, name: 'b' }]);

  const fail = () =>
    store.together(() => {
      store.set('count', 3);
      throw new Error('no more');
    });
  expect(fail).toThrow('no more');
  store.set('count', 4);
  expect(seen.slice(1)).toEqual([
    { count: 3, name: 'b' },
    { count: 4, name: 'b' },
  ]);
});
