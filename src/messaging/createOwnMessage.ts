import type { ChatMessage, Identity, MessageId } from '../foundation/records';
import { decodeEnvelope } from '../protocol/messageEnvelope';
import { standingAt } from './messageOrder';
import { clockTimeLabel } from './wording/timeLabels';

/** Creates a message of the user that has not been sent yet. */
export function createOwnMessage(me: Identity, id: MessageId, text: string): ChatMessage {
  const { id: sharedId = id, expireAt } = decodeEnvelope(text);
  return {
    id,
    ...(sharedId !== id && { claimedId: sharedId }),
    // The id of a message is the time when it was written. If other people know this message by a later id, sort it by the id on this
    // device.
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
