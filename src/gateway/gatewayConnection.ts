/** This tab's own connection: one socket at a time, and the mail and uploads that outlive it or fail with it. */
import type { GatewayTime } from '../foundation/clock';
import { cleanRecipients, frameOf, type Mail, type MeetSignal, splitFanout } from './connectionRequest';
import { createGatewayBlobPipeline } from './GatewayBlobPipeline';
import { type AuthSigner, type GatewayEventContext, handleGatewayFrame } from './GatewayEventParser';
import { createGatewayPendingQueue } from './GatewayPendingQueue';
import { createGatewayPool, toGatewayHttpBase } from './GatewayPool';
import { createGatewayReconnectController } from './GatewayReconnectController';
import type { GatewayCallbacks } from './gatewayCallbacks';
import { type GatewayPorts, type GatewaySocket, OPEN, type Undo } from './gatewayPorts';
import { createHeartbeatReceipts } from './heartbeatReceipts';
import type { GatewayAction } from './wire';

/** Gateways close a connection that sends more at once, and this one would send it again on the next. */
const MOST_FRAME_CHARS = 2_000_000;
/** Opening may take so long, and logging in again as long. */
const LOGIN_LIMIT_MS = 15_000;
/**
 * Opening may take only so long while another gateway could be asked. After each failure there is as much time more:
 * the line may be slow.
 */
const SHORT_LIMIT_MS = 5_000;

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
  /** The heartbeat whose answer tells the time. */
  let timeAsked: { stamp: number; hear(told: GatewayTime): void } | null = null;

  const isReady = () => authed && socket?.readyState === OPEN;

  /** A socket may also lose what it took, which is why mail waits for its receipt. */
  function sendText(frame: string) {
    if (socket?.readyState === OPEN) socket.send(frame);
  }
  const send = (frame: GatewayAction) => sendText(JSON.stringify(frame));

  /** False for what may only go out after the login. */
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
        // One that failed before gets its turn after the pause: else all would be tried within a moment, and then none for long.
        if (target && pool.failuresOf(target)) url = target;
        else if (target) roamToGateway(target);
      },
    },
    ports,
  );

  function write(mail: Mail) {
    const frame = JSON.stringify(frameOf(mail.request));
    if (frame.length > MOST_FRAME_CHARS) {
      console.warn(`[GatewayClient] ${mail.request.kind} of ${frame.length} characters is too large to send`);
      mail.settle?.(false);
      return;
    }
    sendText(frame);
    receipts.wrote(mail);
  }

  /** True when it was written. Otherwise it waits for the next login, unless its sender has a record of its own. */
  function hand({ request, settle }: Mail): boolean {
    if (request.kind === 'fanout') {
      const recipients = cleanRecipients(request.recipients);
      if (!recipients.length) {
        settle?.(true);
        return true;
      }
      request = { ...request, recipients };
    }
    if (isReady()) {
      // A bundle that still waits is older than this one.
      if (request.kind === 'publish_bundle') queue.clearPendingBundle();
      splitFanout({ request, settle }).forEach(write);
      return true;
    }
    if (request.recorded) settle?.(false);
    else queue.enqueue({ request, settle });
    return false;
  }

  function onAuthOk(token: string) {
    authed = true;
    stopLoginTimer?.();
    reconnect.resetAttempt();
    reconnect.recordPong();
    reconnect.startHeartbeat();
    for (const mail of receipts.takeUnconfirmed()) {
      // Another device may have published since, and whoever has a newer bundle hands it over after each login.
      if (mail.request.kind === 'publish_bundle') mail.settle?.(false);
      else write(mail);
    }
    queue.takeAll().forEach(write);
    uploads.pump();
    if (authenticatedDid) {
      if (token) ports.saveToken(authenticatedDid, token, url);
      // After the token, without which it would refuse them.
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

  /** Forgets the socket first, so that nothing it still says arrives. */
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
      // It is gone either way.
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

  function limitLogin(limitMs = LOGIN_LIMIT_MS) {
    stopLoginTimer?.();
    stopLoginTimer = ports.setTimer(() => {
      console.warn(`[GatewayClient] no login within ${limitMs / 1_000} s`);
      onClosed({ wasSilent: true });
    }, limitMs);
  }

  const openLimitMs = () =>
    pool.hasOthers() ? Math.min(LOGIN_LIMIT_MS, SHORT_LIMIT_MS * (1 + pool.failuresOf(url))) : LOGIN_LIMIT_MS;

  function connect() {
    if (isDisposed || isResting) return;
    reconnect.setShouldReconnect(true);
    if (socket && socket.readyState <= OPEN) return;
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
        // Signing takes time; by now another socket may have a challenge of its own.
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

  /** False when it was so before. */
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
    hand,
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

    /** Ends the connection and returns what it still had to send, oldest first, for another tab to send. */
    retire(): { mail: Mail[]; savedIds: string[] } {
      disconnect();
      uploads.onConnectionClosed();
      return { mail: [...receipts.takeUnconfirmed(), ...queue.takeAll()], savedIds: receipts.takeSaved() };
    },

    dispose() {
      isDisposed = true;
      for (const { settle } of this.retire().mail) settle?.(false);
    },
  };
}
