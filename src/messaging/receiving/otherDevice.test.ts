import { expect, test } from 'vitest';
import { messagingStore } from '../testing/fixtures';
import { createOtherDevice, type OtherDeviceRecord } from './otherDevice';

test('a touch after a minute’s pause counts as the user’s return only if the account is on two devices', () => {
  let time = 1e12;
  let heard: unknown = null;
  const otherDeviceRecord: OtherDeviceRecord = {
    read: () => heard,
    write(value) {
      heard = value;
    },
  };
  const device = createOtherDevice({ store: messagingStore(), now: () => time, otherDeviceRecord });
  device.loggedIn({ hasArrived: true });
  let returns = 0;
  const stop = device.onReturn(() => returns++);
  const touchAfter = (seconds: number) => {
    time += seconds * 1_000;
    device.touched();
    return returns;
  };
  expect([touchAfter(0), touchAfter(90)]).toEqual([0, 0]);
  device.heard(2);
  expect([touchAfter(10), touchAfter(90), touchAfter(30), touchAfter(90)]).toEqual([0, 1, 1, 2]);
  stop();
  expect(touchAfter(90)).toBe(2);
});
