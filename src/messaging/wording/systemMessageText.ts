/** What the rows of a conversation say that are no chat messages. */
import { senderDisplayName } from '../../foundation/displayNames';
import { expireNoticeText } from '../../foundation/expiry';
import type { ChatMessage, Contact, Did, Identity } from '../../foundation/records';
import type { TextKey } from '../../foundation/texts/catalogs';
import { translate } from '../../foundation/translate';
import type { ControlMessage } from '../../protocol/controlMessage';
import type { SessionNotice } from '../../protocol/controls/localNotices';
import { messageContent } from '../../protocol/messageContent';
import { callLogText } from './callLogText';
import { groupSystemText } from './groupSystemText';

/** Who reads the text, and where. */
export type Reader = {
  isGroup?: boolean;
  contacts: readonly Contact[];
  me?: Identity | null;
};

type Row<C> = {
  /** Null for a signal that is never shown. */
  says: ((control: C, message: ChatMessage, reader: Reader) => string) | null;
  /** Whether it counts as unread: the app's own notices and signals do not. */
  isNews: boolean;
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

const silent: Row<unknown> = { says: null, isNews: false };

/** A new kind compiles only with a row here. */
const controlWording: { readonly [K in ControlMessage['kind']]: Row<Extract<ControlMessage, { kind: K }>> } = {
  receipt: silent,
  delivered: silent,
  typing: silent,
  react: silent,
  profile: silent,
  edit: silent,
  call: silent,
  group_meeting: silent,
  p2p_direct: silent,
  moments: silent,
  recall: { says: (_, message, { contacts, me }) => recalledNoticeText(message, contacts, me), isNews: true },
  expire: { says: ({ ttlSec }, { isSelf }, { isGroup }) => expireNoticeText(ttlSec, !isSelf, isGroup), isNews: false },
  call_log: { says: callLogText, isNews: true },
  session_notice: { says: ({ variant }) => sessionNoticeText(variant), isNews: false },
  decrypt_fail: { says: ({ scope, hint }) => decryptFailText(scope, hint), isNews: true },
  peer_offline: { says: ({ name }) => translate('groupSys.peerOfflineQueued', { name }), isNews: false },
  legacy_plain: {
    says: ({ text }) => [translate('groupSys.legacyPlain'), text.trim()].filter(Boolean).join(' · '),
    isNews: true,
  },
};

export const wordingOf = ({ kind }: ControlMessage): Row<ControlMessage> => controlWording[kind] as Row<ControlMessage>;

/** Nothing for a signal that is never shown. */
export function systemMessageText(message: ChatMessage, reader: Reader): string | undefined {
  const { control } = messageContent(message);
  if (control) return wordingOf(control).says?.(control, message, reader);
  return (message.isSystem && groupSystemText(message, reader)) || message.text.trim() || undefined;
}
