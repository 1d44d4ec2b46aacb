/** What the rows of a conversation say that are no chat messages. */
import { senderDisplayName } from '../../foundation/displayNames';
import { expireNoticeText } from '../../foundation/expiry';
import type { ChatMessage, Contact, Did, Identity } from '../../foundation/records';
import type { TextKey } from '../../foundation/texts/catalogs';
import { translate } from '../../foundation/translate';
import type { SessionNotice } from '../../protocol/controls/localNotices';
import { messageContent } from '../../protocol/messageContent';
import { callLogText } from './callLogText';

/** Who reads the text, and where. */
export type Reader = {
  isGroup?: boolean;
  contacts: readonly Contact[];
  me?: Identity | null;
  /** The sentence about a group event, nothing for any other text. Absent while there are no groups. */
  groupSystemText?(text: string, me?: Identity | null): string | undefined;
};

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
  soft: 'account.softReconnectMsg',
  hard: 'account.hardReconnectMsg',
};

export const sessionNoticeText = (variant: SessionNotice): string => translate(SESSION_NOTICE_KEYS[variant]);

function decryptFailText(scope: 'dm' | 'group', hint: boolean): string {
  const detail = translate('groupSys.decryptNeedRebuild');
  const text = translate(scope === 'group' ? 'groupSys.groupDecryptFail' : 'groupSys.decryptFail', { detail });
  return hint ? translate('groupSys.groupDecryptHint', { text }) : text;
}

/** Nothing for a signal that is never shown. */
export function systemMessageText(message: ChatMessage, reader: Reader): string | undefined {
  const { isGroup, contacts, me } = reader;
  const { control } = messageContent(message);
  if (!control) {
    const sentence = message.isSystem ? reader.groupSystemText?.(message.text, me) : undefined;
    return sentence ?? (message.text.trim() || undefined);
  }
  switch (control.kind) {
    case 'expire':
      return expireNoticeText(control.ttlSec, !message.isSelf, isGroup);
    case 'recall':
      return recalledNoticeText(message, contacts, me);
    case 'call_log':
      return callLogText(control);
    case 'session_notice':
      return sessionNoticeText(control.variant);
    case 'decrypt_fail':
      return decryptFailText(control.scope, control.hint);
    case 'peer_offline':
      return translate('groupSys.peerOfflineQueued', { name: control.name });
    case 'legacy_plain':
      return [translate('groupSys.legacyPlain'), control.text.trim()].filter(Boolean).join(' · ');
    default:
      return undefined;
  }
}
