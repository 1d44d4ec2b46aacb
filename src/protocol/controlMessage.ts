/**
 * Control messages: signals between apps, and notices that the app writes into a chat itself. Each one is a prefix and a JSON object whose
 * `k` names the kind. The folder `controls` has the functions that write and parse each kind.
 */
import { entryOf } from '../foundation/entryOf';
import { type Fields, parseFields, readText } from '../foundation/readers';
import { parseCallSignal } from './controls/callSignal';
import type { LocalTag, PeerTag } from './controls/controlTags';
import { parseDirectSignal } from './controls/directSignal';
import { CONTROL_PREFIX } from './controls/encodeControl';
import { parseLinkOver } from './controls/linkOver';
import {
  parseCallLog,
  parseDecryptFail,
  parseLegacyPlain,
  parsePeerOffline,
  parseSessionNotice,
} from './controls/localNotices';
import { parseMeetingSignal } from './controls/meetingSignal';
import {
  parseDelivered,
  parseEdit,
  parseExpire,
  parseGapClosed,
  parseProfile,
  parseReaction,
  parseRecall,
  parseReceipt,
  parseTyping,
} from './controls/messageControls';
import { parseMomentsEvent } from './controls/momentsEvent';

export type { CallSignal } from './controls/callSignal';
export { encodeCallControl } from './controls/callSignal';
export type { DirectSignal } from './controls/directSignal';
export { encodeP2pDirectControl } from './controls/directSignal';
export { CONTROL_PREFIX } from './controls/encodeControl';
export { encodeLinkOverControl, type LinkOver } from './controls/linkOver';
export * from './controls/localNotices';
export type { MeetingSignal } from './controls/meetingSignal';
export { encodeGroupMeetingControl, encodeGroupMeetingPayload } from './controls/meetingSignal';
export {
  encodeDeliveredControl,
  encodeEditControl,
  encodeExpireControl,
  encodeGapClosedControl,
  encodeProfileControl,
  encodeReactionControl,
  encodeRecallControl,
  encodeReceiptControl,
  encodeTypingControl,
  MAX_EDITED_MESSAGE_LENGTH as MAX_EDIT_LENGTH,
} from './controls/messageControls';
export type { MomentsEvent } from './controls/momentsEvent';
export { encodeMomentsControl, MAX_POSTS_SENT_PER_FEED_REQUEST as MAX_SYNCED_POSTS } from './controls/momentsEvent';

/** Parsers for the signals that people's apps send each other. */
const PEER_SIGNAL_PARSERS = {
  receipt: parseReceipt,
  delivered: parseDelivered,
  gap_closed: parseGapClosed,
  typing: parseTyping,
  react: parseReaction,
  expire: parseExpire,
  profile: parseProfile,
  recall: parseRecall,
  edit: parseEdit,
  call: parseCallSignal,
  group_meeting: parseMeetingSignal,
  link_over: parseLinkOver,
  p2p_direct: parseDirectSignal,
  moments: parseMomentsEvent,
} satisfies { [T in PeerTag]: (fields: Fields) => { kind: T } | null };

/** Parsers for the notices that the app writes into a chat for its own user. */
const LOCAL_CHAT_NOTICE_PARSERS = {
  call_log: parseCallLog,
  sess: parseSessionNotice,
  dec_fail: parseDecryptFail,
  peer_off: parsePeerOffline,
  legacy: parseLegacyPlain,
} satisfies Record<LocalTag, (fields: Fields) => object | null>;

type Parsed<T extends Record<string, (fields: never) => unknown>> = NonNullable<ReturnType<T[keyof T]>>;
/** A signal that other people's apps may send to this one. */
export type PeerControl = Parsed<typeof PEER_SIGNAL_PARSERS>;
export type LocalNotice = Parsed<typeof LOCAL_CHAT_NOTICE_PARSERS>;
export type ControlMessage = PeerControl | LocalNotice;

const parseControlFields = (text: string) =>
  text.startsWith(CONTROL_PREFIX) ? parseFields(text.slice(CONTROL_PREFIX.length)) : null;

/** Reads a control message. Null for other texts and for invalid ones. */
export function parseControlMessage(text: string): ControlMessage | null {
  const fields = parseControlFields(text);
  const parse = entryOf(PEER_SIGNAL_PARSERS, fields?.k) ?? entryOf(LOCAL_CHAT_NOTICE_PARSERS, fields?.k);
  return fields && parse ? parse(fields) : null;
}

/**
 * Reads a received text. Null for a chat message. An invalid signal is "refused", and so is a notice that only this app itself may write
 * into a chat. Both are logged by name and dropped, and never shown.
 */
export function parsePeerControl(text: string): PeerControl | { kind: 'refused'; name: string } | null {
  if (!text.startsWith(CONTROL_PREFIX)) return null;
  const fields = parseControlFields(text);
  const control = fields && entryOf(PEER_SIGNAL_PARSERS, fields.k)?.(fields);
  return control ?? { kind: 'refused', name: readText(fields?.k, 32) ?? 'unreadable' };
}
