import type { ChatMessage, Conversations, Did, MessageId } from '../foundation/records';
import { messagesOf, updateMessages } from './conversations';
import { allIdsOf, sharedIdOf } from './messageReducers';
import { placeMessages } from './placeMessages';
import { clockTimeLabel } from './wording/timeLabels';

export type Move = { did: Did; from: MessageId; to: Pick<ChatMessage, 'id'> & Partial<ChatMessage> };

/** A text that waits gets a new id only now and then. */
const MOST_NAMES = 20;

function movedRow(row: ChatMessage, to: Move['to']): ChatMessage {
  const place = to.id === row.id ? {} : { causalEntry: undefined };
  const moved = { ...row, ...place, ...to, time: clockTimeLabel(to.id) };
  const isNamedAnew = sharedIdOf(moved) !== sharedIdOf(row);
  const formerIds = isNamedAnew ? allIdsOf(row).slice(0, MOST_NAMES) : row.formerIds;
  return { ...moved, formerIds };
}

/**
 * Gives own rows other ids, and with them their place and time. Those of a thread go together: a thousand may have waited, and each look
 * for a place goes through all messages.
 */
export function moveRows(conversations: Conversations, moves: readonly Move[]): Conversations {
  let result = conversations;
  for (const did of new Set(moves.map((move) => move.did))) {
    const own = new Map(messagesOf(result, did).flatMap((row) => (row.isSelf ? [[row.id, row] as const] : [])));
    const going = new Set<ChatMessage>();
    const moved = moves.flatMap((move) => {
      const row = move.did === did ? own.get(move.from) : undefined;
      if (!row || going.has(row)) return [];
      going.add(row);
      return movedRow(row, move.to);
    });
    if (!moved.length) continue;
    result = updateMessages(result, did, (messages) => messages.filter((message) => !going.has(message)));
    result = placeMessages(result, did, moved);
  }
  return result;
}
