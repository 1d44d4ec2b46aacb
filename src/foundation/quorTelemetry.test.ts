import { expect, test, vi } from 'vitest';
import { createQuorTelemetry, withoutPrivate } from './quorTelemetry';

const DID = `did:quor:${'1a2b3c4d'.repeat(4)}`;

test.each([
  [`Unexpected token 'c', "code 4711 blue heron" is not valid JSON`, 'Unexpected token … is not valid JSON'],
  [`no session with ${DID}, nor with @ben_k.`, 'no session with …, nor with …'],
  [`stack of “one “two” three” and ‘four’ ends`, 'stack of … ends'],
  ['key 0xabcdefabcdefabcdef and cafebabecafebabe', 'key … and …'],
  ['token Zm9vYmFyYmF6cXV4Zm9v+/8= refused', 'token … refused'],
  ["Can't find variable: getFullYearForLocale", "Can't find variable: getFullYearForLocale"],
  ['CSPRNG_UNAVAILABLE: crypto.getRandomValues is required', 'CSPRNG_UNAVAILABLE: crypto.getRandomValues is required'],
  [
    'at https://halvex.example/assets/CryptoWorkerClient-Dx81saQ2.js?v=1:12:345',
    'at CryptoWorkerClient-Dx81saQ2.js:12:345',
  ],
  ['https://halvex.example/?invite=1&next=/a.js', '…'],
  ['http://[::1]:8080/i/secret', '…'],
  ['halvex://chat/ben and wss://halvex.example/ws', '… and …'],
])('the diagnostic log contains no private data: %s', (text, clean) => expect(withoutPrivate(text)).toBe(clean));

// A regular expression with quadratic run time would not finish here.
test('private data is removed from the text of an error quickly, even if the text is hostile, and the result is short', () => {
  for (const part of ['a.', 'a', "' ", '/a', 'a-', '@', ':', 'did:']) {
    expect(withoutPrivate(part.repeat(200_000)).length).toBeLessThanOrEqual(200);
  }
});

function startTelemetry() {
  const page = Object.assign(new EventTarget(), { performance: { getEntriesByType: () => [] } });
  const telemetry = createQuorTelemetry({ page: page as never, now: () => 1_000 });
  telemetry.init();
  telemetry.init();
  const fail = (type: string, fields: object) => page.dispatchEvent(Object.assign(new Event(type), fields));
  return { telemetry, fail };
}

test('uncaught errors are logged with their type, message and position, and private data in the message is replaced by "…"', () => {
  const { telemetry, fail } = startTelemetry();
  const script = 'https://halvex.example/assets/index-Dx81saQ2.js';
  const broken = new SyntaxError(`Unexpected token 'c', "code 4711 blue heron" is not valid JSON`);
  broken.stack = `SyntaxError: ${broken.message}`;
  fail('error', { error: broken, message: 'Uncaught SyntaxError: …', filename: script, lineno: 12, colno: 3 });
  fail('error', { message: 'Uncaught Script error.', filename: 'https://halvex.example/?code=1', lineno: 0, colno: 0 });
  fail('unhandledrejection', { reason: `gone: ${DID}` });
  fail('unhandledrejection', { reason: Object.create(null) });
  const away = new Error('away');
  away.stack = `Error: away\n    at JSON.parse (<anonymous>)\n    at send (${script}:7:8)\n    at x (${script}:9:9)`;
  fail('unhandledrejection', { reason: away });
  expect(telemetry.getLogs().map(({ level, message, meta }) => [level, message, meta])).toEqual([
    ['warn', 'Unhandled Promise Rejection: away', { filename: 'index-Dx81saQ2.js', lineno: 7, colno: 8 }],
    ['warn', 'Unhandled Promise Rejection: object', undefined],
    ['warn', 'Unhandled Promise Rejection: gone: …', undefined],
    ['error', 'Uncaught: Script error.', { filename: '…', lineno: 0, colno: 0 }],
    [
      'error',
      'Uncaught: SyntaxError: Unexpected token … is not valid JSON',
      { filename: 'index-Dx81saQ2.js', lineno: 12, colno: 3 },
    ],
    ['info', 'QuorTelemetry engine initialized', undefined],
  ]);
});

test('the diagnostic log keeps its newest 35 events, and a listener that throws does not break the caller', () => {
  const { telemetry } = startTelemetry();
  const seen = vi.fn(() => {
    throw new Error('bug');
  });
  const stop = telemetry.subscribe(seen);
  for (let i = 1; i <= 35; i++) telemetry.log('system', 'info', `event ${i}`);
  stop();
  telemetry.notify();
  expect(seen).toHaveBeenCalledTimes(35);
  const logs = telemetry.getLogs();
  expect([logs.length, logs[0]!.message, logs.at(-1)!.message]).toEqual([35, 'event 35', 'event 1']);
  logs.length = 0;
  expect(telemetry.getLogs()).toHaveLength(35);
});

test('a performance metric that equals a threshold gets the better rating, and a new value replaces the old one', () => {
  const { telemetry } = startTelemetry();
  const thresholds = { good: 0.1, poor: 0.25 };
  for (const value of [0.1, 0.101, 0.25, 0.251]) telemetry.recordMetric(`${value}`, value, 'score', thresholds);
  telemetry.recordMetric('0.1', 9, 'score');
  expect(telemetry.getMetrics().map(({ value, rating }) => [value, rating])).toEqual([
    [9, 'good'],
    [0.101, 'needs-improvement'],
    [0.25, 'needs-improvement'],
    [0.251, 'poor'],
  ]);
});
