/*
 * Drives `sendCurrentLocation` with a fake device, fake services and a fake clock, then compares
 * what was asked of the device with what reached the conversation. `pressShareLocation` returns
 * its two arrays at once, and they fill up as `seconds` moves the clock. The flag for a running
 * search lives in the tested module and outlasts a test, so each search that starts here must also
 * finish.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { App } from '../../foundation/app';
import { setLocale } from '../../foundation/translate';
import { BEA, messagingStore } from '../../messaging/testing/fixtures';
import { parseStructuredBody } from '../../protocol/structuredBody';
import { sendCurrentLocation } from './sharing';

const LOCATION_FAILED_TEXT_KEY = 'maps.findFail';

let agrees: boolean;

beforeEach(() => {
  agrees = true;
  setLocale('en');
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

/**
 * Presses "share location" on a fake device. The app may ask the device for its location twice, and `answers` are the results of the first
 * and the second request. Each result comes `after` some seconds, and is a position, or the error `code`.
 */
function pressShareLocation(...answers: { after: number; code?: number }[]) {
  const asked: boolean[] = [];
  const getCurrentPosition = (done: (at: object) => void, fail: (why: object) => void, options: PositionOptions) => {
    // `push` returns the new length, so the first request gets answer 0 and the second answer 1. A
    // request without a prepared answer stays silent.
    const answer = answers[asked.push(options.enableHighAccuracy === true) - 1];
    if (!answer) return;
    const coords = { latitude: 31.2304, longitude: 121.4737, accuracy: 13 };
    setTimeout(() => (answer.code ? fail({ code: answer.code }) : done({ coords })), answer.after * 1_000);
  };
  vi.stubGlobal('navigator', { geolocation: { getCurrentPosition } });
  const events: unknown[] = [];
  const services = {
    toast: () => {},
    overlays: { confirm: async () => agrees },
    messageSender: {
      mayAttach: () => true,
      refuse: (_did: string, why: string) => void events.push(why),
      // A sent location adds two entries, the receiver and the body, while a refusal adds just
      // one.
      share: async (did: string, body: string) => void events.push(did, parseStructuredBody(body)),
    },
  };
  // Not awaited, because the promise can only settle once the test moves the clock.
  void sendCurrentLocation({ store: messagingStore({ activeContactDid: BEA }), services } as unknown as App, BEA);
  return { asked, events };
}
const seconds = (count: number) => vi.advanceTimersByTimeAsync(count * 1_000);

test('the user’s location is sent to the chat in which they pressed the button, even if the device only finds a rough position', async () => {
  // Code 3 is no refusal, so a rough attempt follows: 6 s + 4 s = 10 s, still within the limit of
  // 15 s.
  const { asked, events } = pressShareLocation({ after: 6, code: 3 }, { after: 4 });
  await seconds(9);
  expect(events).toEqual([]);
  await seconds(1);
  expect(events).toMatchObject([BEA, { type: 'location_v1', lat: 31.2304, lon: 121.4737, accuracyM: 13 }]);
  expect(asked).toEqual([true, false]);
});

test("the app does not ask for the device's location until the user has agreed", async () => {
  agrees = false;
  const { asked, events } = pressShareLocation({ after: 0 });
  await seconds(1);
  expect([asked, events]).toEqual([[], []]);
});

test('sharing the location fails immediately if the device refuses, and after 15 s if the device does not answer; then the user can try again', async () => {
  const refused = pressShareLocation({ after: 0, code: 1 });
  await seconds(0);
  expect(refused).toEqual({ asked: [true], events: [LOCATION_FAILED_TEXT_KEY] });

  const silent = pressShareLocation({ after: 16 });
  await seconds(14);
  expect(pressShareLocation({ after: 0 }).asked).toEqual([]);
  await seconds(1);
  expect(silent.events).toEqual([LOCATION_FAILED_TEXT_KEY]);
  // The device's answer arrives at 16 s, after the search was given up, and must not add a
  // location to the failure.
  await seconds(10);
  expect(silent.events).toEqual([LOCATION_FAILED_TEXT_KEY]);
  const again = pressShareLocation({ after: 1 });
  await seconds(1);
  expect(again.events).toHaveLength(2);
});
