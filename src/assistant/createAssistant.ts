/** Finds out whether a message asks the assistant. All other code of the assistant is loaded with the first question. */
import type { App } from '../foundation/app';
import { normalizeDid } from '../foundation/did';
import type { ChatMessage } from '../foundation/records';
import { selectNamed } from '../messaging/selectNamed';
import { mentionNamesOf } from '../messaging/sending/mentions';
import type { Assistant } from '../messaging/sending/sendingPorts';
import { messageContent, plainTextOf } from '../protocol/messageContent';

export const AI_MENTION_PATTERN = /(?:^|\s)@ai(?=$|[\s,.:;!?，。！？])/i;

/**
 * The longest wait for a cloud service. It is counted from the question, so that loading the assistant on a slow device does not extend it.
 */
const LONGEST_CLOUD_AI_ANSWER_TIMEOUT_MS = 12_000;

export function createAssistant({ store, services }: App): Assistant {
  async function answer(...question: Parameters<Assistant['hear']>) {
    const did = normalizeDid(question[0].did);
    const count = (by: 1 | -1) => store.set('openQuestions', (open) => ({ ...open, [did]: (open[did] ?? 0) + by }));
    count(1);
    const tooLate = AbortSignal.timeout(LONGEST_CLOUD_AI_ANSWER_TIMEOUT_MS);
    try {
      const { createAnswering } = await import('./createAnswering');
      await createAnswering({ store, services, tooLate })(...question);
    } catch (error) {
      console.warn('[Assistant] no answer', error);
    } finally {
      count(-1);
    }
  }

  /** In a group, "@Ai Lin" mentions a member of that name, not the assistant. */
  function isAsked(text: string, question: ChatMessage): boolean {
    if (!AI_MENTION_PATTERN.test(text)) return false;
    const namesakes = (messageContent(question).mentions ?? [])
      .flatMap((did) => mentionNamesOf(selectNamed(store.get()), did).map((name) => `@${name}`))
      .filter((call) => AI_MENTION_PATTERN.test(call));
    return AI_MENTION_PATTERN.test(namesakes.reduce((rest, call) => rest.replaceAll(call, ''), text));
  }

  return {
    hear(thread, question, sending) {
      const text = plainTextOf(question);
      if (text !== undefined && (thread.isAi || isAsked(text, question))) void answer(thread, question, sending);
    },
  };
}
