/**
 * The texts that the first screens and many rooms need, in Chinese and English. A full key is `namespace.key`. Those of a single
 * feature lie in its folder.
 */
import { account } from './account';
import { addFriend } from './addFriend';
import { ai } from './ai';
import { app } from './app';
import { applock } from './applock';
import { bubble } from './bubble';
import { burn } from './burn';
import { call } from './call';
import { channel } from './channel';
import { chats } from './chats';
import { common } from './common';
import { confirm } from './confirm';
import { conn } from './conn';
import { contacts } from './contacts';
import { cryptoErr } from './cryptoErr';
import { cryptoInspector } from './cryptoInspector';
import { cryptoTransfer } from './cryptoTransfer';
import { discover } from './discover';
import { expire } from './expire';
import { forward } from './forward';
import { friendSheets } from './friendSheets';
import { friends } from './friends';
import { gate } from './gate';
import { gatewayErr } from './gatewayErr';
import { gatewayNode } from './gatewayNode';
import { group } from './group';
import { groupErr } from './groupErr';
import { groupFork } from './groupFork';
import { groupSys } from './groupSys';
import { identity } from './identity';
import { lang } from './lang';
import { maintenance } from './maintenance';
import { media } from './media';
import { mediaErr } from './mediaErr';
import { meta } from './meta';
import { msg } from './msg';
import { multiSelect } from './multiSelect';
import { network } from './network';
import { onboarding } from './onboarding';
import { outbox } from './outbox';
import { presence } from './presence';
import { profile } from './profile';
import { redPacket } from './redPacket';
import { reset } from './reset';
import type { Rows } from './rows';
import { safety } from './safety';
import { scanner } from './scanner';
import { scheduleSend } from './scheduleSend';
import { screenSharing } from './screenSharing';
import { sendErr } from './sendErr';
import { sessionMenu } from './sessionMenu';
import { shell } from './shell';
import { splash } from './splash';
import { tabs } from './tabs';
import { thread } from './thread';
import { time } from './time';
import { toast } from './toast';
import { ui } from './ui';
import { vault } from './vault';
import { voice } from './voice';
import { wallet } from './wallet';

const namespaces = {
  account,
  addFriend,
  ai,
  app,
  applock,
  bubble,
  burn,
  call,
  channel,
  chats,
  common,
  confirm,
  conn,
  contacts,
  cryptoErr,
  cryptoInspector,
  cryptoTransfer,
  discover,
  expire,
  forward,
  friendSheets,
  friends,
  gate,
  gatewayErr,
  gatewayNode,
  group,
  groupErr,
  groupFork,
  groupSys,
  identity,
  lang,
  maintenance,
  media,
  mediaErr,
  meta,
  msg,
  multiSelect,
  network,
  onboarding,
  outbox,
  presence,
  profile,
  redPacket,
  reset,
  safety,
  scanner,
  scheduleSend,
  sendErr,
  sessionMenu,
  shell,
  splash,
  tabs,
  thread,
  time,
  toast,
  ui,
  vault,
  voice,
  wallet,
};

/** Texts that come with their feature, by namespace. Each feature adds its own by declaration merging. */
// biome-ignore lint/suspicious/noEmptyInterface: filled by declaration merging
export interface FeatureTexts {}

type KeyOf<T> = { [N in keyof T & string]: `${N}.${keyof T[N] & string}` }[keyof T & string];
export type TextKey = KeyOf<typeof namespaces> | KeyOf<FeatureTexts> | keyof typeof screenSharing;

/** Texts by their namespace. */
export type Namespaces = Readonly<Record<string, Rows>>;

/** The texts of one language, by name: those of a namespace, or a text that stands without one. */
export type Catalog = { readonly [name: string]: string | Catalog };

const column = (rows: Rows, language: 0 | 1): Catalog =>
  Object.fromEntries(Object.entries(rows).map(([key, row]) => [key, row[language]]));

/** `known` with further texts. */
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

/** Adds the texts of a feature that has just been fetched. */
export function addTexts(texts: Namespaces): void {
  catalogs.zh = withTexts(catalogs.zh, texts, 0);
  catalogs.en = withTexts(catalogs.en, texts, 1);
}
