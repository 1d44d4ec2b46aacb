import type { ChatMessage, Conversations, Did, MessageId } from '../foundation/records';
import { updateMessages } from './conversations';
import { sortMessagesCausally } from './messageOrder';

export type RowChange = { did: Did; id: MessageId; to: Partial<Omit<ChatMessage, 'id'>> };

/**
 * Changes some of the user's own messages. Then sorts the conversation again, because a message can get another place when the gateway
 * accepts it.
 */
export function changeRows(conversations: Conversations, changes: readonly RowChange[]): Conversations {
  let result = conversations;
  for (const did of new Set(changes.map((change) => change.did))) {
    const byId = new Map(changes.flatMap((change) => (change.did === did ? [[change.id, change.to] as const] : [])));
    const isMeant = ({ isSelf, id }: ChatMessage) => isSelf && byId.has(id);
    result = updateMessages(result, did, (messages) =>
      messages.some(isMeant)
        ? sortMessagesCausally(messages.map((row) => (isMeant(row) ? { ...row, ...byId.get(row.id) } : row)))
        : messages,
    );
  }
  return result;
}
