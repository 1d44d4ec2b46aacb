/**
 * The page's connection to the gateway. All tabs of a browser share one: only the leading tab has a WebSocket, and the other tabs send
 * through it.
 *
 * Sending: `sendEnvelope` and `sendFanout` keep an envelope in memory until the gateway has it, also across reconnects. They return false
 * if the envelope waits for the next login. If an envelope must survive when the page closes, the caller stores it and uses
 * `sendEnvelopeAndWait` or `sendFanoutAndWait`. If the connection breaks before the gateway has the envelope, they wait until the client
 * has reconnected. They return the time at which the gateway accepted the envelope, or true if that time is unknown, and the caller can
 * delete the stored copy. If they return false, for example because the client is not logged in, send the same envelope again later. This
 * does no harm, because the gateway and the receivers drop duplicates. Envelopes are sent in the order in which these functions are called,
 * so there is no need to wait for one before sending the next.
 *
 * Receiving: the gateway keeps each delivery until `confirmSaved` is called with its `delivery_id`, and sends all others again after the
 * next login. Confirm a delivery when it is stored, or when it is dropped for good, for example because it is a duplicate.
 */
import { ErrorForUser } from '../foundation/ErrorForUser';
import type { Did, GroupId, PrekeyBundle, PresenceMode } from '../foundation/records';
import {
  type Accepted,
  type ConnectionRequest,
  frameOf,
  type ImmediateRequest,
  type MeetSignal,
  type ReliableRequest,
} from './connectionRequest';
import type { AuthSigner } from './GatewayEventParser';
import type { GatewayPool } from './GatewayPool';
import {
  createGatewayProxyCoordinator,
  type GatewayAnswer,
  type GatewayRole,
  LEADING_TAB_NOT_LOGGED_IN_ERROR,
} from './GatewayProxyCoordinator';
import type { GatewayCallbacks } from './gatewayCallbacks';
import { createGatewayConnection } from './gatewayConnection';
import { browserPorts, type GatewayPorts } from './gatewayPorts';
import type { InboundDelivery, RelayEnvelope } from './wire';

export type { AuthSigner } from './GatewayEventParser';
export type { GatewayRole } from './GatewayProxyCoordinator';
export type { GatewayCallbacks, MailboxFullNotice, OfflineQueuedNotice } from './gatewayCallbacks';

const DEFAULT_MAX_WAIT_FOR_GATEWAY_LOGIN_MS = 4_000;

const METHOD_NAME_BY_REQUEST: Record<ConnectionRequest['kind'], string> = {
  relay: 'sendEnvelope',
  fanout: 'sendFanout',
  publish_bundle: 'publishBundle',
  group_commit: 'submitGroupCommit',
  group_sync: 'syncGroupCommits',
  put_blob: 'putBlob',
  saved: 'confirmSaved',
  withdraw: 'withdraw',
  meet: 'joinMeeting',
};

const acceptedBy = (answer: GatewayAnswer | null): Accepted => answer?.sent === true && (answer.takenAt ?? true);

export class GatewayClient {
  private readonly callbacks: GatewayCallbacks = {};
  private readonly connection;
  private readonly proxy;
  private currentRole: GatewayRole = 'direct';
  /** Whether `connect` was called. Only used while this tab has no connection of its own and uses that of the leading tab. */
  private hasJoined = false;
  private isDisposed = false;
  private readonly meetings = new Set<(signal: MeetSignal) => void>();

  /** Creates the gateway client without connecting it. */
  constructor(url: string, role: GatewayRole = 'direct', ports: GatewayPorts = browserPorts) {
    this.connection = createGatewayConnection(
      url,
      ports,
      this.callbacks,
      () => this.proxy.announceLogin(),
      (signal) => {
        this.hearMeet(signal);
        // Data from another device may be meant for any tab, so pass it on to the other tabs.
        this.proxy.shareMeet(signal);
      },
    );
    this.proxy = createGatewayProxyCoordinator({
      ports,
      role: () => this.currentRole,
      isReady: () => this.connection.isReady(),
      onLeaderReady: () => this.callbacks.onAuthOk?.(),
      onMeet: (signal) => this.hearMeet(signal),
      handleRequest: (request) => this.handleRequest(request),
    });
    this.setRole(role);
  }

  /** The address of the current gateway. Changes when the client switches to another one. */
  get url(): string {
    return this.connection.getUrl();
  }

  get role(): GatewayRole {
    return this.currentRole;
  }

  get isFollowerProxy(): boolean {
    return this.currentRole === 'follower';
  }

  enableLeaderProxy(): void {
    this.setRole('leader');
  }

  enableFollowerProxy(): void {
    this.setRole('follower');
  }

  promoteToLeader(): void {
    if (this.currentRole !== 'leader') this.setRole('leader');
    this.connection.connect();
  }

  /** Gives up the connection, because another tab takes the lead. That tab gets all unsent envelopes. Running uploads fail. */
  demoteToFollower(): void {
    const { pending, savedIds } = this.connection.retire();
    this.setRole('follower');
    this.hasJoined = true;
    for (const { request, onResult } of pending)
      void this.forward(request).then((answer) => onResult?.(acceptedBy(answer)));
    this.confirmSaved(savedIds);
  }

  setAuthSigner(signer: AuthSigner): void {
    this.connection.setAuthSigner(signer);
  }

  connect(): void {
    if (!this.isFollowerProxy) this.connection.connect();
    else if (!this.isDisposed) {
      this.hasJoined = true;
      queueMicrotask(() => this.callbacks.onAuthOk?.());
    }
  }

  /** Disconnects from the gateway until another method, such as `connect` or `resume`, connects again. */
  disconnect(): void {
    this.hasJoined = false;
    this.connection.disconnect();
    this.proxy.clearPending();
  }

  /**
   * With true, closes the connection and prevents every attempt to open a new one. With false, allows connections again. Call this in every
   * tab.
   */
  setPaused(isResting: boolean): void {
    if (this.connection.rest(isResting) && !isResting && !this.isFollowerProxy) this.connection.connect();
  }

  /** Closes the client for good. It cannot connect again. */
  dispose(): void {
    this.isDisposed = true;
    this.hasJoined = false;
    this.proxy.dispose();
    this.connection.dispose();
  }

  forceReconnect(): void {
    if (!this.isFollowerProxy) this.connection.forceReconnect();
  }

  roamToGateway(wsUrl: string): void {
    if (!this.isFollowerProxy) this.connection.roamToGateway(wsUrl);
  }

  /** If the connection is dead, replaces it. Otherwise sends a heartbeat; the gateway's answer updates `getLastPongAt`. */
  checkAndReconnect(): void {
    if (!this.isFollowerProxy) this.connection.reconnect.checkAndReconnect();
  }

  /**
   * Call this when the app wakes up or the device is online again. If the gateway was silent for too long, replaces the connection. With
   * `hard`, it does so after a shorter silence.
   */
  resume(options?: { hard?: boolean }): void {
    if (!this.isFollowerProxy) this.connection.reconnect.resume(options);
  }

  getLastPongAt(): number {
    return this.connection.reconnect.getLastPongAt();
  }

  getGatewayPool(): GatewayPool {
    return this.connection.pool;
  }

  /** Whether the client is logged in. A tab without its own connection assumes that the leading tab is, until that tab says otherwise. */
  isReady(): boolean {
    return this.isFollowerProxy ? this.hasJoined && this.proxy.isLeaderReady() : this.connection.isReady();
  }

  waitForAuth(timeoutMs = DEFAULT_MAX_WAIT_FOR_GATEWAY_LOGIN_MS): Promise<boolean> {
    return this.isFollowerProxy ? Promise.resolve(this.isReady()) : this.connection.waitForAuth(timeoutMs);
  }

  sendEnvelope(envelope: RelayEnvelope): boolean {
    return this.sendReliably({ kind: 'relay', envelope });
  }

  sendFanout(recipients: readonly Did[], envelope: RelayEnvelope): boolean {
    return this.sendReliably({ kind: 'fanout', recipients, envelope });
  }

  publishBundle(bundle: PrekeyBundle): void {
    this.sendReliably({ kind: 'publish_bundle', bundle });
  }

  sendEnvelopeAndWait(envelope: RelayEnvelope): Promise<Accepted> {
    return this.sendAndWait({ kind: 'relay', envelope, recorded: true });
  }

  sendFanoutAndWait(recipients: readonly Did[], envelope: RelayEnvelope): Promise<Accepted> {
    return this.sendAndWait({ kind: 'fanout', recipients, envelope, recorded: true });
  }

  /**
   * Sends a change of a group to the gateway. Returns false while the client is not logged in; then the caller has to
   * send the change again later.
   */
  submitGroupCommit(groupId: GroupId, epoch: number, payloadHex: string): boolean {
    return this.sendNow({ kind: 'group_commit', groupId, epoch, payloadHex });
  }

  /**
   * Requests the commits of a group that follow the commit with the number `afterSeq`. Returns false while the client is not logged in.
   * With `isShort`, the gateway answers with fewer commits, so that messages get through on a slow connection.
   */
  syncGroupCommits(groupId: GroupId, afterSeq = 0, isShort?: boolean): boolean {
    return this.sendNow({ kind: 'group_sync', groupId, afterSeq, isShort });
  }

  /**
   * Exchanges data with other devices that know the same secret id of 64 hex digits. The gateway does not store the data: it is lost if no
   * other device is listening, or if this device is not logged in. So send it again until another device answers.
   */
  joinMeeting(id: string, hear: (data: string) => void): { send(data: string): void; leave(): void } {
    const listener = (signal: MeetSignal) => signal.meeting === id && hear(signal.data);
    this.meetings.add(listener);
    return {
      send: (data) => void this.sendNow({ kind: 'meet', meeting: id, data }),
      leave: () => void this.meetings.delete(listener),
    };
  }

  /** Uploads data in standard base64. Resolves with the id of the stored data, or rejects with a text for the user. */
  async putBlob(dataB64: string): Promise<string> {
    // If the client is logged in, begin the upload without waiting for anything, because this tab could lose its
    // connection in the meantime.
    const isReady = this.isReady() || (await this.waitForAuth());
    if (!this.isFollowerProxy) {
      if (isReady) return this.connection.upload(dataB64);
      throw new ErrorForUser('gatewayErr.offline');
    }
    const { ok, cid, error } = await this.proxy.postProxy({ kind: 'put_blob', dataB64 });
    if (!ok || !cid) throw new Error(error || 'blob proxy failed');
    return cid;
  }

  /**
   * Tells the gateway who may see the user's presence. Does nothing in a tab without its own connection, because the leading tab tells the
   * gateway for all tabs.
   */
  publishPresence(mode: PresenceMode, allow: readonly Did[], friends: readonly Did[]): void {
    this.connection.sendWhenReady({ action: 'Presence', data: { mode, allow: [...allow], friends: [...friends] } });
  }

  requestOnlinePeers(): void {
    this.connection.requestOnlinePeers();
  }

  /** How many envelopes wait until the client has logged in. An envelope to several people counts once. */
  getPendingCount(): number {
    return this.connection.getPendingCount();
  }

  confirmSaved(deliveryIds: readonly string[]): void {
    if (!this.isFollowerProxy) this.connection.confirmSaved(deliveryIds);
    else if (deliveryIds.length) void this.forward({ kind: 'saved', deliveryIds });
  }

  /**
   * Takes back the envelopes of messages that the user has deleted. If the connection breaks before the gateway has these envelopes, they
   * are not sent again.
   */
  withdraw(envelopeIds: readonly string[]): void {
    this.connection.withdraw(envelopeIds);
    if (!this.isFollowerProxy) return;
    this.proxy.withdraw(envelopeIds);
    void this.forward({ kind: 'withdraw', envelopeIds });
  }

  /** Handles a delivery that came with a push or over a direct connection, as if it came over the connection to the gateway. */
  injectIncoming(delivery: InboundDelivery): void {
    void this.callbacks.onIncomingMessage?.(delivery);
  }

  // Each of these functions sets the callback for one event. A second call replaces the first callback.
  readonly onIncomingMessage = this.keep('onIncomingMessage');
  readonly onRttUpdate = this.keep('onRttUpdate');
  readonly onPeersUpdate = this.keep('onPeersUpdate');
  readonly onPeerOnline = this.keep('onPeerOnline');
  readonly onPeerOffline = this.keep('onPeerOffline');
  readonly onAuthOk = this.keep('onAuthOk');
  readonly onDisconnected = this.keep('onDisconnected');
  readonly onGroupCommit = this.keep('onGroupCommit');
  readonly onGroupSync = this.keep('onGroupSync');
  readonly onGroupRefused = this.keep('onGroupRefused');
  readonly onBundleStored = this.keep('onBundleStored');
  readonly onBundleRejected = this.keep('onBundleRejected');
  readonly onDevices = this.keep('onDevices');
  readonly onOfflineQueued = this.keep('onOfflineQueued');
  readonly onMailboxFull = this.keep('onMailboxFull');
  readonly onPendingQueueChange = this.keep('onPendingQueueChange');

  private keep<K extends keyof GatewayCallbacks>(name: K) {
    return (callback: NonNullable<GatewayCallbacks[K]>): void => {
      this.callbacks[name] = callback;
    };
  }

  private hearMeet(signal: MeetSignal) {
    for (const hear of [...this.meetings]) hear(signal);
  }

  private setRole(role: GatewayRole) {
    if (this.isDisposed) return;
    this.currentRole = role;
    this.proxy.ensureProxyBc();
    if (role === 'leader') this.proxy.takeLead();
  }

  private sendReliably(request: ReliableRequest): boolean {
    if (!this.isFollowerProxy) return this.connection.sendOrQueue({ request });
    void this.forward(request);
    return true;
  }

  private sendNow(request: ImmediateRequest): boolean {
    if (!this.isFollowerProxy) return this.connection.sendWhenReady(frameOf(request));
    void this.forward(request);
    return true;
  }

  private async sendAndWait(request: ReliableRequest): Promise<Accepted> {
    const answer = this.isFollowerProxy ? await this.forward(request) : await this.handleRequest(request);
    return acceptedBy(answer);
  }

  /** Passes a request to the leading tab. Errors are only logged. */
  private async forward(request: ConnectionRequest): Promise<GatewayAnswer | null> {
    const failed = (why: unknown) =>
      console.warn(`[GatewayClient] proxy ${METHOD_NAME_BY_REQUEST[request.kind]} failed`, why);
    try {
      const answer = await this.proxy.postProxy(request);
      if (!answer.ok) failed(answer.error);
      return answer;
    } catch (error) {
      failed(error);
      return null;
    }
  }

  /** Handles a request of this tab, or of another one, with this tab's own connection. */
  private async handleRequest(request: ConnectionRequest): Promise<GatewayAnswer> {
    switch (request.kind) {
      case 'relay':
      case 'fanout':
      case 'publish_bundle': {
        const accepted = await new Promise<Accepted>((onResult) => this.connection.sendOrQueue({ request, onResult }));
        if (accepted) return { ok: true, sent: true, takenAt: accepted === true ? undefined : accepted };
        return { ok: false, error: this.connection.isReady() ? 'refused' : LEADING_TAB_NOT_LOGGED_IN_ERROR };
      }
      case 'group_commit':
      case 'group_sync':
      case 'meet':
        this.connection.sendWhenReady(frameOf(request));
        return { ok: true };
      case 'put_blob':
        try {
          return { ok: true, cid: await this.connection.upload(request.dataB64) };
        } catch (error) {
          // Return the reason to the tab that asked for the upload, so that it can tell a refused file from a lost
          // connection.
          if (this.connection.isReady()) throw error;
          return { ok: false, error: LEADING_TAB_NOT_LOGGED_IN_ERROR };
        }
      case 'saved':
        this.connection.confirmSaved(request.deliveryIds);
        return { ok: true };
      case 'withdraw':
        this.connection.withdraw(request.envelopeIds);
        return { ok: true };
      default:
        return { ok: false, error: 'unknown_kind' };
    }
  }
}
