import type { ChatMessage, Identity, MessageId } from '../foundation/records';
import { envelopeExpiry } from '../protocol/messageEnvelope';
import { clockTimeLabel } from './wording/timeLabels';

/** A message of the user's own that has yet to leave. */
export const ownRow = (me: Identity, id: MessageId, text: string): ChatMessage => ({
  id,
  sender: me.nickname,
  senderDid: me.did,
  text,
  time: clockTimeLabel(id),
  isSelf: true,
  status: 'sending',
  expireAt: envelopeExpiry(text),
});
