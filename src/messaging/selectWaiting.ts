/** The user's messages that have not reached the gateway yet. */
import type { AppState } from '../foundation/app';
import type { ChatMessage, Did } from '../foundation/records';

/** Found once per unchanged conversation. */
const found = new WeakMap<readonly ChatMessage[], readonly ChatMessage[]>();

function waitingIn(messages: readonly ChatMessage[]): readonly ChatMessage[] {
  // One that was unsent before it left never will.
  const waiting = found.get(messages) ?? messages.filter(({ status, recalled }) => status === 'sending' && !recalled);
  found.set(messages, waiting);
  return waiting;
}

/** How many. */
export const selectWaiting = ({ conversations }: Pick<AppState, 'conversations'>): number =>
  Object.values(conversations).reduce((sum, messages) => sum + waitingIn(messages).length, 0);

export type WaitingMessage = { did: Did; message: ChatMessage };

/** The newest first. */
export const listWaiting = (conversations: AppState['conversations']): WaitingMessage[] =>
  Object.entries(conversations)
    .flatMap(([did, messages]) => waitingIn(messages).map((message) => ({ did, message })))
    .sort((a, b) => b.message.id - a.message.id);
