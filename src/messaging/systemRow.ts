import type { ChatMessage, Did, MessageId } from '../foundation/records';
import { translate } from '../foundation/translate';
import { clockTimeLabel } from './wording/timeLabels';

/** A notice in a thread, which says what its control text means to the reader. */
export const systemRow = (did: Did, id: MessageId, text: string, isSelf = false): ChatMessage => ({
  id,
  sender: translate('groupSys.system'),
  senderDid: did,
  text,
  time: clockTimeLabel(id),
  isSelf,
  isSystem: true,
});
