/**
 * Remembers which devices the user has removed. Every check reads the stored list, because other tabs change it. Other devices are not
 * told about a removal yet, so nothing calls `validateIncomingAction` and `executeLocalZeroizeIfRevoked`.
 */
import { editLocalJson } from '../../device/editLocalJson';
import { readLocalJson, removeLocal } from '../../device/localStore';
import type { LocalKey } from '../../device/persistedNames';
import { appEventBus } from '../../foundation/appEventBus';
import { randomHex } from '../../foundation/bytes';
import { readDid, readFields, readFilledText, readList, readText, readTime, readWhole } from '../../foundation/readers';
import type { Did } from '../../foundation/records';
import { signRecord } from './signRecord';

export const REVOCATION_TOMBSTONES_KEY: LocalKey = 'halvex_revocation_tombstones_v1';
const MAX_DEVICE_REMOVALS_READ_FROM_STORAGE = 10_000;
/** The stored records that a device deletes after it was removed from the account. */
const DELETED_WHEN_REVOKED: readonly LocalKey[] = ['halvex_companion_pairing_auth', 'halvex_active_roaming_bundle'];

export type RevocationTombstone = {
  tombstoneId: string;
  accountDid: Did;
  revokedDeviceId: string;
  /** The public key of the removed device. Empty if it is unknown. */
  revokedPublicKey: string;
  revokedAt: number;
  reason: string;
  /** How many times the device has been removed. Only the latest removal is stored. */
  epoch: number;
  signature: string;
};

function readTombstone(value: unknown): RevocationTombstone | null {
  const fields = readFields(value);
  const [tombstoneId, revokedDeviceId] = [readFilledText(fields?.tombstoneId), readFilledText(fields?.revokedDeviceId)];
  const [epoch, revokedAt] = [readWhole(fields?.epoch), readTime(fields?.revokedAt)];
  if (!fields || !tombstoneId || !revokedDeviceId || epoch === undefined || revokedAt === undefined) return null;
  return {
    tombstoneId,
    accountDid: readDid(fields.accountDid) ?? '',
    revokedDeviceId,
    revokedPublicKey: readText(fields.revokedPublicKey) ?? '',
    revokedAt,
    reason: readText(fields.reason) ?? '',
    epoch,
    signature: readText(fields.signature) ?? '',
  };
}

/** Reads the stored removals of devices, and returns them by the id of the device. */
const readTombstones = (stored: unknown) =>
  new Map(
    (readList(stored, MAX_DEVICE_REMOVALS_READ_FROM_STORAGE, readTombstone) ?? []).map((tombstone) => [
      tombstone.revokedDeviceId,
      tombstone,
    ]),
  );

const signatureOf = (tombstone: Omit<RevocationTombstone, 'signature'>, key: string): string => {
  const { tombstoneId, accountDid, revokedDeviceId, revokedPublicKey, reason, epoch, revokedAt } = tombstone;
  return signRecord([tombstoneId, accountDid, revokedDeviceId, revokedPublicKey, reason, epoch, revokedAt], key);
};

export function createRevocationRegistry({ now }: { now(): number }) {
  /**
   * The key that signs removals of devices if the caller has none. It is lost when the page closes, so these signatures cannot be
   * checked later. Before removals are sent to other devices, use a key that those devices share.
   */
  let pageSecret: string | undefined;
  function getSecret(key?: string): string {
    pageSecret ??= randomHex(32);
    return key || pageSecret;
  }

  const load = () => readTombstones(readLocalJson(REVOCATION_TOMBSTONES_KEY));
  const announce = (did: Did, deviceId: string) => appEventBus.emit('device:revoked', { did, deviceId });

  /**
   * Stores the removal of a device. Returns false if this or a later removal of the device is already stored. Throws if the signature is
   * wrong.
   */
  function registerTombstone(tombstone: RevocationTombstone, key = getSecret()): boolean {
    const { revokedDeviceId, accountDid, epoch, signature } = tombstone;
    if (signatureOf(tombstone, key) !== signature)
      throw new Error(`[RevocationRegistry] Invalid tombstone signature for device ${revokedDeviceId}`);
    const isKnown = (known: ReturnType<typeof load>) => (known.get(revokedDeviceId)?.epoch ?? 0) >= epoch;
    if (isKnown(load())) return false;
    editLocalJson(REVOCATION_TOMBSTONES_KEY, (stored) => {
      const known = readTombstones(stored);
      return isKnown(known) ? stored : [...known.set(revokedDeviceId, tombstone).values()];
    });
    announce(accountDid, revokedDeviceId);
    return true;
  }

  function isDeviceRevoked(deviceId: string, publicKey = ''): boolean {
    const known = load();
    return (
      known.has(deviceId) || (publicKey !== '' && [...known.values()].some((one) => one.revokedPublicKey === publicKey))
    );
  }

  return {
    getSecret,
    registerTombstone,
    isDeviceRevoked,
    getTombstone: (deviceId: string): RevocationTombstone | undefined => load().get(deviceId),
    /** All removed devices, the latest removal first. */
    listTombstones: (): RevocationTombstone[] => [...load().values()].sort((a, b) => b.revokedAt - a.revokedAt),

    createTombstone(
      accountDid: Did,
      deviceId: string,
      publicKey: string,
      { reason = 'user_revoked', key, epoch }: { reason?: string; key?: string; epoch?: number } = {},
    ): RevocationTombstone {
      const revokedAt = now();
      const unsigned = {
        tombstoneId: `tmb_${revokedAt}_${deviceId.slice(-6)}`,
        accountDid,
        revokedDeviceId: deviceId,
        revokedPublicKey: publicKey,
        revokedAt,
        reason,
        epoch: epoch ?? (load().get(deviceId)?.epoch ?? 0) + 1,
      };
      const tombstone = { ...unsigned, signature: signatureOf(unsigned, getSecret(key)) };
      registerTombstone(tombstone, getSecret(key));
      return tombstone;
    },

    /** Throws if the device that sent a request was removed from the account. */
    validateIncomingAction(deviceId: string, publicKey?: string): void {
      if (!isDeviceRevoked(deviceId, publicKey)) return;
      const epoch = load().get(deviceId)?.epoch ?? 1;
      throw new Error(
        `[SECURITY_VIOLATION] Incoming action from revoked device ${deviceId} (epoch ${epoch}) rejected.`,
      );
    },

    /** If this device itself was removed, deletes its pairing records and returns true. */
    executeLocalZeroizeIfRevoked(deviceId: string, accountDid: Did): boolean {
      if (!isDeviceRevoked(deviceId)) return false;
      for (const key of DELETED_WHEN_REVOKED) removeLocal(key);
      announce(accountDid, deviceId);
      return true;
    },
  };
}

export type RevocationRegistry = ReturnType<typeof createRevocationRegistry>;
