/** The common part of the sync engines: signs records for the account's other devices, and verifies theirs. */
import type { Did } from '../../../foundation/records';
import type { RevocationRegistry } from '../revocationRegistry';
import type { CompanionDeps } from './companionDeps';

export type SyncDeps = CompanionDeps & { revocationRegistry: Pick<RevocationRegistry, 'isDeviceRevoked'> };
/**
 * An account and the keys for its sync records. Without `secret`, each sync engine signs with a random key of its own, so only that engine can
 * verify the record.
 */
export type Origin = { accountDid: Did; publicKey: string; secret?: string };
export type SyncRecord = {
  syncId: string;
  accountDid: Did;
  originDeviceId: string;
  originPublicKey: string;
  lamportClock: number;
  signature: string;
};
type Unsigned<R extends SyncRecord> = Omit<R, 'signature'>;

/** The base class for synchronising contacts and conversations between the devices of an account. Keeps its state only in memory. */
export abstract class SyncEngine<R extends SyncRecord> {
  protected localLamportClock = 0;
  protected totalSyncedCount = 0;
  protected lastSyncTimestamp = 0;
  private readonly defaultInstanceSecret: string;

  constructor(
    protected readonly deps: SyncDeps,
    protected readonly deviceId = 'dev_default_local',
  ) {
    this.defaultInstanceSecret = deps.randomHex(32);
  }

  protected abstract signatureOf(record: Unsigned<R>, secret: string): string;

  /** Creates the fields that every sync record has, such as its id and account. */
  protected head(prefix: string, timestamp: number, { accountDid, publicKey: originPublicKey }: Origin) {
    return {
      syncId: `${prefix}${timestamp}_${this.deps.randomHex(4)}`,
      ...{ accountDid, originDeviceId: this.deviceId, originPublicKey, lamportClock: ++this.localLamportClock },
    };
  }

  protected signed<U extends Unsigned<R>>(record: U, { secret = this.defaultInstanceSecret }: Origin) {
    return { ...record, signature: this.signatureOf(record, secret) };
  }

  /** Checks a sync record from another device. Returns the reason for refusing it, or undefined if it is valid. */
  protected doubtAbout(record: R, secret = this.defaultInstanceSecret): 'own' | 'revoked' | 'forged' | undefined {
    const { originDeviceId, originPublicKey, signature } = record;
    if (originDeviceId === this.deviceId) return 'own';
    if (this.deps.revocationRegistry.isDeviceRevoked(originDeviceId, originPublicKey)) return 'revoked';
    return this.signatureOf(record, secret) === signature ? undefined : 'forged';
  }

  protected noteSynced(count: number) {
    this.totalSyncedCount += count;
    this.lastSyncTimestamp = this.deps.now();
  }
}
