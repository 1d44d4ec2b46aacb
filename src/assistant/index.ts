import type { App } from '../foundation/app';
import type { Feature } from '../foundation/features';
import type { Did } from '../foundation/records';
import type { Assistant } from '../messaging/sending/sendingPorts';

declare module '../foundation/app' {
  interface Services {
    assistant: Assistant;
  }
  interface AppState {
    /** How many questions the assistant has yet to answer, by normalised DID of their conversation. */
    openQuestions: Readonly<Record<Did, number>>;
  }
}

/** Whoever writes "@ai" in a conversation is answered there, without a network and without anything to download. */
export const assistant = {
  state: () => ({ openQuestions: {} }),
  sessionServices: async () => {
    const { createAssistant } = await import('./createAssistant');
    return (app: App) => ({ assistant: createAssistant(app) });
  },
  outbound: ({ services }) => ({ assistant: { hear: (...question) => services.assistant.hear(...question) } }),
} satisfies Feature;
