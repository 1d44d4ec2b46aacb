import type { ChatMessage, Identity, MessageId } from '../foundation/records';
import { decodeEnvelope } from '../protocol/messageEnvelope';
import { standingAt } from './messageOrder';
import { clockTimeLabel } from './wording/timeLabels';

/** Creates an own message that has not been sent yet. */
export function createOwnMessage(me: Identity, id: MessageId, text: string): ChatMessage {
  const { id: sharedId = id, expireAt } = decodeEnvelope(text);
  return {
    id,
    ...(sharedId !== id && { claimedId: sharedId }),
    // The id by which others know this message may lie in the future, so the message is sorted by its id on this device.
    ...(sharedId > id && { causalEntry: standingAt(id, me.did) }),
    sender: me.nickname,
    senderDid: me.did,
    text,
    time: clockTimeLabel(id),
    isSelf: true,
    status: 'sending',
    expireAt,
  };
}
