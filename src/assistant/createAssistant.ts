/** What is there from the start: whether a text asks the assistant. Everything else is fetched with the first question. */
import type { App } from '../foundation/app';
import { normalizeDid } from '../foundation/did';
import type { Assistant } from '../messaging/sending/sendingPorts';
import { plainTextOf } from '../protocol/messageContent';

export const AI_MENTION_PATTERN = /(?:^|\s)@ai(?=$|[\s,.:;!?，。！？])/i;

export function createAssistant({ store, services }: App): Assistant {
  async function answer(...question: Parameters<Assistant['hear']>) {
    const did = normalizeDid(question[0].did);
    const count = (by: 1 | -1) => store.set('openQuestions', (open) => ({ ...open, [did]: (open[did] ?? 0) + by }));
    count(1);
    try {
      const { createAnswering } = await import('./createAnswering');
      await createAnswering({ store, services })(...question);
    } catch (error) {
      console.warn('[Assistant] no answer', error);
    } finally {
      count(-1);
    }
  }

  return {
    hear(thread, question, delivery) {
      const text = plainTextOf(question);
      if (text !== undefined && (thread.isAi || AI_MENTION_PATTERN.test(text))) void answer(thread, question, delivery);
    },
  };
}
