/** Every text of the interface, in Chinese and English. A full key is `namespace.key`. */
import { addFriend } from './addFriend';
import { chats } from './chats';
import { common } from './common';
import { conn } from './conn';
import { contacts } from './contacts';
import { friends } from './friends';
import { identity } from './identity';
import { lang } from './lang';
import { meta } from './meta';
import { presence } from './presence';
import type { Rows } from './rows';
import { shell } from './shell';
import { tabs } from './tabs';
import { thread } from './thread';
import { time } from './time';
import { ui } from './ui';

const namespaces = {
  addFriend,
  chats,
  common,
  conn,
  contacts,
  friends,
  identity,
  lang,
  meta,
  presence,
  shell,
  tabs,
  thread,
  time,
  ui,
};

type Namespaces = typeof namespaces;
type KnownKey = { [N in keyof Namespaces & string]: `${N}.${keyof Namespaces[N] & string}` }[keyof Namespaces & string];
export type TextKey = KnownKey | (string & {});

/** The texts of one language: a text, or the texts of a namespace, by name. */
export type Catalog = { readonly [name: string]: string | Catalog };

const column = (rows: Rows, language: 0 | 1): Catalog =>
  Object.fromEntries(Object.entries(rows).map(([key, row]) => [key, row[language]]));

const catalogOf = (language: 0 | 1): Catalog =>
  Object.fromEntries(Object.entries(namespaces).map(([name, rows]) => [name, column(rows, language)]));

export const catalogs = { zh: catalogOf(0), en: catalogOf(1) };
