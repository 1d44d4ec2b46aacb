import type { App } from '../foundation/app';
import type { Feature } from '../foundation/features';
import type { Did } from '../foundation/records';
import type { Assistant } from '../messaging/sending/sendingPorts';

declare module '../foundation/app' {
  interface Services {
    assistant: Assistant;
  }
  interface AppState {
    /** For the DID of each conversation, the number of questions that the assistant has yet to answer. */
    openQuestions: Readonly<Record<Did, number>>;
  }
}

/** The assistant, which answers messages with "@ai". It works without a network. */
export const assistant = {
  state: () => ({ openQuestions: {} }),
  sessionServices: async () => {
    const { createAssistant } = await import('./createAssistant');
    return (app: App) => ({ assistant: createAssistant(app) });
  },
  outbound: ({ services }) => ({ assistant: { hear: (...question) => services.assistant.hear(...question) } }),
} satisfies Feature;
