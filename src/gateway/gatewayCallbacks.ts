/** Events that the gateway client reports to the app. Each event has at most one callback. */
import type { Did } from '../foundation/records';
import type { GroupCommit, GroupRefusal, GroupSyncResult, InboundDelivery, PeerPresence } from './wire';

/** The recipient is offline, so the gateway has put the envelope into their mailbox. */
export type OfflineQueuedNotice = { recipientDid: Did; wakeId: string };
/**
 * The recipient's mailbox is full. `dropped`: how many older envelopes were deleted to make space. `stored`: whether the new envelope was
 * kept.
 */
export type MailboxFullNotice = { recipientDid: Did; dropped: number; stored: boolean };

export type GatewayCallbacks = {
  /** Called for each delivery in the order of arrival. The next call does not wait for the returned promise. */
  onIncomingMessage?(delivery: InboundDelivery): void | Promise<void>;
  onRttUpdate?(rttMs: number): void;
  onPeersUpdate?(onlineDids: Did[], presence: PeerPresence[]): void;
  onPeerOnline?(did: Did): void;
  onPeerOffline?(did: Did): void;
  /**
   * Called when the client has logged in. In a tab without its own connection, this is also called after each `connect`, and when the
   * leading tab has logged in again.
   */
  onAuthOk?(): void;
  /**
   * Called when the connection to the gateway was lost, could not be opened, or was closed by `setPaused`. Not called after `disconnect`,
   * or when the client itself replaces a dead connection.
   */
  onDisconnected?(): void;
  onGroupCommit?(commit: GroupCommit): void;
  onGroupSync?(result: GroupSyncResult): void;
  onGroupRefused?(refusal: GroupRefusal): void;
  onBundleStored?(did: Did): void;
  onBundleRejected?(reason: string): void;
  /**
   * On how many devices the account is connected. Called when another device connects or disconnects. `silentMs`: how long ago the last
   * other device was heard, if it disappeared without closing its connection.
   */
  onDevices?(count: number, silentMs?: number): void;
  onOfflineQueued?(notice: OfflineQueuedNotice): void;
  onMailboxFull?(notice: MailboxFullNotice): void;
  /** How many envelopes wait until the client has logged in. */
  onPendingQueueChange?(count: number): void;
};
