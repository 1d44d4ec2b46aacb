/**
 * Pairs two pages of one browser. Both show six digits, which are computed from a random value of each page. After the user has confirmed
 * on both pages that the digits are the same, each page lists the other one as a device. Messages from a third page are ignored.
 */
import type { CompanionDeps, PairedDevice } from './companionDeps';
import {
  inviteOf,
  newSessionId,
  type OpenPort,
  type PairingInvite,
  type PairingMessage,
  type PairingPort,
  readPairingMessage,
} from './pairingMessages';
import { sasCodeOf } from './sasCode';

/**
 * Goes into the digits on both pages. Pages that use different values here would show different
 * digits for the same keys.
 */
const PROTOCOL_NAME_IN_HASH_THAT_GIVES_SIMULATED_PAIRING_CODE = 'halvex/pairing-channel/1';

export type PairingRole = 'initiator' | 'responder';
/**
 * A "yes" moves a pairing to sas_confirmed_local on the page where it was given and to
 * sas_confirmed_remote on the other. The second "yes" leads both through authorized to completed.
 */
export type PairingStatus =
  | 'idle'
  | 'waiting_peer'
  | 'sas_ready'
  | 'sas_confirmed_local'
  | 'sas_confirmed_remote'
  | 'authorized'
  | 'completed'
  | 'rejected';
export type PairingPeerInfo = { deviceId: string; deviceName: string; pubKey: string };

export type PairingCallbacks = {
  onStatusChange?(status: PairingStatus): void;
  onSasReady?(code: string, peer: PairingPeerInfo): void;
  onRemoteConfirmed?(): void;
  onPairingComplete?(device: PairedDevice): void;
  onError?(error: Error): void;
};

export type PairingDeps = CompanionDeps & { openPort: OpenPort };

type Options = {
  role: PairingRole;
  deviceId: string;
  deviceName: string;
  sessionId?: string;
  callbacks?: PairingCallbacks;
};

export class PairingChannel {
  private readonly localPubKey: string;
  private readonly callbacks: PairingCallbacks;
  private sessionId: string;
  /**
   * Without an invite there is no time limit. createInvite and joinWithInvite replace this with
   * the invite's own limit.
   */
  private expiresAt = Number.POSITIVE_INFINITY;
  private peer: PairingPeerInfo | null = null;
  private sasCode: string | null = null;
  private status: PairingStatus = 'idle';
  private port: PairingPort | null = null;
  private isDestroyed = false;

  constructor(
    private readonly deps: PairingDeps,
    private readonly options: Options,
  ) {
    // A random value rather than half of a key pair. It feeds the digits and, together with the
    // device id, identifies this page to its peer.
    this.localPubKey = deps.randomHex(16);
    this.callbacks = options.callbacks ?? {};
    this.sessionId = options.sessionId ?? newSessionId(deps.now());
  }

  /**
   * The order of the keys does not matter, which is needed because each page passes its own key
   * first.
   */
  static computeSasCode = (keyA: string, keyB: string): string =>
    sasCodeOf(PROTOCOL_NAME_IN_HASH_THAT_GIVES_SIMULATED_PAIRING_CODE, keyA, keyB);

  getSessionId = () => this.sessionId;
  getStatus = () => this.status;
  getSasCode = () => this.sasCode;
  getLocalPubKey = () => this.localPubKey;
  getRemoteDeviceInfo = () => this.peer;

  createInvite(): PairingInvite {
    if (this.options.role !== 'initiator') throw new Error('Only initiator can create a pairing invite');
    const { sessionId, localPubKey: ephemeralPubKey, deps } = this;
    const invite = inviteOf({ ...this.options, sessionId, ephemeralPubKey }, deps.now());
    this.expiresAt = invite.expiresAt;
    return invite;
  }

  start(): void {
    if (this.isDestroyed) return;
    this.setStatus('waiting_peer');
    // A second start keeps the open port. The listener is set before anything is sent, since a
    // port may deliver the reply while post is still running.
    this.port ??= this.deps.openPort(this.sessionId);
    this.port.onMessage((message) => {
      const read = readPairingMessage(message);
      if (read) this.handleInboundEnvelope(read);
    });
    // The initiator does not know its peer yet and calls out. A responder that has read an invite
    // knows it already and introduces itself with the answer.
    if (this.options.role === 'initiator') this.send('PAIR_HELLO');
    else if (this.peer) this.send('PAIR_HELLO_ACK');
  }

  joinWithInvite(invite: PairingInvite): void {
    // The session must be set before start, which opens the port for it. Meeting the initiator
    // first lets start send the answer, but also means that waiting_peer follows sas_ready here.
    // That is why confirmSas looks at the peer and not at sas_ready.
    this.sessionId = invite.sessionId;
    this.expiresAt = invite.expiresAt;
    this.meet({
      deviceId: invite.initiatorDeviceId,
      deviceName: invite.initiatorDeviceName,
      pubKey: invite.ephemeralPubKey,
    });
    this.start();
  }

  /** Call this when the user has said whether both pages show the same digits. A "yes" is ignored until another page has joined. */
  confirmSas(accepted: boolean): void {
    if (!accepted) {
      this.setStatus('rejected');
      // Sent before destroy, which drops the port. Afterwards send does nothing.
      this.send('PAIR_SAS_REJECTED');
      this.destroy();
    } else if (this.status === 'sas_confirmed_remote') {
      // The peer has confirmed already and waits in sas_confirmed_local, so this message lets it
      // finish while this page finishes by itself.
      this.send('PAIR_SAS_CONFIRMED');
      this.finalizeAuthorization();
    } else if (this.peer && !this.isOver()) {
      this.setStatus('sas_confirmed_local');
      this.send('PAIR_SAS_CONFIRMED');
    }
  }

  handleInboundEnvelope(message: PairingMessage): void {
    const { type, sessionId, senderDeviceId: deviceId, senderDeviceName, ephemeralPubKey: pubKey } = message;
    // Drops messages of other sessions and those that carry this page's own device id.
    if (this.isDestroyed || sessionId !== this.sessionId || deviceId === this.options.deviceId) return;
    if (type === 'PAIR_HELLO' || type === 'PAIR_HELLO_ACK') {
      // The first page to introduce itself in time becomes the peer, and later ones cannot replace
      // it. A message at exactly expiresAt still counts.
      if (!this.peer && this.deps.now() <= this.expiresAt)
        this.meet({ deviceId, deviceName: senderDeviceName || 'Companion Device', pubKey });
      // Only a hello is answered, never an answer, or two pages would reply to each other forever.
      if (type === 'PAIR_HELLO' && this.isPeer(message)) this.send('PAIR_HELLO_ACK');
      return;
    }
    if (!this.isPeer(message)) return;
    const isSameCode = message.sasCode === this.sasCode;
    // Confirmations count only with this page's digits. Once the pairing is over they are ignored,
    // so a repeated one does not report the device twice.
    if (type === 'PAIR_SAS_CONFIRMED' && isSameCode && !this.isOver()) {
      this.callbacks.onRemoteConfirmed?.();
      if (this.status === 'sas_confirmed_local') this.finalizeAuthorization();
      else this.setStatus('sas_confirmed_remote');
    }
    if (type === 'PAIR_AUTH_TICKET') {
      this.send('PAIR_COMPLETE');
      // Completes the pairing from the ticket if the peer's confirmation has not already done so.
      if (isSameCode && this.status === 'sas_confirmed_local') this.finalizeAuthorization();
    }
    if (type === 'PAIR_COMPLETE' && this.status === 'authorized') this.setStatus('completed');
    if (type === 'PAIR_SAS_REJECTED' || type === 'PAIR_CANCEL') {
      this.setStatus('rejected');
      if (type === 'PAIR_SAS_REJECTED') this.callbacks.onError?.(new Error('Peer rejected SAS confirmation code'));
      this.destroy();
    }
  }

  destroy(): void {
    this.isDestroyed = true;
    this.port?.close();
    this.port = null;
  }

  private readonly isOver = () => this.status === 'authorized' || this.status === 'completed';

  /**
   * Both values must match. The device id alone is not enough, because another page could know it.
   */
  private isPeer({ senderDeviceId, ephemeralPubKey }: PairingMessage): boolean {
    return this.peer?.deviceId === senderDeviceId && this.peer.pubKey === ephemeralPubKey;
  }

  /** Another page wants to be paired with this one: shows the six digits that the user compares. */
  private meet(peer: PairingPeerInfo) {
    this.peer = peer;
    this.sasCode = PairingChannel.computeSasCode(this.localPubKey, peer.pubKey);
    this.setStatus('sas_ready');
    this.callbacks.onSasReady?.(this.sasCode, peer);
  }

  private finalizeAuthorization() {
    const { peer, deps } = this;
    if (!peer) return;
    // Set before the ticket goes out, because PAIR_COMPLETE counts only in this status and may
    // arrive during send. Neither page waits for it: both go on to completed at once.
    this.setStatus('authorized');
    if (this.options.role === 'initiator') this.send('PAIR_AUTH_TICKET');
    this.setStatus('completed');
    const { deviceId, deviceName, pubKey: publicKey } = peer;
    const at = deps.now();
    this.callbacks.onPairingComplete?.({
      deviceId,
      deviceName,
      publicKey,
      pairedAt: at,
      lastActive: at,
      isAuthorized: true,
    });
  }

  private send(type: PairingMessage['type']) {
    const { deps, options, sessionId, sasCode, localPubKey: ephemeralPubKey } = this;
    // Just these two messages carry the digits, which the receiver compares with its own.
    const showsCode = type === 'PAIR_SAS_CONFIRMED' || type === 'PAIR_AUTH_TICKET';
    this.port?.post({
      type,
      sessionId,
      senderDeviceId: options.deviceId,
      senderDeviceName: options.deviceName,
      ephemeralPubKey,
      ...(showsCode && sasCode && { sasCode }),
      ...(type === 'PAIR_AUTH_TICKET' && { authToken: `auth_tok_${deps.now()}_${deps.randomHex(8)}` }),
      timestamp: deps.now(),
    });
  }

  private setStatus(status: PairingStatus) {
    // Stored before the callback runs, so a callback that calls getStatus sees the new value.
    this.status = status;
    this.callbacks.onStatusChange?.(status);
  }
}
