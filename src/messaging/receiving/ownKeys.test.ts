import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { type Gateway, startGateway } from '../../../server/gateway';
import { deviceSettings } from '../../device/deviceSettings';
import { stubPage } from '../../device/testing/stubPage';
import { createTestDisk, startTestUser, type TestDisk, type TestUser } from '../testing/testUser';

let gateway: Gateway;
beforeAll(async () => {
  gateway = await startGateway();
});
afterAll(() => gateway.stop());
beforeEach(() => stubPage(gateway.origin));
const users: TestUser[] = [];
afterEach(() => {
  for (const user of users.splice(0)) user.close();
  vi.unstubAllGlobals();
});

test.each([
  ['shows', 'mutual', '7a'],
  ['hides', 'hidden', '7b'],
] as const)(
  "after signing out and in again, the device of a user who %s their online status knows whether the keys at the gateway are its own former ones or another device's",
  async (_showsOrHides, mode, seed) => {
    deviceSettings.presenceMode.set(mode);
    const seedHex = `0x${seed.repeat(32)}`;
    const open = async (disk: TestDisk) => {
      const user = await startTestUser({ name: 'ann', origin: gateway.origin, seedHex, disk });
      users.push(user);
      await user.connect();
      await vi.waitFor(async () => {
        const own = await user.services.session!.crypto.publicBundle();
        const there = await (await fetch(`${gateway.origin}/prekeys/${user.did}`)).json();
        expect(there).toEqual(own.bundle);
      }, 60_000);
      const isOtherKnown = user.services.otherDevice.isKnown();
      user.close();
      return isOtherKnown;
    };
    const [laptop, phone] = [createTestDisk(), createTestDisk()];
    /**
     * The device's disk after the user has signed out. Only the list of published keys is left, by which the device recognises its own keys
     * at the gateway.
     */
    const signedOut = ({ published }: TestDisk): TestDisk => ({ ...createTestDisk(), published });
    expect(await open(laptop)).toBe(false);
    expect(await open(signedOut(laptop))).toBe(false);
    expect(await open(phone)).toBe(true);
    expect(await open(signedOut(laptop))).toBe(true);
  },
);
