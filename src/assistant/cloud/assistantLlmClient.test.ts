/*
 * Tests the client for the cloud services and the storage of its API key, with a fake `fetch` and
 * a key-value store in memory. `clientWith` builds a client that holds a given key and gets one
 * prepared reply. The tables `answers`, `failures` and `tests` feed it with cases for asking, for
 * failing and for testing a key. The last two tests use `createStoredKey` directly, to follow a
 * key from local storage into its encrypted record.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createMemoryKv } from '../../device/testing/memoryKv';
import { stubPage } from '../../device/testing/stubPage';
import { addTexts } from '../../foundation/texts/catalogs';
import { setLocale } from '../../foundation/translate';
import { createAssistantLlmClient } from './assistantLlmClient';
import { createStoredKey } from './storedKey';
import { assistantKeyTexts } from './texts';

/**
 * Both storage names are spelt out here, so the tests fail if the code starts to use another name
 * and no longer finds the keys that users have already stored.
 */
const FORMER_UNENCRYPTED_API_KEY_STORAGE_NAME = 'halvex_gemini_api_key';
const ENCRYPTED_API_KEY_STORAGE_NAME = 'halvex_assistant_key_v1';
/**
 * The beginning of a key decides which service is asked: "sk-" leads to DeepSeek, and anything
 * else, such as "AIza", to Google.
 */
const FAKE_DEEPSEEK_API_KEY = 'sk-proof-77';
const FAKE_GOOGLE_API_KEY = 'AIza-proof-88';

/**
 * Replaced once for the whole file. `mockClear` only forgets the calls before each test, so the
 * console stays silent.
 */
const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
beforeEach(() => {
  stubPage();
  addTexts({ assistantKey: assistantKeyTexts });
  // The messages of `testConnection` follow this setting, so the table `tests` expects Chinese.
  // `ask` gets its language as an argument instead.
  setLocale('zh');
  warn.mockClear();
});
afterEach(() => vi.unstubAllGlobals());

/**
 * An `Error` makes `fetch` reject, as if no response had come. A body that is a string is sent as
 * it is, which allows replies that are not JSON.
 */
type Reply = Error | { status: number; body: unknown };
const late = new DOMException('The request was aborted after 6000 ms', 'AbortError');
const quoting = (key: string) => ({ status: 401, body: { error: { message: `Incorrect API key provided: ${key}` } } });

async function clientWith(key: string, reply: Reply) {
  const fetch = vi.fn(async (_url: string, _options?: RequestInit, _limitMs?: number) => {
    if (reply instanceof Error) throw reply;
    const { status, body } = reply;
    // Creates a new `Response` for each call, because the body of a response can be read only
    // once.
    return new Response(typeof body === 'string' ? body : JSON.stringify(body), { status });
  });
  const client = createAssistantLlmClient({ kv: createMemoryKv(), fetch });
  // An empty key leaves the client without a stored one.
  await client.setApiKey(key);
  return { client, fetch };
}

/**
 * The addresses, model names and time limits are written out, so a change to them in
 * `cloudServices` or in the build settings has to be repeated here.
 */
const answers = [
  {
    ...{ key: FAKE_DEEPSEEK_API_KEY, service: 'deepseek', limitMs: 12_000 },
    url: 'https://api.deepseek.com/v1/chat/completions',
    headers: { Authorization: `Bearer ${FAKE_DEEPSEEK_API_KEY}` },
    request: { model: 'deepseek-flash', thinking: { type: 'disabled' }, max_tokens: 2_048 },
    body: { choices: [{ message: { content: ' Swim. ' } }] },
  },
  {
    ...{ key: FAKE_GOOGLE_API_KEY, service: 'gemini', limitMs: 4_500 },
    url: 'https://generativelanguage.googleapis.com/v1beta/models/gemini-flash-latest:generateContent',
    headers: { 'x-goog-api-key': FAKE_GOOGLE_API_KEY },
    request: { generationConfig: { temperature: 0.7, maxOutputTokens: 2_048 } },
    body: { candidates: [{ content: { parts: [{ text: ' Swim. ' }] } }] },
  },
] as const;
test.each(answers)(
  'with a key for $service, the assistant asks only that service and refuses redirects',
  async (row) => {
    const { client, fetch } = await clientWith(row.key, { status: 200, body: row.body });
    const tooLate = new AbortController().signal;
    // The spaces around " Swim. " in the reply must be gone.
    expect(await client.ask('怎么学游泳', 'zh', tooLate)).toEqual({ service: row.service, text: 'Swim.' });
    expect(fetch).toHaveBeenCalledOnce();
    const [url, options, limitMs] = fetch.mock.calls[0]!;
    expect([url, limitMs, options?.signal]).toEqual([row.url, row.limitMs, tooLate]);
    // Only the listed options are compared, and others, such as `cache`, may be present.
    expect(options).toMatchObject({
      ...{ method: 'POST', redirect: 'error', credentials: 'omit', referrerPolicy: 'no-referrer' },
      headers: { 'Content-Type': 'application/json', ...row.headers },
    });
    expect(JSON.parse(options!.body as string)).toMatchObject(row.request);
    // The two services expect the question in different places, so this searches the raw JSON.
    // `JSON.stringify` does not escape Chinese characters, so the question appears there
    // unchanged.
    expect(options!.body).toContain('怎么学游泳');
  },
);

/**
 * In `logged`, the failure is reduced to fixed words and a status. For example, the `TypeError`
 * "bad value AIza-proof-88" becomes "Google API not reached", without the key. The Chinese texts
 * are constants in the client, so they appear although the question is asked in English.
 */
const failures: [what: string, key: string, reply: Reply, logged: string][] = [
  ['a refusal that quotes the key', FAKE_DEEPSEEK_API_KEY, quoting(FAKE_DEEPSEEK_API_KEY), 'DeepSeek HTTP 401'],
  ['an answer after the time limit', FAKE_DEEPSEEK_API_KEY, late, 'DeepSeek time-out'],
  [
    'a request that was aborted after the time limit',
    FAKE_GOOGLE_API_KEY,
    new DOMException('', 'TimeoutError'),
    'Google API time-out',
  ],
  [
    'an error that quotes a header',
    FAKE_GOOGLE_API_KEY,
    new TypeError(`bad value ${FAKE_GOOGLE_API_KEY}`),
    'Google API not reached',
  ],
  ['an answer without a text', FAKE_GOOGLE_API_KEY, { status: 200, body: { candidates: [] } }, 'Google 未返回有效文本'],
  [
    'a web page instead of an answer',
    FAKE_DEEPSEEK_API_KEY,
    { status: 200, body: '<html>' },
    'DeepSeek 未返回有效内容',
  ],
];
test.each(failures)(
  'if a cloud service fails to answer, the log names only the service and the kind of error: %s',
  async (_what, key, reply, logged) => {
    const { client } = await clientWith(key, reply);
    expect(await client.ask('secret question', 'en')).toBeNull();
    // Compares all calls with all their arguments, so a second log line, or an error object as a
    // further argument, would fail too.
    expect(warn.mock.calls).toEqual([['[QuorBrain] 大模型请求异常，优雅回退至端侧专业知识库:', logged]]);
  },
);

/**
 * Sent by both services in the table below. Only for Google is it replaced by the notice about
 * blocked regions, while DeepSeek's text is shown as it came.
 */
const blocked = { status: 400, body: { error: { message: 'User location is not supported for the API use.' } } };
/**
 * A string in the last column is the whole message, and a pattern only its beginning. If the reply
 * has no readable reason, as with the body "busy", the message falls back to the status: "HTTP
 * 503".
 */
const tests: [what: string, key: string, reply: Reply, success: boolean, message: string | RegExp][] = [
  ['a valid key for DeepSeek', FAKE_DEEPSEEK_API_KEY, { status: 200, body: {} }, true, /^DeepSeek 大模型连通测试成功/],
  ['a valid key for Google', FAKE_GOOGLE_API_KEY, { status: 200, body: {} }, true, /^Google Gemini 连通测试成功/],
  ['a wrong key', FAKE_DEEPSEEK_API_KEY, quoting(FAKE_DEEPSEEK_API_KEY), false, 'Incorrect API key provided: …'],
  ['a refusal without a reason', FAKE_GOOGLE_API_KEY, { status: 503, body: 'busy' }, false, 'HTTP 503'],
  ['a region that Google blocks', FAKE_GOOGLE_API_KEY, blocked, false, /^⚠️ Google 官方限制/],
  [
    'the error text of a blocked region, but from DeepSeek',
    FAKE_DEEPSEEK_API_KEY,
    blocked,
    false,
    'User location is not supported for the API use.',
  ],
  ['a timeout of DeepSeek', FAKE_DEEPSEEK_API_KEY, late, false, `DeepSeek 连接异常: ${late.message}`],
  ['a timeout of Google', FAKE_GOOGLE_API_KEY, late, false, /^⚠️ 连接 Google API 超时/],
  ['no network', FAKE_GOOGLE_API_KEY, new TypeError('Failed to fetch'), false, '网络连接异常: Failed to fetch'],
];
test.each(tests)(
  'testing the key of a cloud service tells the user whether the key works: %s',
  async (_what, key, reply, success, message) => {
    // The client has no stored key, so the key under test can only come from the argument.
    const { client } = await clientWith('', reply);
    // The spaces must be removed before the service is chosen: " sk-proof-77 " does not begin with
    // "sk-", so it would be sent to Google.
    expect(await client.testConnection(` ${key} `)).toEqual({
      success,
      message: typeof message === 'string' ? message : expect.stringMatching(message),
    });
    // Testing a key must not store it.
    expect(await client.isConfigured()).toBe(false);
  },
);

test('an API key that consists of spaces counts as none, so no cloud service is asked', async () => {
  // Any request would fail with `late`, and `ask` would log that. The silent log at the end
  // therefore also shows that `ask` stopped before it tried.
  const { client, fetch } = await clientWith('  ', late);
  expect(await client.isConfigured()).toBe(false);
  expect(await client.ask('anything', 'en')).toBeNull();
  expect(await client.testConnection()).toEqual({ success: false, message: '请输入有效的 API Key' });
  expect(fetch).not.toHaveBeenCalled();
  expect(warn).not.toHaveBeenCalled();
});

test('an unencrypted API key in local storage is encrypted, and deleted there only after it was stored encrypted', async () => {
  const kv = createMemoryKv();
  localStorage.setItem(FORMER_UNENCRYPTED_API_KEY_STORAGE_NAME, ` ${FAKE_DEEPSEEK_API_KEY} `);
  // Cannot write, like a full storage. The key must still be returned, and its only copy must stay
  // in local storage.
  const full = { ...kv, update: () => Promise.reject(new Error('QuotaExceededError')) };
  expect(await createStoredKey(full).getApiKey()).toBe(FAKE_DEEPSEEK_API_KEY);
  expect(localStorage.getItem(FORMER_UNENCRYPTED_API_KEY_STORAGE_NAME)).toContain(FAKE_DEEPSEEK_API_KEY);

  // Each step creates a new object, so the key has to come from storage and not from the memory of
  // the former object.
  expect(await createStoredKey(kv).getApiKey()).toBe(FAKE_DEEPSEEK_API_KEY);
  expect(localStorage.getItem(FORMER_UNENCRYPTED_API_KEY_STORAGE_NAME)).toBeNull();
  const record = (await kv.get(ENCRYPTED_API_KEY_STORAGE_NAME)) as { sealed: string; wrapKey: CryptoKey };
  expect(record.sealed).not.toContain(FAKE_DEEPSEEK_API_KEY);
  // Scripts can use such a `CryptoKey`, but the browser refuses to export it.
  expect(record.wrapKey.extractable).toBe(false);
  // Local storage is empty by now, so this key was decrypted from the record.
  expect(await createStoredKey(kv).getApiKey()).toBe(FAKE_DEEPSEEK_API_KEY);

  await createStoredKey(kv).clearApiKey();
  expect(await kv.get(ENCRYPTED_API_KEY_STORAGE_NAME)).toBeNull();
});

test('if the user signs out while their API key is being encrypted, the key is not stored', async () => {
  const kv = createMemoryKv();
  localStorage.setItem(FORMER_UNENCRYPTED_API_KEY_STORAGE_NAME, FAKE_DEEPSEEK_API_KEY);
  // Deliberately not awaited, so that the removal below happens while the key is still being
  // moved. If it were awaited, the encrypted key would already be stored, as in the test above.
  const reading = createStoredKey(kv).getApiKey();
  localStorage.removeItem(FORMER_UNENCRYPTED_API_KEY_STORAGE_NAME);
  await reading;
  expect(await kv.get(ENCRYPTED_API_KEY_STORAGE_NAME)).toBeNull();
});
