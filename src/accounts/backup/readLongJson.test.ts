import { expect, test } from 'vitest';
import type { Fields } from '../../foundation/readers';
import { readLongJson } from './readLongJson';

async function read(text: string, size: number) {
  async function* pieces() {
    for (let at = 0; at < text.length; at += size) yield text.slice(at, at + size);
  }
  const taken: Fields[] = [];
  const others = await readLongJson(pieces(), 'long', async (member) => void taken.push(member));
  return others && { others, taken };
}

test('JSON that arrives in pieces is parsed correctly for every size of the pieces, and refused if it is incomplete', async () => {
  const long = { 'a"}': [{ b: '\\', c: [1, [2]] }], ',': [], plain: 'é🦊]' };
  const others = { before: { long: { inner: 1 } }, list: [{}, '{'], end: null };
  const { before, ...after } = others;
  const whole = { before, long, ...after };
  const members = Object.entries(long).map((entry) => Object.fromEntries([entry]));
  const texts = [JSON.stringify(whole), JSON.stringify(whole, null, 2)];
  for (const text of texts)
    for (const size of [1, 2, 7, 1_000]) expect(await read(text, size), text).toEqual({ others, taken: members });
  expect(await read('{"long":{}}', 3)).toEqual({ others: {}, taken: [{}] });
  expect(await read('{"long":[1]}', 3)).toEqual({ others: { long: [1] }, taken: [] });
  for (const text of [texts[0]!.slice(0, -1), texts[0]!.slice(0, 60), '{"a":}', '{"a":1,7}', '[1]'])
    expect(await read(text, 5), text).toBe(null);
});
