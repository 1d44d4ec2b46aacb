/** The user's messages that have not reached the gateway yet. */
import type { AppState } from '../foundation/app';
import type { ChatMessage, Did } from '../foundation/records';

/** A cache: for each list of messages, those that wait to be sent. */
const found = new WeakMap<readonly ChatMessage[], readonly ChatMessage[]>();

function waitingIn(messages: readonly ChatMessage[]): readonly ChatMessage[] {
  const waiting = found.get(messages) ?? messages.filter(({ status, recalled }) => status === 'sending' && !recalled);
  found.set(messages, waiting);
  return waiting;
}

/** The number of messages that wait to be sent, in all conversations. */
export const selectWaitingCount = ({ conversations }: Pick<AppState, 'conversations'>): number =>
  Object.values(conversations).reduce((sum, messages) => sum + waitingIn(messages).length, 0);

export type WaitingMessage = { did: Did; message: ChatMessage };

export const listWaiting = (conversations: AppState['conversations']): WaitingMessage[] =>
  Object.entries(conversations)
    .flatMap(([did, messages]) => waitingIn(messages).map((message) => ({ did, message })))
    .sort((a, b) => b.message.id - a.message.id);
