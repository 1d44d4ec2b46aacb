import type { ChatMessage, Did, MessageId } from '../foundation/records';
import { translate } from '../foundation/translate';
import { clockTimeLabel } from './wording/timeLabels';

/** Creates a notice in a conversation. `text` is its encoded signal, which is shown in the user's language. */
export const systemRow = (did: Did, id: MessageId, text: string, isSelf = false): ChatMessage => ({
  id,
  sender: translate('groupSys.system'),
  senderDid: did,
  text,
  time: clockTimeLabel(id),
  isSelf,
  isSystem: true,
});
