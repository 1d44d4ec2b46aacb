/** Every text of the interface, in Chinese and English. A full key is `namespace.key`. */
import { account } from './account';
import { addFriend } from './addFriend';
import { ai } from './ai';
import { aiAgent } from './aiAgent';
import { app } from './app';
import { applock } from './applock';
import { audit } from './audit';
import { backup } from './backup';
import { bubble } from './bubble';
import { burn } from './burn';
import { call } from './call';
import { channel } from './channel';
import { chatActions } from './chatActions';
import { chats } from './chats';
import { common } from './common';
import { confirm } from './confirm';
import { conn } from './conn';
import { contacts } from './contacts';
import { cryptoErr } from './cryptoErr';
import { cryptoInspector } from './cryptoInspector';
import { cryptoTransfer } from './cryptoTransfer';
import { device } from './device';
import { diag } from './diag';
import { diagnostics } from './diagnostics';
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
import { groupSecurity } from './groupSecurity';
import { groupSys } from './groupSys';
import { identity } from './identity';
import { intent } from './intent';
import { keepAlive } from './keepAlive';
import { lang } from './lang';
import { location } from './location';
import { maintenance } from './maintenance';
import { maps } from './maps';
import { media } from './media';
import { mediaErr } from './mediaErr';
import { meeting } from './meeting';
import { meta } from './meta';
import { msg } from './msg';
import { multiSelect } from './multiSelect';
import { nearfield } from './nearfield';
import { network } from './network';
import { notif } from './notif';
import { onboarding } from './onboarding';
import { outbox } from './outbox';
import { p2pFile } from './p2pFile';
import { presence } from './presence';
import { profile } from './profile';
import { push } from './push';
import { pushSheet } from './pushSheet';
import { pwa } from './pwa';
import { redPacket } from './redPacket';
import { remark } from './remark';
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
import { storage } from './storage';
import { tabs } from './tabs';
import { thread } from './thread';
import { time } from './time';
import { toast } from './toast';
import { transferNudge } from './transferNudge';
import { ui } from './ui';
import { update } from './update';
import { vault } from './vault';
import { vaultArchive } from './vaultArchive';
import { voice } from './voice';
import { wallet } from './wallet';
import { whiteboard } from './whiteboard';

const namespaces = {
  account,
  addFriend,
  ai,
  aiAgent,
  app,
  applock,
  audit,
  backup,
  bubble,
  burn,
  call,
  channel,
  chatActions,
  chats,
  common,
  confirm,
  conn,
  contacts,
  cryptoErr,
  cryptoInspector,
  cryptoTransfer,
  device,
  diag,
  diagnostics,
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
  groupSecurity,
  groupSys,
  identity,
  intent,
  keepAlive,
  lang,
  location,
  maintenance,
  maps,
  media,
  mediaErr,
  meeting,
  meta,
  msg,
  multiSelect,
  nearfield,
  network,
  notif,
  onboarding,
  outbox,
  p2pFile,
  presence,
  profile,
  push,
  pushSheet,
  pwa,
  redPacket,
  remark,
  reset,
  safety,
  scanner,
  scheduleSend,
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
  update,
  vault,
  vaultArchive,
  voice,
  wallet,
  whiteboard,
};

type Namespaces = typeof namespaces;
type NamespacedKey = {
  [N in keyof Namespaces & string]: `${N}.${keyof Namespaces[N] & string}`;
}[keyof Namespaces & string];

export type TextKey = NamespacedKey | keyof typeof screenSharing;

/** The texts of one language, by name: those of a namespace, or a text that stands without one. */
export type Catalog = { readonly [name: string]: string | Catalog };

const column = (rows: Rows, language: 0 | 1): Catalog =>
  Object.fromEntries(Object.entries(rows).map(([key, row]) => [key, row[language]]));

const catalogOf = (language: 0 | 1): Catalog => ({
  ...Object.fromEntries(Object.entries(namespaces).map(([name, rows]) => [name, column(rows, language)])),
  ...column(screenSharing, language),
});

export const catalogs = { zh: catalogOf(0), en: catalogOf(1) };
