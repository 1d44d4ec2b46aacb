import type { Chance } from '../../crypto/core/testing/chance';

/**
 * Unusual values, written as JSON, because JSON can contain numbers that JavaScript cannot represent (1e400), and keys that every object
 * already has, such as "__proto__".
 */
const UNUSUAL_JSON_VALUES_FOR_FUZZING = [
  ...[
    '-1e300',
    '1e300',
    '1e400',
    '-1',
    '0',
    '0.5',
    '9007199254740993',
    '8640000000000000',
    '1e15',
    'null',
    'true',
    '[]',
    '{}',
  ],
  ...[
    '""',
    '" "',
    '"constructor"',
    '"__proto__"',
    '"toString"',
    '"\\ud83d"',
    '"\\u202e\\u0000"',
    '"did:quor:group:0000000000000000"',
  ],
  ...[
    `"${'A'.repeat(22)}"`,
    `"${'f'.repeat(64)}"`,
    '{"toString":1,"valueOf":1}',
    '{"__proto__":{"a":1}}',
    '[[[[]]]]',
    '[null]',
    '{"length":-1}',
  ],
];
const LONG_JSON_VALUES_FOR_FUZZING = [
  JSON.stringify('x'.repeat(30_000)),
  JSON.stringify(Array.from({ length: 5_000 }, (_, i) => i)),
  JSON.stringify(Array.from({ length: 5_000 }, () => 'did:quor:a')),
  `"${'\\ud800'.repeat(2_000)}"`,
];

type Place = { holder: Record<string, unknown>; name: string };
const placesIn = (value: unknown): Place[] =>
  typeof value === 'object' && value
    ? Object.entries(value).flatMap(([name, inner]) => [{ holder: value as Place['holder'], name }, ...placesIn(inner)])
    : [];

/**
 * Changes or removes one to three random fields of the JSON in `text`. Anything before the JSON stays. `names` are DIDs and names of
 * properties, which can become the new values.
 */
export function changeAtRandom(text: string, chance: Chance, names: readonly string[]): string {
  const begin = text.indexOf('{');
  let json = text.slice(begin);
  for (let count = chance.pick([1, 1, 1, 2, 3]); count > 0; count--) {
    let fields: unknown;
    try {
      fields = JSON.parse(json);
    } catch {
      return text;
    }
    const places = placesIn(fields);
    if (!places.length) return text;
    const { holder, name } = chance.pick(places);
    const old = holder[name];
    const inner =
      typeof old === 'string' && old.includes('{') && chance.below(3) ? changeAtRandom(old, chance, names) : null;
    const near =
      typeof old === 'number' ? [-old, old * 1_000, old + 0.5, old - 86_400_000, old + 240_000, 2 ** 53 + old] : [];
    const [odd, long, good] = [
      chance.pick(UNUSUAL_JSON_VALUES_FOR_FUZZING),
      chance.pick(LONG_JSON_VALUES_FOR_FUZZING),
      JSON.stringify(chance.pick(names)),
    ];
    const next =
      inner === null ? chance.pick([odd, odd, odd, odd, good, good, long, ...near.map(String)]) : JSON.stringify(inner);
    if (chance.below(10)) holder[name] = 'HERE';
    else delete holder[name];
    json = JSON.stringify(fields).replace('"HERE"', () => next);
  }
  return text.slice(0, begin) + json;
}
