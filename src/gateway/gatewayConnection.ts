/**
 * This tab's own connection to the gateway. When its socket breaks, the tab opens a new one and sends unconfirmed
 * envelopes again. Running uploads fail.
 */
import type { GatewayTime } from '../foundation/clock';
import { cleanRecipients, frameOf, type MeetSignal, type PendingRequest, splitFanout } from './connectionRequest';
import { createGatewayBlobPipeline } from './GatewayBlobPipeline';
import { type AuthSigner, type GatewayEventContext, handleGatewayFrame } from './GatewayEventParser';
import { createGatewayPendingQueue } from './GatewayPendingQueue';
import { createGatewayPool, toGatewayHttpBase } from './GatewayPool';
import { createGatewayReconnectController } from './GatewayReconnectController';
import type { GatewayCallbacks } from './gatewayCallbacks';
import { type GatewayPorts, type GatewaySocket, type Undo, WEBSOCKET_STATE_OPEN } from './gatewayPorts';
import { createHeartbeatReceipts } from './heartbeatReceipts';
import type { GatewayAction } from './wire';

/**
 * The gateway closes the connection if a frame has more than 2 MB. So a frame with more characters than this is never sent: the client
 * would repeat it after each reconnect, and lose the connection each time.
 */
const MAX_CHARACTERS_PER_FRAME_TO_GATEWAY = 2_000_000;
/** The time limit for opening the socket. The login that follows has the same limit. */
const GATEWAY_CONNECT_TIMEOUT_AND_LOGIN_TIMEOUT_MS = 15_000;
/**
 * The time limit for opening the socket if the client knows other gateways to try. Each failure extends the limit, because perhaps the
 * network is just slow.
 */
const MIN_CONNECT_TIMEOUT_IF_OTHER_GATEWAYS_KNOWN_MS = 5_000;

export function createGatewayConnection(
  homeUrl: string,
  ports: GatewayPorts,
  callbacks: GatewayCallbacks,
  onLogin: () => void,
  onMeet: (signal: MeetSignal) => void,
) {
  const pool = createGatewayPool(homeUrl, ports);
  const readyWaiters = new Set<() => void>();
  let url = homeUrl;
  let socket: GatewaySocket | null = null;
  let authed = false;
  let authSigner: AuthSigner | null = null;
  let authenticatedDid = '';
  let stopLoginTimer: Undo | undefined;
  let isDisposed = false;
  let isResting = false;
  /** The heartbeat by whose answer the app will set its clock to the gateway's time. */
  let timeAsked: { stamp: number; hear(told: GatewayTime): void } | null = null;

  const isReady = () => authed && socket?.readyState === WEBSOCKET_STATE_OPEN;

  /** A socket may accept a frame and still lose it. So envelopes only count as sent after the gateway has confirmed them. */
  function sendText(frame: string) {
    if (socket?.readyState === WEBSOCKET_STATE_OPEN) socket.send(frame);
  }
  const send = (frame: GatewayAction) => sendText(JSON.stringify(frame));

  /** Sends a frame that is only allowed after the login. Returns false while not logged in. */
  function sendWhenReady(frame: GatewayAction): boolean {
    if (!isReady()) return false;
    send(frame);
    return true;
  }

  function sendHeartbeat() {
    if (!isReady()) return;
    const heartbeat = receipts.nextHeartbeat();
    send({ action: 'Heartbeat', data: heartbeat });
    timeAsked ??= { stamp: heartbeat.client_timestamp, hear: ports.askTime() };
    reconnect.recordHeartbeat();
  }

  const requestOnlinePeers = () => void sendWhenReady({ action: 'ListOnline' });

  const receipts = createHeartbeatReceipts(ports, sendHeartbeat);
  const queue = createGatewayPendingQueue((count) => callbacks.onPendingQueueChange?.(count));
  const uploads = createGatewayBlobPipeline({
    setTimer: ports.setTimer,
    isReady,
    isSending: () => (socket?.bufferedAmount ?? 0) > 0,
    send: (data_b64) => send({ action: 'PutBlob', data: { data_b64 } }),
  });
  const reconnect = createGatewayReconnectController(
    {
      getSocketReadyState: () => socket?.readyState ?? null,
      getBufferedAmount: () => socket?.bufferedAmount ?? 0,
      isOpenAndAuthed: isReady,
      sendHeartbeat,
      requestOnlinePeers,
      onReconnectRequired(wasSilent) {
        if (wasSilent) recordFailure();
        const target = wasSilent && ports.isOnline() ? pool.selectRoamingTarget() : null;
        if (target) roamToGateway(target);
        else forceReconnect();
      },
      onRoamingCandidateRequired() {
        const target = pool.selectRoamingTarget();
        // If this other gateway has failed recently as well, connect to it only after the usual delay. Otherwise the client would try all
        // gateways within a moment, and then none for a long time.
        if (target && pool.failuresOf(target)) url = target;
        else if (target) roamToGateway(target);
      },
    },
    ports,
  );

  function writeToSocket(pending: PendingRequest) {
    const frame = JSON.stringify(frameOf(pending.request));
    if (frame.length > MAX_CHARACTERS_PER_FRAME_TO_GATEWAY) {
      console.warn(`[GatewayClient] ${pending.request.kind} of ${frame.length} characters is too large to send`);
      pending.onResult?.(false);
      return;
    }
    sendText(frame);
    receipts.wrote(pending);
  }

  /**
   * Returns true if the request was sent now. If not, it waits for the next login. Only a request with `recorded` fails instead: the
   * calling code has stored its envelope and sends it again later.
   */
  function sendOrQueue({ request, onResult }: PendingRequest): boolean {
    if (request.kind === 'fanout') {
      const recipients = cleanRecipients(request.recipients);
      if (!recipients.length) {
        onResult?.(true);
        return true;
      }
      request = { ...request, recipients };
    }
    if (isReady()) {
      // If an older key bundle is still waiting in the queue, it must not be sent after this one.
      if (request.kind === 'publish_bundle') queue.clearPendingBundle();
      splitFanout({ request, onResult }).forEach(writeToSocket);
      return true;
    }
    if (request.recorded) onResult?.(false);
    else queue.enqueue({ request, onResult });
    return false;
  }

  function onAuthOk(token: string) {
    authed = true;
    stopLoginTimer?.();
    reconnect.resetAttempt();
    reconnect.recordPong();
    reconnect.startHeartbeat();
    for (const pending of receipts.takeUnconfirmed()) {
      // Do not send this key bundle again: another device may have published a newer one since, and the app offers its newest one after
      // each login.
      if (pending.request.kind === 'publish_bundle') pending.onResult?.(false);
      else writeToSocket(pending);
    }
    queue.takeAll().forEach(writeToSocket);
    uploads.pump();
    if (authenticatedDid) {
      if (token) ports.saveToken(authenticatedDid, token, url);
      // Save the login token before all tabs begin to send requests to this gateway, because these need the token.
      ports.setCurrent(toGatewayHttpBase(url));
      ports.syncCredentials({
        gatewayUrl: url,
        clientPublicKey: authenticatedDid,
        token: token || (ports.getToken(authenticatedDid, url) ?? ''),
      });
    }
    for (const tell of [...readyWaiters]) tell();
    onLogin();
    callbacks.onAuthOk?.();
  }

  /** Detaches the socket before closing it, so that its late events have no effect. */
  function dropSocket() {
    stopLoginTimer?.();
    reconnect.stopHeartbeat();
    receipts.socketLost();
    timeAsked = null;
    authed = false;
    const old = socket;
    socket = null;
    if (!old) return;
    old.onopen = old.onmessage = old.onclose = old.onerror = null;
    try {
      old.close();
    } catch {
      // Ignore the error, because the socket is not used any more.
    }
  }

  function recordFailure() {
    if (ports.isOnline()) pool.recordFailure(url);
  }

  function onClosed({ wasSilent = false } = {}) {
    console.info('[GatewayClient] disconnected, retrying');
    dropSocket();
    recordFailure();
    uploads.onConnectionClosed();
    callbacks.onDisconnected?.();
    reconnect.scheduleReconnect(connect, wasSilent);
  }

  function limitLogin(limitMs = GATEWAY_CONNECT_TIMEOUT_AND_LOGIN_TIMEOUT_MS) {
    stopLoginTimer?.();
    stopLoginTimer = ports.setTimer(() => {
      console.warn(`[GatewayClient] no login within ${limitMs / 1_000} s`);
      onClosed({ wasSilent: true });
    }, limitMs);
  }

  const openLimitMs = () =>
    pool.hasOthers()
      ? Math.min(
          GATEWAY_CONNECT_TIMEOUT_AND_LOGIN_TIMEOUT_MS,
          MIN_CONNECT_TIMEOUT_IF_OTHER_GATEWAYS_KNOWN_MS * (1 + pool.failuresOf(url)),
        )
      : GATEWAY_CONNECT_TIMEOUT_AND_LOGIN_TIMEOUT_MS;

  function connect() {
    if (isDisposed || isResting) return;
    reconnect.setShouldReconnect(true);
    if (socket && socket.readyState <= WEBSOCKET_STATE_OPEN) return;
    dropSocket();
    let opened: GatewaySocket;
    try {
      opened = ports.openSocket(url);
    } catch (error) {
      console.warn('[GatewayClient] connect failed', error);
      recordFailure();
      reconnect.scheduleReconnect(connect);
      return;
    }
    socket = opened;
    const hearTime = ports.askTime();
    limitLogin(openLimitMs());

    const context: GatewayEventContext = {
      callbacks,
      get authSigner() {
        return authSigner;
      },
      onAuthChallenge(proof) {
        // Signing the login challenge takes time. If the socket was replaced in the meantime, the signature is useless, because the gateway
        // sends a new challenge on the new socket.
        if (socket !== opened) return;
        authenticatedDid = proof.did;
        send({ action: 'Auth', data: { ...proof, device: ports.deviceId() } });
      },
      onGatewayTime: hearTime,
      onAuthOk,
      onPong(pong) {
        const { clientTimestamp, gatewayTime } = pong;
        if (gatewayTime && timeAsked?.stamp === clientTimestamp) timeAsked.hear(gatewayTime);
        if (timeAsked && timeAsked.stamp <= clientTimestamp) timeAsked = null;
        reconnect.recordPong();
        receipts.pong(pong);
        callbacks.onRttUpdate?.(Math.max(0, ports.now() - clientTimestamp));
      },
      onIncomingMessage: (delivery) => callbacks.onIncomingMessage?.(delivery),
      onBlobStored: uploads.onBlobStored,
      onBlobRejected: uploads.onBlobRejected,
      onRateLimited: uploads.onRateLimited,
      onReceiving: uploads.onReceiving,
      onMeet,
    };
    opened.onopen = () => {
      limitLogin();
      reconnect.recordOpen();
      pool.recordSuccess(url);
      void pool.discoverSiblings();
    };
    opened.onmessage = ({ data }: { data: unknown }) => {
      reconnect.recordFrame();
      void handleGatewayFrame(String(data), context);
    };
    opened.onclose = () => onClosed();
    opened.onerror = (event: unknown) => {
      console.warn('[GatewayClient] websocket error', event);
      recordFailure();
    };
  }

  function forceReconnect() {
    reconnect.clearReconnectTimer();
    dropSocket();
    uploads.onConnectionClosed();
    connect();
  }

  function roamToGateway(wsUrl: string) {
    if (wsUrl === url) return;
    url = wsUrl;
    pool.setActiveWsUrl(wsUrl);
    forceReconnect();
  }

  function disconnect() {
    reconnect.destroy();
    dropSocket();
  }

  /** With true, closes the connection and opens no new one until this is called with false. Returns false if nothing changed. */
  function rest(isWanted: boolean): boolean {
    if (isResting === isWanted) return false;
    isResting = isWanted;
    if (!isResting) return true;
    disconnect();
    uploads.onConnectionClosed();
    callbacks.onDisconnected?.();
    return true;
  }

  return {
    pool,
    reconnect,
    getUrl: () => url,
    isReady,
    setAuthSigner(signer: AuthSigner) {
      authSigner = signer;
    },
    connect,
    forceReconnect,
    roamToGateway,
    disconnect,
    rest,
    sendOrQueue,
    sendWhenReady,
    requestOnlinePeers,
    upload: uploads.enqueue,
    confirmSaved: receipts.confirmSaved,
    withdraw: receipts.withdraw,
    getPendingCount: queue.count,

    waitForAuth(timeoutMs: number): Promise<boolean> {
      if (isReady()) return Promise.resolve(true);
      return new Promise((resolve) => {
        const finish = () => {
          stop();
          readyWaiters.delete(finish);
          resolve(isReady());
        };
        const stop = ports.setTimer(finish, timeoutMs);
        readyWaiters.add(finish);
      });
    },

    /** Closes the connection and returns everything that the gateway has not confirmed, oldest first, so that another tab can send it. */
    retire(): { pending: PendingRequest[]; savedIds: string[] } {
      disconnect();
      uploads.onConnectionClosed();
      return { pending: [...receipts.takeUnconfirmed(), ...queue.takeAll()], savedIds: receipts.takeSaved() };
    },

    dispose() {
      isDisposed = true;
      for (const { onResult } of this.retire().pending) onResult?.(false);
    },
  };
}
