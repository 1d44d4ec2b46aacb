import type { ChatMessage } from '../../foundation/records';

/**
 * Messages of a group that wait for their keys all say the same, and there may be hundreds while one member is away. So one line counts
 * them, where the newest of them stands. A single one keeps its bubble, which names its sender.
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
