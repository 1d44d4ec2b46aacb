/** Every text of the interface, in Chinese and English. A full key is `namespace.key`. */
import { account } from './account';
import { addFriend } from './addFriend';
import { app } from './app';
import { applock } from './applock';
import { bubble } from './bubble';
import { chatActions } from './chatActions';
import { chats } from './chats';
import { common } from './common';
import { confirm } from './confirm';
import { conn } from './conn';
import { contacts } from './contacts';
import { cryptoErr } from './cryptoErr';
import { expire } from './expire';
import { forward } from './forward';
import { friendSheets } from './friendSheets';
import { friends } from './friends';
import { gate } from './gate';
import { gatewayErr } from './gatewayErr';
import { group } from './group';
import { groupErr } from './groupErr';
import { groupSys } from './groupSys';
import { identity } from './identity';
import { lang } from './lang';
import { media } from './media';
import { mediaErr } from './mediaErr';
import { meta } from './meta';
import { msg } from './msg';
import { multiSelect } from './multiSelect';
import { notif } from './notif';
import { onboarding } from './onboarding';
import { presence } from './presence';
import { profile } from './profile';
import { push } from './push';
import { pushSheet } from './pushSheet';
import { remark } from './remark';
import { reset } from './reset';
import type { Rows } from './rows';
import { safety } from './safety';
import { scanner } from './scanner';
import { sendErr } from './sendErr';
import { sessionMenu } from './sessionMenu';
import { shell } from './shell';
import { splash } from './splash';
import { storage } from './storage';
import { tabs } from './tabs';
import { thread } from './thread';
import { time } from './time';
import { toast } from './toast';
import { transferNudge } from './transferNudge';
import { ui } from './ui';
import { vault } from './vault';
import { wallet } from './wallet';

const namespaces = {
  account,
  addFriend,
  app,
  applock,
  bubble,
  chatActions,
  chats,
  common,
  confirm,
  conn,
  contacts,
  cryptoErr,
  expire,
  forward,
  friendSheets,
  friends,
  gate,
  gatewayErr,
  group,
  groupErr,
  groupSys,
  identity,
  lang,
  media,
  mediaErr,
  meta,
  msg,
  multiSelect,
  notif,
  onboarding,
  presence,
  profile,
  push,
  pushSheet,
  remark,
  reset,
  safety,
  scanner,
  sendErr,
  sessionMenu,
  shell,
  splash,
  storage,
  tabs,
  thread,
  time,
  toast,
  transferNudge,
  ui,
  vault,
  wallet,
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
