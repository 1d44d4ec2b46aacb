import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { keepQuiet } from '../../gateway/testing/quiet';
import { createOutboxSync } from './outboxSync';

keepQuiet();
beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

function harness() {
  const log: string[] = [];
  const stage =
    (name: string, ms = 0, fails = false) =>
    async () => {
      log.push(name);
      if (ms) await new Promise((done) => setTimeout(done, ms));
      if (fails) throw new Error(name);
    };
  const sync = createOutboxSync({
    services: {
      messageOutbox: { flush: stage('texts', 300) as never, stop: () => log.push('stop') },
      // This upload never ends, like that of a large file on a slow connection. When the app sends everything again, it must not wait for
      // this upload.
      mediaOutbox: { flush: stage('media', 1e9) as never, stop: () => {} },
      features: {
        outbound: {
          groups: { flushSenderKeys: stage('keys', 0, true), drainDecryptRetries: stage('retries') } as never,
        },
      },
    },
  });
  return { sync, log };
}

test('if the app is asked ten times to send everything that waits, it does so once, even if one step of this fails', async () => {
  const { sync, log } = harness();
  for (let i = 0; i < 10; i++) sync.scheduleOutboxFlush();
  await vi.advanceTimersByTimeAsync(79);
  expect(log).toEqual([]);
  await vi.advanceTimersByTimeAsync(1_000);
  expect(log).toEqual(['keys', 'texts', 'retries', 'media']);
  await vi.advanceTimersByTimeAsync(5_000);
  expect(log.slice(4)).toEqual(['retries']);
});

test('if the app is asked to send everything while it is doing so, it does so once more afterwards', async () => {
  const { sync, log } = harness();
  sync.scheduleOutboxFlush();
  await vi.advanceTimersByTimeAsync(200);
  for (let i = 0; i < 3; i++) sync.scheduleOutboxFlush();
  await vi.advanceTimersByTimeAsync(1_200);
  expect(log.filter((name) => name === 'texts')).toHaveLength(2);

  const other = harness();
  other.sync.scheduleOutboxFlush();
  await vi.advanceTimersByTimeAsync(100);
  other.sync.cancelOutboxFlush();
  await vi.advanceTimersByTimeAsync(5_000);
  expect(other.log).toEqual(['keys', 'stop']);
  other.sync.scheduleOutboxFlush();
  await vi.advanceTimersByTimeAsync(1_000);
  expect(other.log.slice(2)).toEqual(['keys', 'texts', 'retries', 'media']);
});
