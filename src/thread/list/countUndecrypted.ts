import type { ChatMessage } from '../../foundation/records';

/**
 * Hundreds of a group's messages may wait for the key of a member who is offline. A single line with their number replaces them, in the
 * place of the newest one. If only one message waits, it keeps its bubble, which names its sender.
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
