/** Two devices of one account at a real gateway: each holds a session with its own DID. */
import { expect, test, vi } from 'vitest';
import { BEA, CAL } from '../../messaging/testing/fixtures';
import { testPeople } from '../../messaging/testing/testPeople';
import type { TestUser } from '../../messaging/testing/testUser';
import { createDeviceServices } from './deviceServices';
import { SELF_SYNC_PREFIX } from './selfSync';

const eventually = (check: () => unknown) => vi.waitFor(check, { timeout: 50_000, interval: 5 });
const { open } = testPeople();

async function start(seedHex?: string): Promise<TestUser> {
  const user = await open('Ann', { seedHex });
  const { store, services } = user;
  Object.assign(services, createDeviceServices({ store, services, now: Date.now }));
  services.features.inbound = { ...services.features.inbound, ownDevices: services.inboundSelfSync };
  await user.connect();
  return user;
}

test('one gets the contacts that it lacks from the other, and shows what that one sent', async () => {
  const laptop = await start();
  laptop.store.set('contacts', [
    { did: BEA, name: 'Bea of last year' },
    { did: CAL, name: 'Cal' },
  ]);
  const phone = await start(await laptop.services.session!.crypto.exportPrivateKey());
  phone.store.set('contacts', [{ did: BEA, name: 'Bea' }]);
  const tell = async (text: string) => {
    const { crypto, gateway } = phone.services.session!;
    await gateway.deliverEnvelope({ ...(await crypto.encrypt(phone.did, text)), notify: false });
  };
  // The keys that are found are those of the device which published last.
  await laptop.touch();
  await tell('{"kind":"device_sync_req"}');
  await eventually(() =>
    expect(
      phone.store
        .get()
        .contacts.map(({ name }) => name)
        .sort(),
    ).toEqual(['Bea', 'Cal']),
  );

  await tell(`${SELF_SYNC_PREFIX}${JSON.stringify({ peerDid: BEA, plaintext: 'from the phone', sentAt: Date.now() })}`);
  await eventually(() => expect(laptop.thread(BEA)).toMatchObject([{ text: 'from the phone', isSelf: true }]));
});
