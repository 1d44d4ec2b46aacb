/*
 * Runs `playMessageSound` against a fake audio context and a fake clock. Each tone that starts
 * adds its frequency to `heard`, and `resume` stays pending until the test calls `touch`. The
 * steps share one clock and the module's time of the last sound, so their order and waits matter.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { deviceSettings } from './deviceSettings';
import { playMessageSound } from './messageSound';
import { stubPage } from './testing/stubPage';

/**
 * The frequencies of all tones that the fake loudspeaker of this test has played. As in a browser, it stays silent until the user touches
 * the page.
 */
const heard: number[] = [];
let isAwake = false;
let touch = () => {};
const touched = new Promise<void>((resolve) => {
  touch = resolve;
});
class FakeAudioContext {
  currentTime = 0;
  resume = () =>
    touched.then(() => {
      isAwake = true;
    });
  async suspend() {
    isAwake = false;
  }
  createOscillator() {
    const frequency = { value: 0 };
    return { frequency, connect: (next: unknown) => next, start: () => heard.push(frequency.value), stop() {} };
  }
  createGain() {
    const gain = { setValueAtTime() {}, exponentialRampToValueAtTime() {} };
    return { gain, connect: (next: unknown) => next };
  }
}

beforeEach(() => {
  stubPage();
  vi.useFakeTimers();
  vi.stubGlobal('AudioContext', FakeAudioContext);
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test('arriving messages make at most one sound a second, and none while sounds are switched off or before the user has touched the page', async () => {
  const after = async (ms: number, isOn = true) => {
    heard.length = 0;
    deviceSettings.messageSound.set(isOn);
    await vi.advanceTimersByTimeAsync(ms);
    playMessageSound();
    // Advancing by zero lets pending promises settle, so tones can start before `heard` is
    // returned.
    await vi.advanceTimersByTimeAsync(0);
    // This is the shared array, so it must be checked before the next call empties it.
    return heard;
  };
  expect(await after(0)).toEqual([]);
  await vi.advanceTimersByTimeAsync(5_000);
  touch();
  await vi.advanceTimersByTimeAsync(5_000);
  expect(heard, 'what had waited for the first touch').toEqual([]);

  expect(await after(0)).toEqual([880, 1_175]);
  expect(await after(500)).toEqual([]);
  // The suppressed attempt did not restart the interval: 500 + 700 = 1,200 ms have passed since
  // the last sound, more than the required 1,100.
  expect(await after(700)).toEqual([880, 1_175]);
  expect(isAwake).toBe(true);
  await vi.advanceTimersByTimeAsync(5_000);
  expect(isAwake, 'a silent loudspeaker').toBe(false);
  expect(await after(0)).toEqual([880, 1_175]);
  // The wait exceeds the interval, so the silence comes from the setting.
  expect(await after(5_000, false), 'switched off').toEqual([]);
});
