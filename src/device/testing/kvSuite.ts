import { expect, test } from 'vitest';
import type { Kv } from '../kv';

const count = (stored: unknown) => (typeof stored === 'number' ? stored : 0) + 1;

/** Tests that every key-value store has to pass: the real one in a browser, and the one in memory that replaces it in tests in Node. */
export function testKv(kv: Kv, otherTab: Kv = kv): void {
  test('fifty simultaneous updates over two database connections are all stored', async () => {
    const updates = Array.from({ length: 50 }, (_, i) =>
      (i % 2 ? kv.update : otherTab.update)('halvex_unread_v1', count),
    );
    await Promise.all(updates);
    expect(await kv.get('halvex_unread_v1')).toBe(50);
  });

  test('an update that throws writes nothing, one that returns null deletes the record, and undefined leaves it alone', async () => {
    await kv.put('halvex_drafts_v1', { a: 'text' });
    const broken = kv.updateMany(['halvex_drafts_v1'], function* () {
      yield ['halvex_drafts_v1', 'half'];
      throw new Error('bug');
    });
    await expect(broken).rejects.toThrow('bug');
    await kv.update('halvex_drafts_v1', () => undefined);
    expect(await kv.get('halvex_drafts_v1')).toEqual({ a: 'text' });

    await kv.update('halvex_drafts_v1', () => null);
    expect(await kv.get('halvex_drafts_v1')).toBe(null);
  });

  test('changing an object after it was read or written does not change the stored record', async () => {
    const drafts = { a: ['text'] };
    await kv.put('halvex_drafts_v1', drafts);
    drafts.a.push('later');
    ((await kv.get('halvex_drafts_v1')) as typeof drafts).a.push('later');
    expect(await kv.get('halvex_drafts_v1')).toEqual({ a: ['text'] });
  });

  test('records with the same key prefix are read and deleted together', async () => {
    await kv.put('halvex_history_v1:b', [2]);
    await kv.put('halvex_history_v1:a', [1]);
    await kv.put('halvex_groups_v1', []);
    expect([...(await kv.getMany({ prefix: 'halvex_history_v1' }))]).toEqual([
      ['halvex_history_v1:a', [1]],
      ['halvex_history_v1:b', [2]],
    ]);
    expect([...(await kv.getSmall('halvex_history_v1:b'))]).toEqual([['halvex_history_v1:b', [2]]]);
    expect(await kv.getKeys('halvex_history_v1')).toEqual(['halvex_history_v1:a', 'halvex_history_v1:b']);
    await kv.delete({ prefix: 'halvex_history_v1' });
    expect((await kv.getMany(['halvex_history_v1:a', 'halvex_groups_v1'])).size).toBe(1);
  });
}
