import type { ChatMessage, Conversations, Did, MessageId } from '../foundation/records';
import { messagesOf, updateMessages } from './conversations';
import { allIdsOf, sharedIdOf } from './messageReducers';
import { placeMessages } from './placeMessages';
import { clockTimeLabel } from './wording/timeLabels';

export type Move = { did: Did; from: MessageId; to: Pick<ChatMessage, 'id'> & Partial<ChatMessage> };

/** A text that waits gets a new id only now and then. */
const MOST_NAMES = 20;

/** Gives own rows other ids, and with them their place and time. */
export function moveRows(conversations: Conversations, moves: readonly Move[]): Conversations {
  let result = conversations;
  const rows = moves.flatMap(({ did, from, to }) => {
    const row = messagesOf(result, did).find((message) => message.isSelf && message.id === from);
    if (!row) return [];
    result = updateMessages(result, did, (messages) => messages.filter((message) => message !== row));
    const place = to.id === from ? {} : { causalEntry: undefined };
    const moved = { ...row, ...place, ...to, time: clockTimeLabel(to.id) };
    const isNamedAnew = sharedIdOf(moved) !== sharedIdOf(row);
    const formerIds = isNamedAnew ? allIdsOf(row).slice(0, MOST_NAMES) : row.formerIds;
    return { did, row: { ...moved, formerIds } };
  });
  for (const { did, row } of rows) result = placeMessages(result, did, [row]);
  return result;
}
