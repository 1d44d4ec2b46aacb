/** Every text of the interface, in Chinese and English. A full key is `namespace.key`. */
import { addFriend } from './addFriend';
import { app } from './app';
import { chats } from './chats';
import { common } from './common';
import { confirm } from './confirm';
import { conn } from './conn';
import { contacts } from './contacts';
import { cryptoErr } from './cryptoErr';
import { friendSheets } from './friendSheets';
import { friends } from './friends';
import { gate } from './gate';
import { gatewayErr } from './gatewayErr';
import { groupSys } from './groupSys';
import { identity } from './identity';
import { lang } from './lang';
import { media } from './media';
import { mediaErr } from './mediaErr';
import { meta } from './meta';
import { msg } from './msg';
import { notif } from './notif';
import { presence } from './presence';
import type { Rows } from './rows';
import { sendErr } from './sendErr';
import { shell } from './shell';
import { splash } from './splash';
import { tabs } from './tabs';
import { thread } from './thread';
import { time } from './time';
import { toast } from './toast';
import { ui } from './ui';
import { vault } from './vault';

const namespaces = {
  addFriend,
  app,
  chats,
  common,
  confirm,
  conn,
  contacts,
  cryptoErr,
  friendSheets,
  friends,
  gate,
  gatewayErr,
  groupSys,
  identity,
  lang,
  media,
  mediaErr,
  meta,
  msg,
  notif,
  presence,
  sendErr,
  shell,
  splash,
  tabs,
  thread,
  time,
  toast,
  ui,
  vault,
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
