import { useEffect } from 'react';
import { useApp } from '../foundation/app';
import type { ChatMessage, Did } from '../foundation/records';
import { messagesOf } from '../messaging/conversations';

/**
 * For sheets that were opened for certain messages: returns those of them that still exist, in their current version. Closes the sheet when
 * none is left.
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
