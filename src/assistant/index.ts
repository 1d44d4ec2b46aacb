import type { Feature } from '../foundation/features';
import type { Did } from '../foundation/records';
import { createAssistant } from './createAssistant';

declare module '../foundation/app' {
  interface AppState {
    /** How many questions the assistant has yet to answer, by normalised DID of their conversation. */
    openQuestions: Readonly<Record<Did, number>>;
  }
}

/** Whoever writes "@ai" in a conversation is answered there, without a network and without anything to download. */
export const assistant = {
  state: () => ({ openQuestions: {} }),
  outbound: (app) => ({ assistant: createAssistant(app) }),
} satisfies Feature;
