import type { ChatMessage } from '../../foundation/records';

/**
 * While a group member is offline, hundreds of messages may wait for their keys. One line with their number replaces them, in the place of
 * the newest. A single such message keeps its bubble, which names its sender.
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
