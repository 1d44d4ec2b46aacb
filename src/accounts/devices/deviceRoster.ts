/**
 * The roster: the list of devices that belong to an account. It only contains this device, because nothing adds others yet. As soon as it
 * contains others, `selfSyncEngine` sends them copies of all messages that the user sends.
 */
import { type LocalName, readLocalJson, writeLocalJson } from '../../device/localStore';
import type { LocalKey } from '../../device/persistedNames';
import { appEventBus } from '../../foundation/appEventBus';
import { randomHex } from '../../foundation/bytes';
import { normalizeDid, sameDid } from '../../foundation/did';
import { readDid, readFields, readList, readText, readTime, readWhole } from '../../foundation/readers';
import type { Did } from '../../foundation/records';
import type { RevocationRegistry } from './revocationRegistry';
import { signRecord } from './signRecord';

export const CURRENT_DEVICE_KEY: LocalKey = 'halvex_current_device_v1';
/** The list of an account's devices is stored in local storage under this prefix and the account's DID. */
export const DEVICE_ROSTER_KEY_PREFIX = 'halvex_device_roster_v1' satisfies LocalKey;
const DEVICE_ROSTER_RECORD_TYPE = 'device_roster_v1';
const DEVICE_PAIRING_TICKET_LIFETIME_MS = 300_000;
const MAX_DEVICES_READ_FROM_STORED_ROSTER = 1_000;

type Role = 'primary' | 'linked';

export type CurrentDeviceRecord = { deviceDid: Did; accountDid: Did; label: string; role: Role; createdAt: number };

/** A device in the account's device roster. Fields that only a later version of the app knows are kept. */
export type RosterDevice = CurrentDeviceRecord & {
  identityKey: string;
  lastSeenAt: number;
  revoked?: boolean;
  [field: string]: unknown;
};

export type DeviceRosterRecord = {
  type: typeof DEVICE_ROSTER_RECORD_TYPE;
  accountDid: Did;
  /** The version of the device roster. It increases with every device that is added or removed. */
  epoch: number;
  devices: RosterDevice[];
  signature: string;
  signedAt: number;
};

export type PairingTicket = {
  ticketId: string;
  accountDid: Did;
  initiatorDeviceDid: Did;
  /** `ephemeralPub` is a random text. Despite its name, it is no public key. */
  ephemeralPub: string;
  expiresAt: number;
};

const nameOf = (accountDid: Did): LocalName => `${DEVICE_ROSTER_KEY_PREFIX}_${accountDid}`;

function readCurrent(value: unknown): CurrentDeviceRecord | null {
  const fields = readFields(value);
  const [deviceDid, accountDid] = [readDid(fields?.deviceDid), readDid(fields?.accountDid)];
  if (!fields || !deviceDid || !accountDid) return null;
  return {
    deviceDid,
    accountDid,
    label: readText(fields.label) ?? '',
    role: fields.role === 'linked' ? 'linked' : 'primary',
    createdAt: readTime(fields.createdAt) ?? 0,
  };
}

function readDevice(value: unknown): RosterDevice | null {
  const device = readCurrent(value);
  if (!device) return null;
  const fields = readFields(value)!;
  const [identityKey, lastSeenAt] = [readText(fields.identityKey) ?? '', readTime(fields.lastSeenAt) ?? 0];
  return { ...fields, ...device, identityKey, lastSeenAt, revoked: fields.revoked === true };
}

function readRoster(value: unknown, accountDid: Did): DeviceRosterRecord | null {
  const fields = readFields(value);
  const [epoch, devices] = [
    readWhole(fields?.epoch),
    readList(fields?.devices, MAX_DEVICES_READ_FROM_STORED_ROSTER, readDevice),
  ];
  if (fields?.type !== DEVICE_ROSTER_RECORD_TYPE || fields.accountDid !== accountDid || !epoch || !devices) return null;
  const [signature, signedAt] = [readText(fields.signature) ?? '', readTime(fields.signedAt) ?? 0];
  return { type: DEVICE_ROSTER_RECORD_TYPE, accountDid, epoch, devices, signature, signedAt };
}

type Deps = { now(): number; services: { revocationRegistry: Pick<RevocationRegistry, 'getSecret' | 'getTombstone'> } };

export function createDeviceRoster({ now, services }: Deps) {
  function getCurrentDevice(accountDid: Did, label = 'This Device'): CurrentDeviceRecord {
    const known = readCurrent(readLocalJson(CURRENT_DEVICE_KEY));
    if (known?.accountDid === accountDid) return known;
    const device = { deviceDid: accountDid, accountDid, label, role: 'primary', createdAt: now() } as const;
    setCurrentDevice(device);
    return device;
  }
  const setCurrentDevice = (record: CurrentDeviceRecord) => void writeLocalJson(CURRENT_DEVICE_KEY, record);

  const saveRoster = (roster: DeviceRosterRecord) => void writeLocalJson(nameOf(roster.accountDid), roster);
  function loadRoster(accountDid: Did): DeviceRosterRecord {
    const known = readRoster(readLocalJson(nameOf(accountDid)), accountDid);
    if (known) return known;
    const at = now();
    const first = { ...getCurrentDevice(accountDid), accountDid, identityKey: '', lastSeenAt: at };
    const roster = {
      type: DEVICE_ROSTER_RECORD_TYPE,
      accountDid,
      epoch: 1,
      devices: [first],
      signature: '',
      signedAt: at,
    } as const;
    saveRoster({ ...roster, devices: [first] });
    return { ...roster, devices: [first] };
  }

  /** Changes the account's device roster. Loads it from storage first, because other tabs may have changed it since. */
  function change(accountDid: Did, edit: (devices: RosterDevice[]) => RosterDevice[], { epochs = 1 } = {}) {
    const roster = loadRoster(accountDid);
    const next = { ...roster, devices: edit(roster.devices), epoch: roster.epoch + epochs, signedAt: now() };
    saveRoster(next);
    return next;
  }

  /** Nothing signs device rosters yet. So a roster from another device is refused, unless it only contains the account's first device. */
  function verifyRosterSignature(roster: DeviceRosterRecord | null): boolean {
    if (!roster?.accountDid || !(roster.epoch >= 1) || !Array.isArray(roster.devices)) return false;
    const { accountDid, epoch, devices, signedAt, signature } = roster;
    if (devices.length === 1 && devices[0]?.deviceDid === accountDid) return true;
    const key = services.revocationRegistry.getSecret();
    return signRecord([accountDid, epoch, signedAt, JSON.stringify(devices)], key) === signature;
  }

  return {
    getCurrentDevice,
    setCurrentDevice,
    loadRoster,
    saveRoster,
    verifyRosterSignature,

    addLinkedDevice(
      accountDid: Did,
      device: Pick<RosterDevice, 'deviceDid' | 'label' | 'identityKey'> & { [field: string]: unknown },
    ): DeviceRosterRecord {
      const at = now();
      const added = { ...device, accountDid, role: 'linked', createdAt: at, lastSeenAt: at, revoked: false } as const;
      const roster = change(accountDid, (devices) => [
        ...devices.filter(({ deviceDid }) => deviceDid !== device.deviceDid),
        added,
      ]);
      const deviceMeta = device.label || 'Companion Device';
      appEventBus.emit('device:added', { did: accountDid, deviceId: device.deviceDid, deviceMeta });
      return roster;
    },

    revokeDevice(accountDid: Did, deviceDid: Did): DeviceRosterRecord {
      const roster = change(accountDid, (devices) =>
        devices.map((device) => (device.deviceDid === deviceDid ? { ...device, revoked: true } : device)),
      );
      appEventBus.emit('device:revoked', { did: accountDid, deviceId: deviceDid });
      return roster;
    },

    updateDeviceLabel: (accountDid: Did, deviceDid: Did, label: string): DeviceRosterRecord =>
      change(
        accountDid,
        (devices) => devices.map((device) => (device.deviceDid === deviceDid ? { ...device, label } : device)),
        { epochs: 0 },
      ),

    /** Replaces the device roster by that of another device if that one is newer. Returns whether the roster was replaced. */
    mergeRosterIfEpochHigher(accountDid: Did, roster: DeviceRosterRecord): boolean {
      if (!verifyRosterSignature(roster) || roster.epoch <= loadRoster(accountDid).epoch) return false;
      saveRoster(roster);
      return true;
    },

    getActiveCompanionDevices: (accountDid: Did, currentDeviceDid: Did): RosterDevice[] =>
      loadRoster(accountDid).devices.filter(({ revoked, deviceDid }) => !revoked && deviceDid !== currentDeviceDid),

    createPairingTicket: (accountDid: Did, initiatorDeviceDid: Did): PairingTicket => ({
      ticketId: `pair_${now()}_${randomHex(4)}`,
      accountDid,
      initiatorDeviceDid,
      ephemeralPub: `pk_${now()}_${randomHex(8)}`,
      expiresAt: now() + DEVICE_PAIRING_TICKET_LIFETIME_MS,
    }),
    isTicketValid: (ticket: PairingTicket | null): boolean => ticket !== null && ticket.expiresAt > now(),

    /** Whether a message was sent by the account itself, or by one of its devices that was not removed. */
    isOwnDevice(accountDid: Did, senderDid: Did): boolean {
      if (!accountDid || !senderDid) return false;
      if (sameDid(accountDid, senderDid)) return true;
      const { getTombstone } = services.revocationRegistry;
      if (getTombstone(senderDid) || getTombstone(normalizeDid(senderDid))) return false;
      return loadRoster(accountDid).devices.some(({ revoked, deviceDid }) => !revoked && sameDid(deviceDid, senderDid));
    },
  };
}

export type DeviceRoster = ReturnType<typeof createDeviceRoster>;
