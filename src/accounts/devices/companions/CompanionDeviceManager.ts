/**
 * The device list in the dialog that simulates several devices. The list begins with a fake device. If no other page takes part in a
 * pairing, the pairing is simulated, too. When the dialog closes, only the removals of devices stay stored.
 */
import type { RevocationRegistry } from '../revocationRegistry';
import type { PairedDevice } from './companionDeps';
import { type PairingCallbacks, PairingChannel, type PairingDeps, type PairingRole } from './PairingChannel';
import { newSessionId, PAIRING_INVITE_TTL_MS, type PairingInvite, serializeInviteToUri } from './pairingMessages';
import { sasCodeOf } from './sasCode';

const PROTOCOL_NAME_IN_HASH_THAT_GIVES_SIMULATED_PAIRING_CODE = 'halvex/local-pairing/1';
const DAY_MS = 86_400_000;
const THIS_DEVICE_IN_PAIRING_SIMULATION = { id: 'dev_local_primary', name: 'Halvex Local Client' };
const OWN_DID_IN_PAIRING_SIMULATION = 'did:quor:local_account';

export const demoCompanionDevice = (now: number): PairedDevice => ({
  deviceId: 'dev_desk_primary',
  deviceName: 'Halvex Primary Desktop (macOS)',
  publicKey: '6d1f0c5ea2b94873d0e6f7215a8b3c4d9e0f1a2b3c4d5e6f708192a3b4c5d6e7',
  pairedAt: now - 5 * DAY_MS,
  lastActive: now - 300_000,
  isAuthorized: true,
  isDemo: true,
});

/** A simulated pairing without another device. This page makes the random values of both devices. */
export type LocalPairingSession = {
  sessionId: string;
  initiatorDeviceId: string;
  responderDeviceId: string;
  localEphemeralPubKey: string;
  remoteEphemeralPubKey: string;
  sasCode: string;
  expiresAt: number;
  status: 'pending_sas' | 'authorized' | 'rejected';
};

type Deps = PairingDeps & { revocationRegistry: Pick<RevocationRegistry, 'isDeviceRevoked' | 'createTombstone'> };
type ChannelOptions = { deviceId?: string; deviceName?: string; sessionId?: string; callbacks?: PairingCallbacks };

export class CompanionDeviceManager {
  private readonly pairedDevices = new Map<string, PairedDevice>();
  private readonly activeSessions = new Map<string, LocalPairingSession>();

  constructor(private readonly deps: Deps) {
    const demo = demoCompanionDevice(deps.now());
    if (!this.isDeviceRevoked(demo.deviceId, demo.publicKey)) this.pairedDevices.set(demo.deviceId, demo);
  }

  computeSasCode = (valueA: string, valueB: string): string =>
    sasCodeOf(PROTOCOL_NAME_IN_HASH_THAT_GIVES_SIMULATED_PAIRING_CODE, valueA, valueB);
  getPairedDevices = (): PairedDevice[] => [...this.pairedDevices.values()];
  isDeviceRevoked = (deviceId: string, publicKey?: string): boolean =>
    this.deps.revocationRegistry.isDeviceRevoked(deviceId, publicKey);

  addAuthorizedDevice(device: PairedDevice): void {
    if (this.isDeviceRevoked(device.deviceId, device.publicKey))
      throw new Error(`[SECURITY] Cannot authorize revoked companion device ${device.deviceId}`);
    this.pairedDevices.set(device.deviceId, device);
  }

  initiatePairingSession(initiatorDeviceId: string, responderDeviceId: string): LocalPairingSession {
    const { now, randomHex } = this.deps;
    const [localEphemeralPubKey, remoteEphemeralPubKey] = [randomHex(16), randomHex(16)];
    const session: LocalPairingSession = {
      sessionId: newSessionId(now()),
      initiatorDeviceId,
      responderDeviceId: this.idOfThisPairing(responderDeviceId),
      localEphemeralPubKey,
      remoteEphemeralPubKey,
      sasCode: this.computeSasCode(localEphemeralPubKey, remoteEphemeralPubKey),
      expiresAt: now() + PAIRING_INVITE_TTL_MS,
      status: 'pending_sas',
    };
    this.activeSessions.set(session.sessionId, session);
    return session;
  }

  /** The user confirms or rejects a simulated pairing. Returns true if a device was added. */
  confirmSasAndAuthorize(sessionId: string, accepted: boolean): boolean {
    const session = this.activeSessions.get(sessionId);
    const at = this.deps.now();
    if (!session || at > session.expiresAt) return false;
    const { responderDeviceId: deviceId, remoteEphemeralPubKey: publicKey } = session;
    if (!accepted) session.status = 'rejected';
    if (!accepted || this.isDeviceRevoked(deviceId, publicKey)) return false;
    session.status = 'authorized';
    const deviceName = `Halvex Companion (${deviceId.slice(0, 6)})`;
    const times = { pairedAt: at, lastActive: at };
    this.pairedDevices.set(deviceId, { deviceId, deviceName, publicKey, ...times, isAuthorized: true, isDemo: true });
    return true;
  }

  /**
   * Creates a channel for pairing with another page of this browser, as if it were another device. To begin, call the channel's method
   * `start` or `joinWithInvite`.
   */
  createP2pPairingChannel(role: PairingRole, options: ChannelOptions = {}): PairingChannel {
    const {
      deviceId = THIS_DEVICE_IN_PAIRING_SIMULATION.id,
      deviceName = THIS_DEVICE_IN_PAIRING_SIMULATION.name,
      sessionId,
      callbacks,
    } = options;
    return new PairingChannel(this.deps, {
      role,
      deviceId: this.idOfThisPairing(deviceId),
      deviceName,
      sessionId,
      callbacks: {
        ...callbacks,
        onPairingComplete: (device) => {
          this.addAuthorizedDevice(device);
          callbacks?.onPairingComplete?.(device);
        },
      },
    });
  }

  generatePairingInvite(options: ChannelOptions = {}): { invite: PairingInvite; uri: string; channel: PairingChannel } {
    const channel = this.createP2pPairingChannel('initiator', options);
    const invite = channel.createInvite();
    return { invite, uri: serializeInviteToUri(invite), channel };
  }

  /** Removes a device from the list of paired devices, and refuses its id from now on. Returns true if it was in the list. */
  revokeDevice(
    deviceId: string,
    accountDid = OWN_DID_IN_PAIRING_SIMULATION,
    reason = 'user_revoked',
    key?: string,
  ): boolean {
    const publicKey = this.pairedDevices.get(deviceId)?.publicKey ?? '';
    if (deviceId) this.deps.revocationRegistry.createTombstone(accountDid, deviceId, publicKey, { reason, key });
    return this.pairedDevices.delete(deviceId);
  }

  /** Makes a device's id unique for each pairing, because the id of a removed device is refused forever. */
  private idOfThisPairing = (deviceId: string): string => `${deviceId}_${this.deps.randomHex(4)}`;
}
