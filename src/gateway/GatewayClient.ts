/**
 * The page's one connection to the relay gateway: it logs in, sends, receives, reconnects, and is shared among the tabs of an
 * origin. Only the leading tab has a socket; the others send through it.
 *
 * What "sent" means. `sendEnvelope` and `sendFanout` answer true when the frame was written (or handed to the leading tab) and
 * false when it waits in memory for the next login; either way the client sends it, again if the connection broke. It is gone
 * only with the page. For what must survive that, keep a record, call `deliverEnvelope` or `deliverFanout`, and remove the record
 * once they answer with the time at which the gateway took it, or true, where that is not known. False means that nothing was kept
 * here: try the same envelope again later; the gateway and the receivers drop repeats. The answer waits while a broken
 * connection is replaced. Call them for many messages at once: they keep the order of the calls.
 *
 * What "saved" means. The gateway keeps every delivery until `confirmSaved` names its `delivery_id`, and sends the others again
 * after the next login. Name a delivery once its row is stored, or once it was dropped for good, repeats included.
 */
import { ErrorForUser } from '../foundation/ErrorForUser';
import type { Did, GroupId, PrekeyBundle, PresenceMode } from '../foundation/records';
import {
  type Accepted,
  type ConnectionRequest,
  frameOf,
  type MailRequest,
  type MeetSignal,
  type PromptRequest,
} from './connectionRequest';
import type { AuthSigner } from './GatewayEventParser';
import type { GatewayPool } from './GatewayPool';
import {
  createGatewayProxyCoordinator,
  type GatewayAnswer,
  type GatewayRole,
  NOT_READY,
} from './GatewayProxyCoordinator';
import type { GatewayCallbacks } from './gatewayCallbacks';
import { createGatewayConnection } from './gatewayConnection';
import { browserPorts, type GatewayPorts } from './gatewayPorts';
import type { InboundDelivery, RelayEnvelope } from './wire';

export type { AuthSigner } from './GatewayEventParser';
export type { GatewayRole } from './GatewayProxyCoordinator';
export type { GatewayCallbacks, MailboxFullNotice, OfflineQueuedNotice } from './gatewayCallbacks';

const AUTH_WAIT_MS = 4_000;

const OPERATION: Record<ConnectionRequest['kind'], string> = {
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
  /** A follower counts as connected from `connect` on. */
  private hasJoined = false;
  private isDisposed = false;
  private readonly meetings = new Set<(signal: MeetSignal) => void>();

  /** Opens no socket. */
  constructor(url: string, role: GatewayRole = 'direct', ports: GatewayPorts = browserPorts) {
    this.connection = createGatewayConnection(
      url,
      ports,
      this.callbacks,
      () => this.proxy.announceLogin(),
      (signal) => {
        this.hearMeet(signal);
        // Whichever tab waits for it.
        this.proxy.shareMeet(signal);
      },
    );
    this.proxy = createGatewayProxyCoordinator({
      ports,
      role: () => this.currentRole,
      isReady: () => this.connection.isReady(),
      onLeaderReady: () => this.callbacks.onAuthOk?.(),
      onMeet: (signal) => this.hearMeet(signal),
      serve: (request) => this.serve(request),
    });
    this.setRole(role);
  }

  /** Changes when the client roams to another gateway. */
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

  /** What still waits goes to the new leader; uploads fail. */
  demoteToFollower(): void {
    const { mail, savedIds } = this.connection.retire();
    this.setRole('follower');
    this.hasJoined = true;
    for (const { request, settle } of mail) void this.forward(request).then((answer) => settle?.(acceptedBy(answer)));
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

  /** Until `connect`, `resume`, `checkAndReconnect` or `promoteToLeader`. */
  disconnect(): void {
    this.hasJoined = false;
    this.connection.disconnect();
    this.proxy.clearPending();
  }

  /** Opens no connection until it is told so again, whatever happens meanwhile. To be said in every tab. */
  rest(isResting: boolean): void {
    if (this.connection.rest(isResting) && !isResting && !this.isFollowerProxy) this.connection.connect();
  }

  /** Ends it for good: nothing revives this client. */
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

  /** Replaces a dead connection; asks a live one for an answer, which `getLastPongAt` then shows. */
  checkAndReconnect(): void {
    if (!this.isFollowerProxy) this.connection.reconnect.checkAndReconnect();
  }

  /** The app woke up or is back online. `hard` puts up with less silence. */
  resume(options?: { hard?: boolean }): void {
    if (!this.isFollowerProxy) this.connection.reconnect.resume(options);
  }

  getLastPongAt(): number {
    return this.connection.reconnect.getLastPongAt();
  }

  getGatewayPool(): GatewayPool {
    return this.connection.pool;
  }

  /** Logged in. A follower sends through the leader, so it is until it hears that the leader is not. */
  isReady(): boolean {
    return this.isFollowerProxy ? this.hasJoined && this.proxy.isLeaderReady() : this.connection.isReady();
  }

  waitForAuth(timeoutMs = AUTH_WAIT_MS): Promise<boolean> {
    return this.isFollowerProxy ? Promise.resolve(this.isReady()) : this.connection.waitForAuth(timeoutMs);
  }

  sendEnvelope(envelope: RelayEnvelope): boolean {
    return this.sendMail({ kind: 'relay', envelope });
  }

  sendFanout(recipients: readonly Did[], envelope: RelayEnvelope): boolean {
    return this.sendMail({ kind: 'fanout', recipients, envelope });
  }

  publishBundle(bundle: PrekeyBundle): void {
    this.sendMail({ kind: 'publish_bundle', bundle });
  }

  deliverEnvelope(envelope: RelayEnvelope): Promise<Accepted> {
    return this.deliver({ kind: 'relay', envelope, recorded: true });
  }

  deliverFanout(recipients: readonly Did[], envelope: RelayEnvelope): Promise<Accepted> {
    return this.deliver({ kind: 'fanout', recipients, envelope, recorded: true });
  }

  /** False, and nothing is kept, while not logged in. */
  submitGroupCommit(groupId: GroupId, epoch: number, payloadHex: string): boolean {
    return this.sendNow({ kind: 'group_commit', groupId, epoch, payloadHex });
  }

  /** False, and nothing is kept, while not logged in. `isShort`: see `GroupSync`. */
  syncGroupCommits(groupId: GroupId, afterSeq = 0, isShort?: boolean): boolean {
    return this.sendNow({ kind: 'group_sync', groupId, afterSeq, isShort });
  }

  /**
   * Hears what other devices send under the same id: 64 hex digits that only they know. What is sent while nobody is there, or
   * nobody is logged in, is lost: say it again until there is an answer.
   */
  joinMeeting(id: string, hear: (data: string) => void): { send(data: string): void; leave(): void } {
    const listener = (signal: MeetSignal) => signal.meeting === id && hear(signal.data);
    this.meetings.add(listener);
    return {
      send: (data) => void this.sendNow({ kind: 'meet', meeting: id, data }),
      leave: () => void this.meetings.delete(listener),
    };
  }

  /** Standard base64; resolves with the blob's content id, or fails with a text for the user. */
  async putBlob(dataB64: string): Promise<string> {
    // At once when it can be: while this waits, the tab may get another role.
    const isReady = this.isReady() || (await this.waitForAuth());
    if (!this.isFollowerProxy) {
      if (isReady) return this.connection.upload(dataB64);
      throw new ErrorForUser('gatewayErr.offline');
    }
    const { ok, cid, error } = await this.proxy.postProxy({ kind: 'put_blob', dataB64 });
    if (!ok || !cid) throw new Error(error || 'blob proxy failed');
    return cid;
  }

  /** The leading tab speaks for all: nothing happens in a follower. */
  publishPresence(mode: PresenceMode, allow: readonly Did[], friends: readonly Did[]): void {
    this.connection.sendWhenReady({ action: 'Presence', data: { mode, allow: [...allow], friends: [...friends] } });
  }

  requestOnlinePeers(): void {
    this.connection.requestOnlinePeers();
  }

  /** How many envelopes and fan-outs wait for the next login. */
  getPendingCount(): number {
    return this.connection.getPendingCount();
  }

  confirmSaved(deliveryIds: readonly string[]): void {
    if (!this.isFollowerProxy) this.connection.confirmSaved(deliveryIds);
    else if (deliveryIds.length) void this.forward({ kind: 'saved', deliveryIds });
  }

  /** Their sender has taken them back: if the connection breaks before the gateway has them, the next one does not carry them. */
  withdraw(envelopeIds: readonly string[]): void {
    this.connection.withdraw(envelopeIds);
    if (!this.isFollowerProxy) return;
    this.proxy.withdraw(envelopeIds);
    void this.forward({ kind: 'withdraw', envelopeIds });
  }

  /** As if the gateway had sent it. */
  injectIncoming(delivery: InboundDelivery): void {
    void this.callbacks.onIncomingMessage?.(delivery);
  }

  // Each keeps one function; a later one replaces it.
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

  private sendMail(request: MailRequest): boolean {
    if (!this.isFollowerProxy) return this.connection.hand({ request });
    void this.forward(request);
    return true;
  }

  private sendNow(request: PromptRequest): boolean {
    if (!this.isFollowerProxy) return this.connection.sendWhenReady(frameOf(request));
    void this.forward(request);
    return true;
  }

  private async deliver(request: MailRequest): Promise<Accepted> {
    const answer = this.isFollowerProxy ? await this.forward(request) : await this.serve(request);
    return acceptedBy(answer);
  }

  /** Hands a request to the leading tab; what went wrong is only logged. */
  private async forward(request: ConnectionRequest): Promise<GatewayAnswer | null> {
    const failed = (why: unknown) => console.warn(`[GatewayClient] proxy ${OPERATION[request.kind]} failed`, why);
    try {
      const answer = await this.proxy.postProxy(request);
      if (!answer.ok) failed(answer.error);
      return answer;
    } catch (error) {
      failed(error);
      return null;
    }
  }

  /** Does with this tab's own connection what this tab or another asks for. */
  private async serve(request: ConnectionRequest): Promise<GatewayAnswer> {
    switch (request.kind) {
      case 'relay':
      case 'fanout':
      case 'publish_bundle': {
        const accepted = await new Promise<Accepted>((settle) => this.connection.hand({ request, settle }));
        if (accepted) return { ok: true, sent: true, takenAt: accepted === true ? undefined : accepted };
        return { ok: false, error: this.connection.isReady() ? 'refused' : NOT_READY };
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
          // The asking tab has to know whether the file was refused or the line was lost.
          if (this.connection.isReady()) throw error;
          return { ok: false, error: NOT_READY };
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
