/**
 * The list of devices that the user sees in the settings. Removing a device only removes it from this list. Other tabs change the list,
 * too, so each change begins by reading the stored list.
 */
import { editLocalJson } from '../../device/editLocalJson';
import { readLocal, readLocalJson, writeLocal, writeLocalJson } from '../../device/localStore';
import { nativeBridge } from '../../device/nativeBridge';
import type { LocalKey } from '../../device/persistedNames';
import { randomIntBelow } from '../../foundation/bytes';
import { readFields, readFilledText, readList, readText, readTime } from '../../foundation/readers';
import type { SecurityAuditLog } from '../../foundation/securityAuditLog';

export const PAIRED_DEVICES_KEY: LocalKey = 'halvex_paired_devices_v1';
export const CURRENT_DEVICE_ID_KEY: LocalKey = 'halvex_current_device_id_v1';
const MAX_DEVICES_READ_FROM_STORED_LIST = 1_000;
const WEEK_MS = 604_800_000;

export type DevicePlatform = 'android' | 'ios' | 'desktop' | 'web';
export type DeviceListEntry = {
  deviceId: string;
  deviceName: string;
  platform: DevicePlatform;
  lastActiveAt: number;
  pairedAt: number;
  isCurrentDevice: boolean;
  role: string;
  ipLocation: string;
  appVersion: string;
};

const readEntries = (stored: unknown): DeviceListEntry[] =>
  readList(stored, MAX_DEVICES_READ_FROM_STORED_LIST, readEntry) ?? [];

const DEVICE_PLATFORMS: readonly unknown[] = ['android', 'ios', 'desktop', 'web'] satisfies DevicePlatform[];

function readEntry(value: unknown): DeviceListEntry | null {
  const fields = readFields(value);
  const deviceId = readFilledText(fields?.deviceId);
  if (!fields || !deviceId) return null;
  return {
    deviceId,
    deviceName: readText(fields.deviceName) ?? '',
    platform: DEVICE_PLATFORMS.includes(fields.platform) ? (fields.platform as DevicePlatform) : 'web',
    lastActiveAt: readTime(fields.lastActiveAt) ?? 0,
    pairedAt: readTime(fields.pairedAt) ?? 0,
    isCurrentDevice: false,
    role: readText(fields.role) ?? 'primary',
    ipLocation: readText(fields.ipLocation) ?? '',
    appVersion: readText(fields.appVersion) ?? '',
  };
}

export function detectPlatform(userAgent = navigator.userAgent ?? ''): DevicePlatform {
  if (nativeBridge.isNative()) return /iPad|iPhone|iPod/.test(userAgent) ? 'ios' : 'android';
  if (/android/i.test(userAgent)) return 'android';
  if (/iphone|ipad|ipod/i.test(userAgent)) return 'ios';
  return /mac|windows|linux/i.test(userAgent) ? 'desktop' : 'web';
}

export function detectDeviceName(userAgent = navigator.userAgent ?? ''): string {
  const names: Record<DevicePlatform, string> = {
    android: 'Android Device (Halvex)',
    ios: 'iPhone / iPad (Halvex)',
    desktop: userAgent.includes('Mac')
      ? 'MacBook (Web Node)'
      : userAgent.includes('Windows')
        ? 'Windows PC (Web Node)'
        : 'Desktop Web (Halvex)',
    web: 'Web Client (Halvex)',
  };
  return names[detectPlatform(userAgent)];
}

type Deps = { now(): number; services: { securityAuditLog: Pick<SecurityAuditLog, 'record'> } };

export function createPairedDeviceRegistry({ now, services }: Deps) {
  /** When this page first read the list of devices. It is stored there as the last activity of this device. */
  let activeAt: number | undefined;

  function getOrCreateCurrentDeviceId(): string {
    const known = readLocal(CURRENT_DEVICE_ID_KEY);
    if (known) return known;
    const id = `dev_${now().toString(36)}_${randomIntBelow(36 ** 6).toString(36)}`;
    return writeLocal(CURRENT_DEVICE_ID_KEY, id) ? id : 'dev_default_current';
  }

  const persist = (devices: readonly DeviceListEntry[]) => void writeLocalJson(PAIRED_DEVICES_KEY, devices);

  /** Reads the stored list of devices, and puts this device first. */
  function load(): DeviceListEntry[] {
    const deviceId = getOrCreateCurrentDeviceId();
    const stored = readEntries(readLocalJson(PAIRED_DEVICES_KEY));
    const own = stored.find((device) => device.deviceId === deviceId);
    const isFirstLook = activeAt === undefined;
    activeAt ??= now();
    const current: DeviceListEntry = {
      ...(own ?? {
        deviceId,
        deviceName: detectDeviceName(),
        platform: detectPlatform(),
        pairedAt: activeAt - WEEK_MS,
        role: 'primary',
        ipLocation: 'Local / Sovereign Node',
        appVersion: '1.3.0',
      }),
      lastActiveAt: Math.max(activeAt, own?.lastActiveAt ?? 0),
      isCurrentDevice: true,
    };
    const devices = [current, ...stored.filter((device) => device !== own)];
    if (isFirstLook || !own) persist(devices);
    return devices;
  }

  return {
    getOrCreateCurrentDeviceId,
    listDevices: load,

    addPairedDevice(device: DeviceListEntry): void {
      const others = load().filter(({ deviceId }) => deviceId !== device.deviceId);
      persist([{ ...device, isCurrentDevice: false }, ...others]);
      const { deviceName, deviceId } = device;
      services.securityAuditLog.record('device_paired', `已添加信任设备: ${deviceName}`, `设备识别号: ${deviceId}`);
    },

    /** Removes another device from the list of the account's devices. Returns false for this device, which cannot be removed. */
    revokeDevice(deviceId: string): boolean {
      if (deviceId === getOrCreateCurrentDeviceId()) return false;
      const gone = load().find((device) => device.deviceId === deviceId);
      if (!gone) return true;
      editLocalJson(PAIRED_DEVICES_KEY, (stored) => {
        const devices = readEntries(stored);
        const others = devices.filter((device) => device.deviceId !== deviceId);
        return others.length < devices.length ? others : stored;
      });
      services.securityAuditLog.record('device_revoked', `已下线设备: ${gone.deviceName}`, `设备识别号: ${deviceId}`);
      return true;
    },

    isDeviceActive: (deviceId: string): boolean => load().some((device) => device.deviceId === deviceId),
  };
}

export type PairedDeviceRegistry = ReturnType<typeof createPairedDeviceRegistry>;
