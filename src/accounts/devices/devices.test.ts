import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { writeLocalJson } from '../../device/localStore';
import { stubPage } from '../../device/testing/stubPage';
import type { App } from '../../foundation/app';
import { createSecurityAuditLog } from '../../foundation/securityAuditLog';
import { BEA, CAL, ME, messagingStore, T } from '../../messaging/testing/fixtures';
import { createDeviceServices } from './deviceServices';
import { PAIRED_DEVICES_KEY } from './pairedDeviceRegistry';
import { REVOCATION_TOMBSTONES_KEY } from './revocationRegistry';
import { SELF_SYNC_PREFIX, STATE_SYNC_PREFIX } from './selfSync';

let now = T;
beforeEach(() => {
  now = T;
  stubPage();
  vi.stubGlobal('navigator', { userAgent: 'Mozilla/5.0 (Linux; Android 14)' });
  const page = new EventTarget();
  for (const name of ['addEventListener', 'removeEventListener', 'dispatchEvent'] as const)
    vi.stubGlobal(name, page[name].bind(page));
});
afterEach(() => vi.unstubAllGlobals());

/** Opens one tab of the app. All tabs share the same local storage. */
function openPage() {
  const services = { securityAuditLog: createSecurityAuditLog({ now: () => now }) } as App['services'];
  const store = messagingStore({ contacts: [{ did: BEA, name: 'Bea' }] });
  const posted: unknown[] = [];
  Object.assign(services, createDeviceServices({ store, services, now: () => now }), {
    otherTabs: { post: (did: string) => posted.push(did) },
  });
  return { ...services, store, posted };
}

test('a device that one tab removes is removed in all tabs, even if two tabs remove devices at the same moment', () => {
  const [first, second] = [openPage(), openPage()];
  expect([first, second].map((page) => page.revocationRegistry.isDeviceRevoked('a'))).toEqual([false, false]);
  first.revocationRegistry.createTombstone(ME, 'a', 'key of a');
  now += 1;
  second.revocationRegistry.createTombstone(ME, 'b', '');
  const { revocationRegistry: third } = openPage();
  expect(third.listTombstones().map(({ revokedDeviceId }) => revokedDeviceId)).toEqual(['b', 'a']);
  expect([third.isDeviceRevoked('c', 'key of a'), third.isDeviceRevoked('c', ''), third.isDeviceRevoked('c')]).toEqual([
    true,
    false,
    false,
  ]);

  // Two tabs write at the same moment, and the second one overwrites the change of the first.
  const stored = localStorage.getItem(REVOCATION_TOMBSTONES_KEY);
  third.createTombstone(ME, 'd', '');
  writeLocalJson(REVOCATION_TOMBSTONES_KEY, JSON.parse(stored!));
  const written = { key: REVOCATION_TOMBSTONES_KEY, newValue: stored };
  dispatchEvent(Object.assign(new Event('storage'), written));
  expect(['a', 'b', 'd'].map((id) => third.isDeviceRevoked(id))).toEqual([true, true, true]);

  const again = first.revocationRegistry.createTombstone(ME, 'a', '');
  expect(again.epoch).toBe(2);
  expect(first.revocationRegistry.registerTombstone(again)).toBe(false);
  expect(() => first.revocationRegistry.registerTombstone({ ...again, epoch: 3 })).toThrow(
    'Invalid tombstone signature',
  );
  expect(() => third.validateIncomingAction('a')).toThrow('revoked device a (epoch 2)');
});

test("the device roster begins with this device, and unknown or removed devices do not count as the user's own", () => {
  const { deviceRoster, revocationRegistry } = openPage();
  const own = (did: string) => deviceRoster.isOwnDevice(ME, did);
  expect(deviceRoster.loadRoster(ME)).toMatchObject({ epoch: 1, devices: [{ deviceDid: ME, label: 'This Device' }] });
  expect(deviceRoster.getActiveCompanionDevices(ME, ME)).toEqual([]);
  expect([own(ME.toUpperCase()), own(BEA), own('')]).toEqual([true, false, false]);

  for (const label of ['Tablet', 'Old tablet'])
    deviceRoster.addLinkedDevice(ME, { deviceDid: BEA, label, identityKey: '' });
  const merged = openPage().deviceRoster.loadRoster(ME);
  expect(merged).toMatchObject({ epoch: 3, devices: [{ deviceDid: ME }, { deviceDid: BEA, label: 'Old tablet' }] });
  expect(own(BEA)).toBe(true);
  // A device roster with several devices is refused, because nothing signs rosters yet.
  expect(deviceRoster.mergeRosterIfEpochHigher(ME, { ...merged, epoch: 9 })).toBe(false);
  revocationRegistry.createTombstone(ME, BEA, '');
  expect(own(BEA)).toBe(false);
});

test('the device list begins with this device, and every other device can be removed from it', () => {
  const old = { deviceId: 'dev_old', deviceName: 'Old tablet', platform: 'ios', lastActiveAt: T - 5_400_000 };
  writeLocalJson(PAIRED_DEVICES_KEY, [old, { ...old, deviceId: 'dev_other' }, 'damaged']);
  const [first, second] = [openPage(), openPage()];
  const names = (page: typeof first) => page.pairedDeviceRegistry.listDevices().map(({ deviceId }) => deviceId);
  const me = first.pairedDeviceRegistry.getOrCreateCurrentDeviceId();
  expect(first.pairedDeviceRegistry.listDevices()[0]).toMatchObject({
    ...{ deviceId: me, deviceName: 'Android Device (Halvex)', isCurrentDevice: true, pairedAt: T - 604_800_000 },
  });
  expect(names(second)).toEqual([me, 'dev_old', 'dev_other']);
  expect(first.pairedDeviceRegistry.revokeDevice('dev_old')).toBe(true);
  expect(second.pairedDeviceRegistry.revokeDevice('dev_other')).toBe(true);
  expect(second.pairedDeviceRegistry.revokeDevice('dev_old')).toBe(true);
  expect(first.pairedDeviceRegistry.revokeDevice(me)).toBe(false);
  expect([names(first), names(openPage())]).toEqual([[me], [me]]);
  expect(first.securityAuditLog.getRecent().map(({ summary }) => summary)).toEqual(
    Array(2).fill('已下线设备: Old tablet'),
  );
});

test("a message sent on the user's other device appears in its conversation here, and other people cannot fake such a message", async () => {
  const { inboundSelfSync, deviceRoster, store, posted } = openPage();
  deviceRoster.addLinkedDevice(ME, { deviceDid: CAL, label: 'Phone', identityKey: '' });
  const from = (senderDid: string) => ({ senderDid, relayedAt: T + 5 }) as never;
  const envelope = `__hv:msg:v1:${JSON.stringify({ b: 'from the phone', i: T })}`;
  const payload = { type: 'self_sync_v1', peerDid: BEA.toUpperCase(), plaintext: envelope, sentAt: T + 3 };
  const mirrored = SELF_SYNC_PREFIX + JSON.stringify(payload);
  const pin = STATE_SYNC_PREFIX + JSON.stringify({ action: 'pin', peerDid: BEA, timestamp: T });
  for (const text of [mirrored, pin, '{"kind":"device_sync_req"}'])
    for (const did of [BEA, ME]) expect(await inboundSelfSync(text, from(did))).toBe(false);
  expect(store.get().conversations).toEqual({});
  for (const text of ['hi', `${SELF_SYNC_PREFIX}{`, `${SELF_SYNC_PREFIX}{"plaintext":"x"}`])
    expect(await inboundSelfSync(text, from(CAL))).toBe(false);

  for (const text of [mirrored, mirrored, pin]) expect(await inboundSelfSync(text, from(CAL))).toBe(true);
  expect(store.get().conversations).toMatchObject({
    [BEA]: [{ id: T + 3, claimedId: T, text: envelope, isSelf: true, status: 'sent' }],
  });
  expect(store.get().contacts).toMatchObject([{ pinned: true, pinnedAt: T }]);
  expect(posted).toEqual([BEA]);
});
