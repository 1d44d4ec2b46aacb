/**
 * The page's one connection to the relay gateway: it logs in, sends, receives, reconnects, and is shared among the tabs of an
 * origin. Only the leading tab has a socket; the others send through it.
 *
 * What "sent" means. `sendEnvelope` and `sendFanout` answer true when the frame was written (or handed to the leading tab) and
 * false when it waits in memory for the next login; either way the client sends it, again if the connection broke. It is gone
 * only with the page. For what must survive that, keep a record, call `deliverEnvelope` or `deliverFanout`, and remove the record
 * once they answer true: then the gateway has it. False means that nothing was kept here: try the same envelope again later;
 * the gateway and the receivers drop repeats. Call them for many messages at once: they keep the order of the calls.
 *
 * What "saved" means. The gateway keeps every delivery until `confirmSaved` names its `delivery_id`, and sends the others again
 * after the next login. Name a delivery once its row is stored, or once it was dropped for good, repeats included.
 */
import type { AuthProof, Did, GroupId, PrekeyBundle, PresenceMode } from '../foundation/records';
import type { GroupCommit, GroupSyncResult, InboundDelivery, PeerPresence, RelayEnvelope } from './wire';

/** "direct": a socket and no other tabs. "leader": a socket that also serves the other tabs. "follower": no socket. */
export type GatewayRole = 'direct' | 'leader' | 'follower';
export type AuthSigner = (challenge: string, gatewayDid: string, ts: number) => Promise<AuthProof>;
/** The recipient was away; the gateway keeps the message. */
export type OfflineQueuedNotice = { recipientDid: Did; wakeId: string };
export type MailboxFullNotice = { recipientDid: Did; dropped: number; stored: boolean };

export declare class GatewayClient {
  constructor(url: string, role?: GatewayRole);

  readonly url: string;
  readonly role: GatewayRole;
  get isFollowerProxy(): boolean;

  // Role and connection
  enableLeaderProxy(): void;
  enableFollowerProxy(): void;
  promoteToLeader(): void;
  demoteToFollower(): void;
  setAuthSigner(signer: AuthSigner): void;
  connect(): void;
  /** Until `connect`, `resume` or `checkAndReconnect`. */
  disconnect(): void;
  /** For good: nothing revives this client. */
  dispose(): void;
  forceReconnect(): void;
  roamToGateway(wsUrl: string): void;
  checkAndReconnect(): void;
  resume(options?: { hard?: boolean }): void;
  getLastPongAt(): number;
  /** Logged in. Always true for a follower. */
  isReady(): boolean;
  waitForAuth(timeoutMs?: number): Promise<boolean>;

  // Sending
  sendEnvelope(envelope: RelayEnvelope): boolean;
  sendFanout(recipients: readonly Did[], envelope: RelayEnvelope): boolean;
  deliverEnvelope(envelope: RelayEnvelope): Promise<boolean>;
  deliverFanout(recipients: readonly Did[], envelope: RelayEnvelope): Promise<boolean>;
  /** False, and nothing is kept, while not logged in. */
  submitGroupCommit(groupId: GroupId, epoch: number, payloadHex: string): boolean;
  /** False, and nothing is kept, while not logged in. */
  syncGroupCommits(groupId: GroupId, afterSeq?: number): boolean;
  publishBundle(bundle: PrekeyBundle): void;
  /** Standard base64; resolves with the blob's content id, or fails with a text for the user. */
  putBlob(dataB64: string): Promise<string>;
  publishPresence(mode: PresenceMode, allow: readonly Did[]): void;
  requestOnlinePeers(): void;
  /** How many envelopes and fan-outs wait for the next login. */
  getPendingCount(): number;
  confirmSaved(deliveryIds: readonly string[]): void;

  // Receiving: each keeps one function, a later one replaces it.
  /** Handed over in order, a few at a time: the next follows when one of the returned promises settles. */
  onIncomingMessage(callback: (delivery: InboundDelivery) => void | Promise<void>): void;
  /** As if the gateway had sent it. */
  injectIncoming(delivery: InboundDelivery): void;
  onRttUpdate(callback: (rttMs: number) => void): void;
  onPeersUpdate(callback: (onlineDids: Did[], presence: PeerPresence[]) => void): void;
  onPeerOnline(callback: (did: Did) => void): void;
  onPeerOffline(callback: (did: Did) => void): void;
  /** Logged in; for a follower once after each `connect`. */
  onAuthOk(callback: () => void): void;
  /** The connection broke by itself. */
  onDisconnected(callback: () => void): void;
  onGroupCommit(callback: (commit: GroupCommit) => void): void;
  onGroupSync(callback: (result: GroupSyncResult) => void): void;
  onBundleStored(callback: (did: Did) => void): void;
  onBundleRejected(callback: (reason: string) => void): void;
  onOfflineQueued(callback: (notice: OfflineQueuedNotice) => void): void;
  onMailboxFull(callback: (notice: MailboxFullNotice) => void): void;
  onPendingQueueChange(callback: (count: number) => void): void;
}
