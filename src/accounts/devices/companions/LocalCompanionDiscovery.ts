/**
 * Simulates how devices of one account find each other by signed beacons and exchange short texts. The "devices" are pages of one browser.
 * Only tests open the channel between these pages; in the dialog, no beacon is ever sent.
 */
import type { Did } from '../../../foundation/records';
import type { RevocationRegistry } from '../revocationRegistry';
import { signRecord } from '../signRecord';
import type { CompanionDeps } from './companionDeps';

/** The name of the broadcast channel through which pages of one browser find each other, as if they were the account's devices. */
export const COMPANION_LAN_CHANNEL = 'halvex_companion_lan_probe_v1';
/** How often each device sends a beacon, by which the account's other devices notice it. */
export const COMPANION_BEACON_INTERVAL_MS = 4_000;
/** After a device has announced itself, it counts as reachable for this long. */
export const COMPANION_REACHABLE_MS = 12_000;
/** The message by which another device announces itself is ignored if its time differs from this device's clock by more than this. */
export const COMPANION_CLOCK_SKEW_MS = 30_000;

/**
 * `timestamp` is the sender's clock. The receiver uses it to refuse old beacons and to work out
 * the latency.
 */
export type LanBeacon = {
  version: 'hv_lan_v1';
  accountDid: Did;
  deviceId: string;
  deviceName: string;
  platform: string;
  nonce: string;
  timestamp: number;
  signature: string;
};
/**
 * Goes out on the channel that all pages share, so each receiver compares `targetDeviceId` with
 * its own id.
 */
export type LanSignal = {
  type: string;
  sessionId: string;
  senderDeviceId: string;
  targetDeviceId: string;
  payload: string;
  timestamp: number;
  signature: string;
};
export type CompanionLanPacket =
  { type: 'COMPANION_LAN_BEACON'; beacon: LanBeacon } | { type: 'COMPANION_LAN_SIGNAL'; message: LanSignal };
export type DiscoveredCompanion = {
  deviceId: string;
  deviceName: string;
  platform: string;
  /**
   * Time of the last accepted beacon by this device's clock, not the sender's, so reachability
   * does not depend on the two clocks agreeing.
   */
  lastSeen: number;
  status: 'discovered';
  latencyMs: number;
  /**
   * Can only be true, because `ingestBeacon` refuses devices that are not on the trusted list
   * before it creates an entry.
   */
  isTrusted: true;
};
export type LanIngestResult = { accepted: true } | { accepted: false; reason: string };

type Port = Pick<BroadcastChannel, 'postMessage' | 'close' | 'onmessage'>;
type Deps = CompanionDeps & {
  revocationRegistry: Pick<RevocationRegistry, 'isDeviceRevoked'>;
  /**
   * Replaces the browser's `BroadcastChannel` if given.
   */
  openChannel?(name: string): Port;
};
type Options = { accountDid: Did; deviceId: string; deviceName?: string; platform?: string; sharedSecretKey?: string };

/**
 * Makes DIDs comparable: ` DID:Quor:A ` and `did:quor:a` count as the same account.
 */
const accountOf = (did: Did) => did.trim().toLowerCase();
const refused = (reason: string): LanIngestResult => ({ accepted: false, reason });

/**
 * Sends a signed beacon at intervals and keeps a list of the devices whose beacons pass the
 * checks. Packets from the channel reach `handleIncomingPacket`, which hands them to
 * `ingestBeacon` or `ingestSignal`. Both rely on the trusted list, so `setTrustedDevices` has to
 * be called before any other device is accepted. `start` and `stop` own the channel and the
 * timers.
 */
export class LocalCompanionDiscovery {
  private readonly own: Required<Options>;
  private trustedDeviceIds: ReadonlySet<string> = new Set();
  private readonly discoveredPeers = new Map<string, DiscoveredCompanion>();
  private readonly dataHandlers = new Set<(senderDeviceId: string, payload: string) => void>();
  private channel: Port | null = null;
  private timers: ReturnType<typeof setInterval>[] = [];

  constructor(
    private readonly deps: Deps,
    { accountDid, deviceId, deviceName = 'Local Companion', platform = 'desktop', sharedSecretKey }: Options,
  ) {
    // Devices accept each other's packets only if they hold the same key. Without a given key, a
    // random one is made, and packets signed by any other instance with its own random key are
    // refused.
    const secret = sharedSecretKey ?? deps.randomHex(32);
    this.own = { accountDid: accountOf(accountDid), deviceId, deviceName, platform, sharedSecretKey: secret };
  }

  /**
   * Replaces the whole list, so the caller passes every trusted device and not only the new ones.
   */
  setTrustedDevices(deviceIds: readonly string[]): void {
    this.trustedDeviceIds = new Set(deviceIds);
  }

  start(): void {
    // Ends an earlier run first. Otherwise a second call would leave the old timers running with
    // nothing left to clear them.
    this.stop();
    try {
      const open = this.deps.openChannel ?? ((name: string) => new BroadcastChannel(name));
      this.channel = open(COMPANION_LAN_CHANNEL);
      this.channel.onmessage = ({ data }: MessageEvent<CompanionLanPacket>) => this.handleIncomingPacket(data);
    } catch (error) {
      // The timers start all the same. `channel` stays null, so `post` does nothing.
      console.warn('[LocalCompanionDiscovery] BroadcastChannel not supported:', error);
    }
    // Announces the device at once, since the first interval only fires after four seconds.
    this.broadcastBeacon();
    this.timers = [
      setInterval(() => this.broadcastBeacon(), COMPANION_BEACON_INTERVAL_MS),
      setInterval(() => this.pruneStalePeers(), 2 * COMPANION_BEACON_INTERVAL_MS),
    ];
  }

  /**
   * Can be called repeatedly or before `start`. Forgets the devices found, but keeps the trusted
   * list and the data handlers for the next `start`.
   */
  stop(): void {
    for (const timer of this.timers) clearInterval(timer);
    this.timers = [];
    this.channel?.close();
    this.channel = null;
    this.discoveredPeers.clear();
  }

  broadcastBeacon(): LanBeacon {
    // Takes the secret key out, because the rest is spread into the beacon and sent. Any field
    // added to `Options` would be sent as well.
    const { sharedSecretKey: _, ...own } = this.own;
    const unsigned = {
      version: 'hv_lan_v1',
      ...own,
      nonce: this.deps.randomHex(6),
      timestamp: this.deps.now(),
    } as const;
    const beacon = { ...unsigned, signature: this.signBeacon(unsigned) };
    this.post({ type: 'COMPANION_LAN_BEACON', beacon });
    return beacon;
  }

  /**
   * Returns the message whether or not it was posted, so the result says nothing about delivery.
   * Each text gets a new `sessionId`.
   */
  sendDirectData(targetDeviceId: string, payload: string): LanSignal {
    const timestamp = this.deps.now();
    const sessionId = `lan_sess_${timestamp}_${this.deps.randomHex(4)}`;
    const unsigned = {
      type: 'LAN_DATA',
      sessionId,
      senderDeviceId: this.own.deviceId,
      targetDeviceId,
      payload,
      timestamp,
    };
    const message = { ...unsigned, signature: this.signSignal(unsigned) };
    this.post({ type: 'COMPANION_LAN_SIGNAL', message });
    return message;
  }

  ingestBeacon(beacon: LanBeacon): LanIngestResult {
    const { deviceId, deviceName, platform, timestamp } = beacon;
    const lastSeen = this.deps.now();
    // Another page with the same device id also receives this device's beacons, and must not list
    // itself as a peer.
    if (deviceId === this.own.deviceId) return refused('self_reflection');
    if (accountOf(beacon.accountDid) !== this.own.accountDid) return refused('account_mismatch');
    const doubt = this.doubtAbout(deviceId);
    if (doubt) return refused(doubt);
    // Applies in both directions: a beacon 31 seconds old or 31 seconds ahead is refused, while
    // exactly 30 seconds still passes.
    if (Math.abs(lastSeen - timestamp) > COMPANION_CLOCK_SKEW_MS) return refused('stale_timestamp');
    if (this.signBeacon(beacon) !== beacon.signature) return refused('invalid_signature');
    // The difference between two clocks, so it includes their skew. A beacon sent at 10,200 by a
    // fast clock and received at 10,000 gives 0 instead of -200.
    const latencyMs = Math.max(0, lastSeen - timestamp);
    const found = {
      deviceId,
      deviceName,
      platform,
      lastSeen,
      status: 'discovered',
      latencyMs,
      isTrusted: true,
    } as const;
    // Replaces the earlier entry of the device, which renews `lastSeen` and so keeps it reachable.
    this.discoveredPeers.set(deviceId, found);
    return { accepted: true };
  }

  ingestSignal(signal: LanSignal): LanIngestResult {
    if (signal.targetDeviceId !== this.own.deviceId) return refused('target_mismatch');
    const doubt = this.doubtAbout(signal.senderDeviceId);
    if (doubt) return refused(doubt);
    if (this.signSignal(signal) !== signal.signature) return refused('invalid_signature');
    // Handlers run before this method returns. A signed signal of another type is accepted too,
    // but reaches no handler.
    if (signal.type === 'LAN_DATA') for (const take of this.dataHandlers) take(signal.senderDeviceId, signal.payload);
    return { accepted: true };
  }

  /** Calls `take` for each text that another device sends. Returns a function that ends this subscription. */
  onDirectData(take: (senderDeviceId: string, payload: string) => void): () => void {
    // The set holds a function only once. Subscribing the same function twice calls it once per
    // text, and either returned function ends both subscriptions.
    this.dataHandlers.add(take);
    return () => void this.dataHandlers.delete(take);
  }

  handleIncomingPacket(packet: CompanionLanPacket): void {
    // The optional chaining is needed because a page can post anything on the channel, even null.
    // Packets of other shapes are dropped, and so are the reasons for refusal.
    if (packet?.type === 'COMPANION_LAN_BEACON' && packet.beacon) this.ingestBeacon(packet.beacon);
    if (packet?.type === 'COMPANION_LAN_SIGNAL' && packet.message) this.ingestSignal(packet.message);
  }

  /**
   * Runs every 8 seconds, while a device counts as reachable for 12. A silent device can therefore
   * stay listed for almost 20 seconds, so `isCompanionReachable` is the more exact answer.
   */
  pruneStalePeers(): void {
    for (const { deviceId } of this.getDiscoveredPeers())
      if (!this.isCompanionReachable(deviceId)) this.discoveredPeers.delete(deviceId);
  }

  getDiscoveredPeers = (): DiscoveredCompanion[] => [...this.discoveredPeers.values()];
  /**
   * An unknown device counts as last seen infinitely long ago, which makes it unreachable without
   * a separate check. Twelve seconds are three beacon intervals, so a single lost beacon does not
   * matter.
   */
  isCompanionReachable = (deviceId: string): boolean =>
    this.deps.now() - (this.discoveredPeers.get(deviceId)?.lastSeen ?? Number.NEGATIVE_INFINITY) <=
    COMPANION_REACHABLE_MS;

  private doubtAbout(deviceId: string): string | undefined {
    // Checked before the trusted list, so a revoked device is refused even if it is still on that
    // list.
    if (this.deps.revocationRegistry.isDeviceRevoked(deviceId)) return 'revoked_device';
    return this.trustedDeviceIds.has(deviceId) ? undefined : 'untrusted_device';
  }

  private post(packet: CompanionLanPacket) {
    try {
      this.channel?.postMessage(packet);
    } catch {
      // A beacon needs no retry, because the next one follows in a few seconds. Only tests send anything else.
    }
  }

  /**
   * Picks the fields by name, so a received beacon can be passed with its signature, which is left
   * out of the signed values. Sender and receiver have to use the same order, as a changed order
   * gives another signature.
   */
  private signBeacon = (beacon: Omit<LanBeacon, 'signature'>): string => {
    const { accountDid, deviceId, deviceName, platform, nonce, timestamp } = beacon;
    return signRecord([accountDid, deviceId, deviceName, platform, nonce, timestamp], this.own.sharedSecretKey);
  };
  private signSignal = (signal: Omit<LanSignal, 'signature'>): string => {
    const { type, sessionId, senderDeviceId, targetDeviceId, payload, timestamp } = signal;
    return signRecord([type, sessionId, senderDeviceId, targetDeviceId, payload, timestamp], this.own.sharedSecretKey);
  };
}
