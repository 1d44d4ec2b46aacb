import type { ChatMessage } from '../../foundation/records';

/**
 * In a group, hundreds of messages may wait until a member who is offline sends their key. Instead of a bubble for each of them, the list
 * shows a single line with their number, in the place of the newest one. If only one message waits, it keeps its bubble, which names its
 * sender.
 */
export function countUndecrypted(
  messages: readonly ChatMessage[],
  wording: (count: number) => string,
): readonly ChatMessage[] {
  const count = messages.reduce((sum, { canSyncGroup }) => (canSyncGroup ? sum + 1 : sum), 0);
  if (count < 2) return messages;
  const newest = messages.findLast(({ canSyncGroup }) => canSyncGroup);
  return messages.flatMap((message) => {
    if (message === newest) return { ...message, isSystem: true, text: wording(count) };
    return message.canSyncGroup ? [] : message;
  });
}
