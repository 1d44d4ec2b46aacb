import { expect, test } from 'vitest';
import { addTexts, type Catalog, catalogs } from './catalogs';
import type { Rows } from './rows';

/** All files with texts, including those of features. */
const files = import.meta.glob<Record<string, Rows>>(
  ['./**/*.ts', '!./{catalogs,sessionTexts}*', '../../**/texts.ts'],
  {
    eager: true,
  },
);
for (const file of Object.values(files)) addTexts(file);

/** All texts of the app in one language. A full key is, for example, "lang.title". */
const flatten = (catalog: Catalog, prefix = ''): [key: string, text: string][] =>
  Object.entries(catalog).flatMap(([name, value]) =>
    typeof value === 'string' ? [[prefix + name, value] as [string, string]] : flatten(value, `${prefix}${name}.`),
  );
const placeholders = (text: string) => [...new Set(text.match(/\{\w+\}/g))].sort().join();

const chinese = new Map(flatten(catalogs.zh));
const english = new Map(flatten(catalogs.en));

test('both languages of a text have the same placeholders', () => {
  const different = [...chinese].filter(([key, text]) => placeholders(text) !== placeholders(english.get(key)!));
  expect(different).toEqual([]);
});

test('each text of the app exists in Chinese and English, and English texts contain no Chinese characters', () => {
  const empty = [...chinese, ...english].filter(([, text]) => !text).map(([key]) => key);
  expect(empty).toEqual([]);
  const withChinese = [...english].filter(([, text]) => /\p{Script=Han}/u.test(text)).map(([key]) => key);
  expect(withChinese).toEqual(['lang.title', 'lang.zh']);
});
