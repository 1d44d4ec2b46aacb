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
    // Ids are times, and other people know this message by a later id than this device. Sort it here by the earlier one, its id on this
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
