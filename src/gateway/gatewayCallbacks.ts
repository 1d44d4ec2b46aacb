/** What the gateway client tells the app. Each is one function or none. */
import type { Did } from '../foundation/records';
import type { GroupCommit, GroupRefusal, GroupSyncResult, InboundDelivery, PeerPresence } from './wire';

/** The recipient was away; the gateway keeps the message. */
export type OfflineQueuedNotice = { recipientDid: Did; wakeId: string };
/** `dropped` older messages made room; `stored` says whether this one was kept. */
export type MailboxFullNotice = { recipientDid: Did; dropped: number; stored: boolean };

export type GatewayCallbacks = {
  /** In order, a few at a time: the next follows when one of the returned promises settles. */
  onIncomingMessage?(delivery: InboundDelivery): void | Promise<void>;
  onRttUpdate?(rttMs: number): void;
  onPeersUpdate?(onlineDids: Did[], presence: PeerPresence[]): void;
  onPeerOnline?(did: Did): void;
  onPeerOffline?(did: Did): void;
  /** Logged in; for a follower after each `connect`, and when the leader is back after `isReady` said no. */
  onAuthOk?(): void;
  /** The connection broke by itself. */
  onDisconnected?(): void;
  onGroupCommit?(commit: GroupCommit): void;
  onGroupSync?(result: GroupSyncResult): void;
  onGroupRefused?(refusal: GroupRefusal): void;
  onBundleStored?(did: Did): void;
  onBundleRejected?(reason: string): void;
  /** On how many devices the account is connected: when others come, and when this one stays alone, perhaps since `silentMs`. */
  onDevices?(count: number, silentMs?: number): void;
  onOfflineQueued?(notice: OfflineQueuedNotice): void;
  onMailboxFull?(notice: MailboxFullNotice): void;
  /** How many envelopes and fan-outs wait for the next login. */
  onPendingQueueChange?(count: number): void;
};
