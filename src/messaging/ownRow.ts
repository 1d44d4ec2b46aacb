import type { ChatMessage, Identity, MessageId } from '../foundation/records';
import { decodeEnvelope } from '../protocol/messageEnvelope';
import { standingAt } from './messageOrder';
import { clockTimeLabel } from './wording/timeLabels';

/** A message of the user's own that has yet to leave. */
export function ownRow(me: Identity, id: MessageId, text: string): ChatMessage {
  const { id: sharedId = id, expireAt } = decodeEnvelope(text);
  return {
    id,
    ...(sharedId !== id && { claimedId: sharedId }),
    // The others' id for it may lie in the future.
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
