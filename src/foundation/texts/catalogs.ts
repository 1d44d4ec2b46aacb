/**
 * The texts that the first screens need, in Chinese and English. A full key is `namespace.key`. Texts that are only needed with an open
 * account are in `sessionTexts`, and those of a single feature in its folder.
 */
import { account } from './account';
import { ai } from './ai';
import { applock } from './applock';
import { common } from './common';
import { cryptoErr } from './cryptoErr';
import { expire } from './expire';
import { gate } from './gate';
import { gatewayErr } from './gatewayErr';
import { gatewayNode } from './gatewayNode';
import { nameless } from './groupSys';
import { identity } from './identity';
import { media } from './media';
import { meta } from './meta';
import { profile } from './profile';
import type { Rows } from './rows';
import { safety } from './safety';
import { scanner } from './scanner';
import { screenSharing } from './screenSharing';
import { sendErr } from './sendErr';
import type { SessionTexts } from './sessionTexts';
import { splash } from './splash';
import { time } from './time';
import { ui } from './ui';
import { vault } from './vault';
import { wallet } from './wallet';

const namespaces = {
  account,
  ai,
  applock,
  common,
  cryptoErr,
  expire,
  gate,
  gatewayErr,
  gatewayNode,
  groupSys: nameless,
  identity,
  media,
  meta,
  profile,
  safety,
  scanner,
  sendErr,
  splash,
  time,
  ui,
  vault,
  wallet,
};

/** The texts of features, by namespace. Each feature declares its own by declaration merging. */
// biome-ignore lint/suspicious/noEmptyInterface: filled by declaration merging
export interface FeatureTexts {}

type KeyOf<T> = { [N in keyof T & string]: `${N}.${keyof T[N] & string}` }[keyof T & string];
export type TextKey = KeyOf<typeof namespaces> | KeyOf<SessionTexts> | KeyOf<FeatureTexts> | keyof typeof screenSharing;

/** Texts in both languages, by their namespace. */
export type Namespaces = Readonly<Record<string, Rows>>;

/** The texts of one language, by name. A name is either a namespace with further texts, or a single text. */
export type Catalog = { readonly [name: string]: string | Catalog };

const column = (rows: Rows, language: 0 | 1): Catalog =>
  Object.fromEntries(Object.entries(rows).map(([key, row]) => [key, row[language]]));

/** Adds the `texts` of a feature, in one language, to the texts in `known`. */
const withTexts = (known: Catalog, texts: Namespaces, language: 0 | 1): Catalog => ({
  ...known,
  ...Object.fromEntries(
    Object.entries(texts).map(([name, rows]) => [name, { ...(known[name] as Catalog), ...column(rows, language) }]),
  ),
});

export const catalogs = {
  zh: withTexts(column(screenSharing, 0), namespaces, 0),
  en: withTexts(column(screenSharing, 1), namespaces, 1),
};

/** Adds the texts of a feature to the texts of the app. Called once the feature has been loaded. */
export function addTexts(texts: Namespaces): void {
  catalogs.zh = withTexts(catalogs.zh, texts, 0);
  catalogs.en = withTexts(catalogs.en, texts, 1);
}
