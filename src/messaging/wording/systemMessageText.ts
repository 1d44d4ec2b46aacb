/** The texts of notices in a conversation. */
import { senderDisplayName } from '../../foundation/displayNames';
import { expireNoticeText } from '../../foundation/expiry';
import type { ChatMessage, Contact, Did, Identity } from '../../foundation/records';
import type { TextKey } from '../../foundation/texts/catalogs';
import { translate } from '../../foundation/translate';
import type { ControlMessage } from '../../protocol/controlMessage';
import type { SessionNotice } from '../../protocol/controls/localNotices';
import { messageContent } from '../../protocol/messageContent';
import { callLogText } from './callLogText';
import { groupSystemText, type Reader } from './groupSystemText';

type Says<C> = (control: C, message: ChatMessage, reader: Reader) => string;

export const recalledNoticeText = (
  message: { isSelf: boolean; senderDid: Did },
  contacts: readonly Contact[],
  me?: Identity | null,
): string =>
  message.isSelf
    ? translate('chats.recalledSelf')
    : translate('chats.recalledNamed', { name: senderDisplayName(message.senderDid, contacts, me) });

const SESSION_NOTICE_KEYS: Record<SessionNotice, TextKey> = {
  peer: 'groupErr.sessionRebuilt',
  auto: 'groupErr.sessionRebuiltAuto',
  manual: 'groupErr.sessionRebuiltManual',
  elsewhere: 'chats.onOtherDevice',
  soft: 'account.softReconnectMsg',
  hard: 'account.hardReconnectMsg',
};

export const sessionNoticeText = (variant: SessionNotice): string => translate(SESSION_NOTICE_KEYS[variant]);

function decryptFailText(scope: 'dm' | 'group', hint: boolean): string {
  const detail = translate('groupSys.decryptNeedRebuild');
  const text = translate(scope === 'group' ? 'groupSys.groupDecryptFail' : 'groupSys.decryptFail', { detail });
  return hint ? translate('groupSys.groupDecryptHint', { text }) : text;
}

/**
 * The notice for each kind of signal; null for kinds that are never shown, such as receipts. The compiler asks for a row for each new kind.
 */
const controlWording: {
  readonly [K in ControlMessage['kind']]: Says<Extract<ControlMessage, { kind: K }>> | null;
} = {
  receipt: null,
  delivered: null,
  typing: null,
  react: null,
  profile: null,
  edit: null,
  call: null,
  group_meeting: null,
  link_over: null,
  p2p_direct: null,
  moments: null,
  recall: (_, message, { contacts, me }) => recalledNoticeText(message, contacts, me),
  gap_closed: (_, { senderDid }, { contacts, me }) =>
    translate('chats.textsLost', { name: senderDisplayName(senderDid, contacts, me) }),
  expire: ({ ttlSec }, { isSelf }, { isGroup }) => expireNoticeText(ttlSec, !isSelf, isGroup),
  call_log: callLogText,
  session_notice: ({ variant }) => sessionNoticeText(variant),
  decrypt_fail: ({ scope, hint }) => decryptFailText(scope, hint),
  peer_offline: ({ name }) => translate('groupSys.peerOfflineQueued', { name }),
  legacy_plain: ({ text }) => [translate('groupSys.legacyPlain'), text.trim()].filter(Boolean).join(' · '),
};

/** The text of a notice in a conversation. Undefined for signals that are never shown, such as receipts. */
export function systemMessageText(message: ChatMessage, reader: Reader): string | undefined {
  const { control } = messageContent(message);
  if (control) return (controlWording[control.kind] as Says<ControlMessage> | null)?.(control, message, reader);
  return (message.isSystem && groupSystemText(message, reader)) || message.text.trim() || undefined;
}
