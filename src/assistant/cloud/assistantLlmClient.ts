/**
 * Asks the cloud service whose key the user has stored. The services may quote keys and questions in their answers, so no part of an answer
 * is logged.
 */
import { type Kv, kv } from '../../device/kv';
import { fetchWithTimeout } from '../../foundation/fetchWithTimeout';
import { type Fields, parseFields, readFields, readTrimmed } from '../../foundation/readers';
import { type Locale, translate } from '../../foundation/translate';
import type { Cloud, CloudService } from '../cloudPort';
import { cloudServices, serviceOfKey } from './cloudServices';
import { createStoredKey } from './storedKey';

type Deps = { kv: Kv; fetch: typeof fetchWithTimeout };
type CloudAnswer = { ok: boolean; status: number; fields: Fields | null };
export type ConnectionTest = { success: boolean; message: string };
export type AssistantLlmClient = ReturnType<typeof createAssistantLlmClient>;

const MAX_SHOWN_CLOUD_AI_ERROR_LENGTH = 300;

const isTimeOut = (error: unknown) => ['AbortError', 'TimeoutError'].includes((error as Error | null)?.name ?? '');

export function createAssistantLlmClient({ kv: store, fetch }: Deps = { kv, fetch: fetchWithTimeout }) {
  const storedKey = createStoredKey(store);
  const { getApiKey } = storedKey;

  async function post(
    service: CloudService,
    key: string,
    body: object,
    limitMs: number,
    signal?: AbortSignal,
  ): Promise<CloudAnswer> {
    const { origin, path, headers } = cloudServices[service];
    const response = await fetch(
      origin + path,
      {
        method: 'POST',
        headers: { 'Content-Type': 'application/json', ...headers(key) },
        body: JSON.stringify(body),
        // Redirects are refused, because they would send the API key to another host.
        redirect: 'error',
        credentials: 'omit',
        referrerPolicy: 'no-referrer',
        cache: 'no-store',
        signal,
      },
      limitMs,
    );
    return { ok: response.ok, status: response.status, fields: parseFields(await response.text()) };
  }

  const isConfigured = async (): Promise<boolean> => (await getApiKey()) !== '';

  /** Has the cloud service answer a question. If this rejects, the error's message contains nothing private, so it may be logged. */
  async function generateAnswer(
    prompt: string,
    locale: Locale,
    tooLate?: AbortSignal,
  ): Promise<{ service: CloudService; text: string }> {
    const key = await getApiKey();
    if (!key) throw new Error('未配置 API Key');
    const service = serviceOfKey(key);
    const { logName, body, answerText, answerLimitMs } = cloudServices[service];
    const answer = await post(service, key, body(prompt, locale), answerLimitMs, tooLate).catch((error) => {
      throw new Error(`${logName} ${isTimeOut(error) ? 'time-out' : 'not reached'}`);
    });
    if (!answer.ok) throw new Error(`${logName} HTTP ${answer.status}`);
    const text = readTrimmed(answerText(answer.fields));
    if (!text) throw new Error(service === 'deepseek' ? 'DeepSeek 未返回有效内容' : 'Google 未返回有效文本');
    return { service, text };
  }

  return {
    ...storedKey,
    isConfigured,
    generateAnswer,

    async ask(question: string, locale: Locale, tooLate?: AbortSignal): ReturnType<Cloud['ask']> {
      if (!(await isConfigured())) return null;
      try {
        return await generateAnswer(question, locale, tooLate);
      } catch (error) {
        console.warn('[QuorBrain] 大模型请求异常，优雅回退至端侧专业知识库:', (error as Error).message);
        return null;
      }
    },

    /**
     * Tests the given API key, or the stored one if none is given. Stores nothing and never rejects. The message in the result is shown to
     * the user.
     */
    async testConnection(given?: string): Promise<ConnectionTest> {
      const key = (given ?? (await getApiKey())).trim();
      if (!key) return { success: false, message: translate('assistantKey.missing') };
      const service = serviceOfKey(key);
      const isGemini = service === 'gemini';
      const { ping, pingLimitMs } = cloudServices[service];
      const readable = (text: string) => text.replaceAll(key, '…').slice(0, MAX_SHOWN_CLOUD_AI_ERROR_LENGTH);
      try {
        const { ok, status, fields } = await post(service, key, ping, pingLimitMs);
        if (ok) return { success: true, message: translate(`assistantKey.${service}Works`) };
        const why = readTrimmed(readFields(fields?.error)?.message) ?? `HTTP ${status}`;
        const isBlocked = isGemini && why.includes('User location is not supported');
        return { success: false, message: isBlocked ? translate('assistantKey.geminiBlocked') : readable(why) };
      } catch (error) {
        if (isGemini && isTimeOut(error)) return { success: false, message: translate('assistantKey.geminiTimeOut') };
        const why = readable((error as Error).message);
        return { success: false, message: translate(`assistantKey.${service}Unreachable`, { why }) };
      }
    },
  };
}
