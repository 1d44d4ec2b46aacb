/** The texts that several parts of the app need once an account is open. They are loaded only then. */
import { addFriend } from './addFriend';
import { app } from './app';
import { bubble } from './bubble';
import { burn } from './burn';
import { call } from './call';
import { channel } from './channel';
import { chats } from './chats';
import { confirm } from './confirm';
import { conn } from './conn';
import { contacts } from './contacts';
import { cryptoInspector } from './cryptoInspector';
import { cryptoTransfer } from './cryptoTransfer';
import { discover } from './discover';
import { forward } from './forward';
import { friendSheets } from './friendSheets';
import { friends } from './friends';
import { group } from './group';
import { groupErr } from './groupErr';
import { groupFork } from './groupFork';
import { groupSys } from './groupSys';
import { lang } from './lang';
import { maintenance } from './maintenance';
import { mediaErr } from './mediaErr';
import { msg } from './msg';
import { multiSelect } from './multiSelect';
import { network } from './network';
import { onboarding } from './onboarding';
import { outbox } from './outbox';
import { presence } from './presence';
import { redPacket } from './redPacket';
import { reset } from './reset';
import { scheduleSend } from './scheduleSend';
import { sessionMenu } from './sessionMenu';
import { shell } from './shell';
import { tabs } from './tabs';
import { thread } from './thread';
import { toast } from './toast';
import { voice } from './voice';

/**
 * Each area stays nested under its own name because keys repeat between areas: `title` is in
 * `groupFork`, `lang` and `reset`, and spreading the areas into one object would let the last one
 * replace the others. So `sessionTexts.msg.reply` gives the pair with 'Reply' at index 1. The
 * property names come from the import names, so renaming an import here also renames the area for
 * whoever reads it.
 */
export const sessionTexts = {
  app,
  groupSys,
  network,
  toast,
  thread,
  addFriend,
  bubble,
  burn,
  call,
  channel,
  chats,
  confirm,
  conn,
  contacts,
  cryptoInspector,
  cryptoTransfer,
  discover,
  forward,
  friendSheets,
  friends,
  group,
  groupErr,
  groupFork,
  lang,
  maintenance,
  mediaErr,
  msg,
  multiSelect,
  onboarding,
  outbox,
  presence,
  redPacket,
  reset,
  scheduleSend,
  sessionMenu,
  shell,
  tabs,
  voice,
};
/**
 * Derived from the object, so an area added above is in the type at once. The area files shown use
 * `satisfies Rows` instead of a type annotation, which keeps their exact keys: a misspelt key is a
 * compile error.
 */
export type SessionTexts = typeof sessionTexts;
