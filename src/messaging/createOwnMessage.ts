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
    // Ids are times. If other people know this message by a later id than this device, sort it by the id on this device, which is the time
    // at which it was written.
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
