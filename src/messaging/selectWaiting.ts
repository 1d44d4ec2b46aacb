/** How many of the user's messages have not reached the gateway yet. */
import type { AppState } from '../foundation/app';
import type { ChatMessage } from '../foundation/records';

/** Counted once per unchanged conversation. */
const counted = new WeakMap<readonly ChatMessage[], number>();

function countWaiting(messages: readonly ChatMessage[]): number {
  // One that was unsent before it left never will.
  const count =
    counted.get(messages) ?? messages.filter(({ status, recalled }) => status === 'sending' && !recalled).length;
  counted.set(messages, count);
  return count;
}

export const selectWaiting = ({ conversations }: Pick<AppState, 'conversations'>): number =>
  Object.values(conversations).reduce((sum, messages) => sum + countWaiting(messages), 0);
