/**
 * Tries the assistant's rules in order, and returns the first answer to a question. Also returns the texts that are shown as the
 * assistant's thinking.
 */
import type { Locale } from '../foundation/translate';
import type { Cloud } from './cloudPort';
import { ANSWER_RULES, type AnswerType, type BrainMode } from './rules';

export type BrainDeps = {
  /** The cloud service that may answer questions. Undefined if none may be asked. */
  cloud?: Cloud;
  now(): number;
  random(): number;
  pause(ms: number): Promise<unknown>;
};

export type BrainResult = { type: AnswerType; thinkingSteps: readonly string[]; content: string };

/** The assistant pauses before it answers, because an immediate answer does not look like a considered one. */
const SIMULATED_ASSISTANT_THINKING_TIME_MS = 260;

export class QuorBrain {
  private readonly deps: BrainDeps;

  constructor(deps: BrainDeps) {
    this.deps = deps;
  }

  async process(text: string, locale: Locale, mode?: BrainMode): Promise<BrainResult> {
    const { cloud, now, random, pause } = this.deps;
    await pause(SIMULATED_ASSISTANT_THINKING_TIME_MS);
    const ask = { question: text.trim(), locale, mode, cloud, random, today: () => new Date(now()) };
    for (const rule of ANSWER_RULES) {
      if (!rule.applies(ask)) continue;
      const answer = await rule.answer(ask);
      if (answer === null) continue;
      return {
        type: rule.type,
        thinkingSteps: typeof rule.steps === 'function' ? rule.steps(ask, answer) : rule.steps,
        content: typeof answer === 'string' ? answer : answer.text,
      };
    }
    throw new Error('The last rule always answers');
  }
}
