/** Answers a question under the assistant's name. Also returns the texts that are shown as the assistant's thinking. */
import type { Did } from '../foundation/records';
import { getLocale, type Locale, translate } from '../foundation/translate';
import type { QuorBrain } from './QuorBrain';
import { aiAgentTexts } from './texts';

const ASSISTANT_DID: Did = 'did:quor:agent:do-ruziz';

export type AgentConsultation = {
  agentDid: Did;
  agentName: string;
  thinkingTrace: string[];
  finalAnswer: string;
};

type Deps = { brain: Pick<QuorBrain, 'process'>; pause(ms: number): Promise<unknown> };

const SHOW_FIRST_THINKING_STEP_OF_AI_FOR_MS = 200;

/** The assistant answers a Chinese question in Chinese, even if the app is in English. */
const languageOf = (text: string): Locale => (/\p{Script=Han}/u.test(text) ? 'zh' : getLocale());

export class AssistantAgent {
  private readonly deps: Deps;

  constructor(deps: Deps) {
    this.deps = deps;
  }

  async consultAgent(text: string, onStep?: (step: string) => void): Promise<AgentConsultation> {
    const locale = languageOf(text);
    const thinkingTrace: string[] = [];
    const report = (step: string) => {
      thinkingTrace.push(step);
      onStep?.(step);
    };
    report(aiAgentTexts.step1[locale === 'zh' ? 0 : 1]);
    await this.deps.pause(SHOW_FIRST_THINKING_STEP_OF_AI_FOR_MS);
    const { thinkingSteps, content } = await this.deps.brain.process(text, locale);
    thinkingSteps.forEach(report);
    return { agentDid: ASSISTANT_DID, agentName: translate('ai.name'), thinkingTrace, finalAnswer: content };
  }
}
