import { useEffect } from 'react';
import { useApp } from '../foundation/app';
import type { ChatMessage, Did } from '../foundation/records';
import { messagesOf } from '../messaging/conversations';

/**
 * Gives what opens over a conversation these messages as they are now, without those that are unsent, deleted or have
 * disappeared. It closes with the last of them.
 */
export function useStillThere(did: Did, opened: readonly ChatMessage[], close: () => void): readonly ChatMessage[] {
  const messages = useApp((state) => messagesOf(state.conversations, did));
  const ids = new Set(opened.map(({ id }) => id));
  const left = messages.filter(({ id, recalled }) => ids.has(id) && !recalled);
  const isGone = !left.length;
  useEffect(() => {
    if (isGone) close();
  }, [isGone]);
  return left;
}
