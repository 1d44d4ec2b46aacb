/** Tests several devices of one account with a real gateway. */
import { expect, test, vi } from 'vitest';
import { eventually } from '../../messaging/testing/eventually';
import { BEA, CAL } from '../../messaging/testing/fixtures';
import { testPeople } from '../../messaging/testing/testPeople';
import type { TestUser } from '../../messaging/testing/testUser';
import { encodeMomentsControl } from '../../protocol/controls/momentsEvent';
import { createDeviceServices } from './deviceServices';
import { SELF_SYNC_PREFIX } from './selfSync';

const { open } = testPeople();

async function start(seedHex?: string): Promise<TestUser> {
  const user = await open('Ann', { seedHex });
  const { store, services } = user;
  Object.assign(services, createDeviceServices({ store, services, now: Date.now }));
  services.features.inbound = { ...services.features.inbound, ownDevices: services.inboundSelfSync };
  await user.connect();
  return user;
}

/** Adds the device `other` to the device roster that is stored on the device `one`. Each device has its own keys. */
const link = (one: TestUser, other: TestUser) =>
  one.services.deviceRoster.addLinkedDevice(one.did, { deviceDid: other.did, label: other.name, identityKey: '' });

async function tell(from: TestUser, to: TestUser, text: string) {
  const { crypto, gateway } = from.services.session!;
  await gateway.sendEnvelopeAndWait({ ...(await crypto.encrypt(to.did, text)), notify: false });
}
const mirrored = (plaintext: string) =>
  `${SELF_SYNC_PREFIX}${JSON.stringify({ peerDid: BEA, plaintext, sentAt: Date.now() })}`;

test("a user's phone receives missing contacts from the user's laptop, and the laptop shows messages that were sent on the phone", async () => {
  const laptop = await start();
  laptop.store.set('contacts', [
    { did: BEA, name: 'Bea of last year' },
    { did: CAL, name: 'Cal' },
  ]);
  const phone = await start();
  link(laptop, phone);
  link(phone, laptop);
  phone.store.set('contacts', [{ did: BEA, name: 'Bea' }]);
  await tell(phone, laptop, '{"kind":"device_sync_req"}');
  await eventually(() =>
    expect(
      phone.store
        .get()
        .contacts.map(({ name }) => name)
        .sort(),
    ).toEqual(['Bea', 'Cal']),
  );

  await tell(phone, laptop, mirrored('from the phone'));
  await eventually(() => expect(laptop.thread(BEA)).toMatchObject([{ text: 'from the phone', isSelf: true }]));
});

test('a former device that still has the account’s key can add neither messages nor contacts to the owner’s present device', async () => {
  const owner = await start();
  const former = await start(await owner.services.session!.crypto.exportPrivateKey());
  // Both devices have the same account. Other people encrypt messages for the device that published its keys last, so the owner's present
  // device publishes them again.
  await owner.touch();
  const heard = vi.spyOn(owner.services.features.inbound, 'ownDevices');
  const moments = vi.fn();
  owner.services.features.controls = { moments };
  await tell(former, owner, encodeMomentsControl({ action: 'delete', postId: 'of the owner', at: Date.now() }));
  await tell(former, owner, mirrored('Yes, I took it'));
  await tell(former, owner, '{"kind":"device_sync_resp","data":{"contacts":[{"did":"did:quor:0","name":"Bea"}]}}');
  await eventually(() => expect(heard).toHaveBeenCalledTimes(2));
  expect([owner.store.get().conversations, owner.store.get().contacts]).toEqual([{}, []]);
  expect(moments).not.toHaveBeenCalled();
});
