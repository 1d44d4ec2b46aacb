/** The cloud services that the assistant can ask: their addresses, requests and answers. */
import { buildSettings } from '../../device/buildSettings';
import { type Fields, readFields } from '../../foundation/readers';
import type { Locale } from '../../foundation/translate';
import type { CloudService } from '../cloudPort';

type ServiceRow = {
  /** The name of the cloud service, as users see it. */
  name: string;
  /** The name of the cloud service in the log for developers. */
  logName: string;
  origin: string;
  path: string;
  headers(key: string): Record<string, string>;
  body(question: string, locale: Locale): object;
  /** The smallest request that shows whether an API key works. */
  ping: object;
  /**
   * Finds the text of the answer in the JSON that the cloud service has returned. Nothing in this JSON was checked, so the result may be of
   * any type.
   */
  answerText(answer: Fields | null): unknown;
  answerLimitMs: number;
  pingLimitMs: number;
};

const MAX_CLOUD_AI_ANSWER_TOKENS = 2_048;
const MAX_API_KEY_TEST_ANSWER_TOKENS = 10;

const { deepseekOrigin, deepseekModel, geminiOrigin, geminiModel } = buildSettings;

/**
 * The instructions that are sent with each question. They ask for plain text, because the cloud services like to answer in Markdown, which
 * chats do not format.
 */
const deepseekRole: Record<Locale, string> = {
  zh: '你是用户的私人助理，精通育儿心理、身心健康、职场沟通、理财规划与区块链技术。请用通俗、有条理的语言，给出有深度、专业、有依据、有温度且逻辑清晰的回答，直击问题本质，真正解决用户的问题，不说空话套话。只用纯文本，不用 Markdown 标记。',
  en: 'You are the user’s private personal assistant, versed in parenting psychology, physical and mental health, workplace communication, financial planning and blockchain technology. Answer in English, in plain and well-ordered language: deep, professional, well-founded, warm and logically clear. Go to the heart of the matter, solve the user’s problem, and avoid empty phrases. Use plain text without Markdown.',
};
const geminiRole: Record<Locale, string> = {
  zh: '你是用户的私人助理。请给出有深度、专业、有同理心、逻辑清晰、通俗且有条理的回答，直击问题本质并解决问题。只用纯文本，不用 Markdown 标记。请回答：',
  en: 'You are the user’s private personal assistant. Answer in English: deep, professional, empathetic, logically clear, plain and well-ordered. Go to the heart of the matter and solve the problem. Use plain text without Markdown. Please answer:',
};

const first = (list: unknown): Fields | null => readFields(Array.isArray(list) ? list[0] : null);

const chat = (messages: object[], max_tokens: number) => ({
  model: deepseekModel,
  messages,
  max_tokens,
  // The model's thinking is turned off, because it would often exceed the time limit.
  thinking: { type: 'disabled' },
});

export const cloudServices: Record<CloudService, ServiceRow> = {
  deepseek: {
    name: 'DeepSeek',
    logName: 'DeepSeek',
    origin: deepseekOrigin,
    path: '/v1/chat/completions',
    headers: (key) => ({ Authorization: `Bearer ${key}` }),
    body: (question, locale) =>
      chat(
        [
          { role: 'system', content: deepseekRole[locale] },
          { role: 'user', content: question },
        ],
        MAX_CLOUD_AI_ANSWER_TOKENS,
      ),
    ping: chat([{ role: 'user', content: 'Ping' }], MAX_API_KEY_TEST_ANSWER_TOKENS),
    answerText: (answer) => readFields(first(answer?.choices)?.message)?.content,
    answerLimitMs: 12_000,
    pingLimitMs: 6_000,
  },
  gemini: {
    name: 'Google Gemini',
    logName: 'Google API',
    origin: geminiOrigin,
    path: `/v1beta/models/${geminiModel}:generateContent`,
    headers: (key) => ({ 'x-goog-api-key': key }),
    body: (question, locale) => ({
      contents: [{ parts: [{ text: `${geminiRole[locale]}\n\n${question}` }] }],
      generationConfig: { temperature: 0.7, maxOutputTokens: MAX_CLOUD_AI_ANSWER_TOKENS },
    }),
    ping: {
      contents: [{ parts: [{ text: 'Ping' }] }],
      generationConfig: { maxOutputTokens: MAX_API_KEY_TEST_ANSWER_TOKENS },
    },
    answerText: (answer) => first(readFields(first(answer?.candidates)?.content)?.parts)?.text,
    answerLimitMs: 4_500,
    pingLimitMs: 5_000,
  },
};

/** API keys of DeepSeek begin with "sk-". All others are assumed to be for Google. */
export const serviceOfKey = (key: string): CloudService => (key.startsWith('sk-') ? 'deepseek' : 'gemini');
