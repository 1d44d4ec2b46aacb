/*
 * Drives the health check by hand with a fake clock and fake storage that can fail in three ways.
 * The check registered through `chores.every` is captured, run before, during and after the
 * trouble, and `isSound` is read in between.
 */
import { expect, test } from 'vitest';
import { createHealth } from './health';

function deferred() {
  let resolve!: () => void;
  const promise = new Promise<void>((done) => {
    resolve = done;
  });
  return { promise, resolve };
}

test.each(['the database does not answer', 'the database refuses', 'the disk has no space for mail'])(
  'if %s, the gateway reports itself as unhealthy after half a minute, until the problem is over',
  async (trouble) => {
    let nowMs = 0;
    let hasTrouble = false;
    let look!: () => unknown;
    const answered = deferred();
    const { isSound } = createHealth({
      store: {
        query: async () => [],
        committed: async () => {
          // `hasTrouble` is read on each call, so one gateway can go from working to failing and
          // back.
          if (!hasTrouble) return;
          if (trouble === 'the database refuses') throw new Error('full');
          if (trouble === 'the database does not answer') await answered.promise;
        },
        alone: () => expect.unreachable(),
      },
      disk: { hasRoomFor: () => !hasTrouble || !trouble.includes('disk') },
      chores: {
        every(_ms, run) {
          look = run;
        },
        run: async () => {},
        stop() {},
      },
      clock: { now: () => nowMs, elapsed: () => nowMs },
    });
    // A refused commit rejects and is swallowed here. A commit without an answer would hang
    // forever, so `setImmediate` ends the wait while that check stays pending.
    const lookNow = () => Promise.race([Promise.resolve(look()).catch(() => {}), new Promise(setImmediate)]);

    // A machine that was asleep for an hour is not reported as unhealthy when it wakes up.
    await lookNow();
    nowMs += 3_600_000;
    expect(isSound()).toBe(true);
    hasTrouble = true;
    await lookNow();
    nowMs += 29_000;
    expect(isSound()).toBe(true);
    // No check runs in between: 29,000 + 2,000 = 31,000 ms since the failed attempt began exceeds
    // the limit of 30,000.
    nowMs += 2_000;
    expect(isSound()).toBe(false);
    hasTrouble = false;
    answered.resolve();
    await lookNow();
    expect(isSound()).toBe(true);
  },
);
