/**
 * Keeps the connection to the gateway alive: sends heartbeats, detects dead connections, reconnects with growing delays, and checks the
 * connection when the app wakes up. Detection is needed because mobile networks drop silent connections without closing them.
 */
import { type GatewayPorts, type Undo, WEBSOCKET_STATE_CONNECTING, WEBSOCKET_STATE_OPEN } from './gatewayPorts';

const HEARTBEAT_TO_GATEWAY_INTERVAL_MS = 5_000;
const RECONNECT_IF_HEARTBEAT_UNANSWERED_AND_GATEWAY_SILENT_FOR_MS = 12_000;
const RECONNECT_ON_EXTRA_CHECK_IF_GATEWAY_SILENT_FOR_MS = 15_000;
/**
 * If the gateway was silent for longer than this when the app wakes up, the connection is replaced unless the gateway answers a heartbeat
 * within 1.5 seconds.
 */
const REQUIRE_ANSWER_ON_WAKE_UP_AFTER_SILENCE_MS = 8_000;
const GATEWAY_ANSWER_TIMEOUT_AFTER_WAKE_UP_MS = 1_500;
/**
 * If the first unanswered heartbeat was sent more recently than this, its answer may still arrive, so the connection does not count as
 * dead.
 */
const HEARTBEAT_COUNTS_AS_UNANSWERED_AFTER_MS = 1_000;
const SWITCH_FROM_REFUSING_GATEWAY_AT_RECONNECT_ATTEMPT = 3;

export type ReconnectHost = {
  getSocketReadyState(): number | null;
  getBufferedAmount(): number;
  isOpenAndAuthed(): boolean;
  sendHeartbeat(): void;
  requestOnlinePeers(): void;
  /** Closes the socket and connects again at once. `wasSilent`: the gateway did not answer heartbeats, so another gateway may be tried. */
  onReconnectRequired(wasSilent?: boolean): void;
  onRoamingCandidateRequired(): void;
};

export type SignsOfLife = {
  /**
   * When the connection last showed that it works: the socket opened, received a frame, or sent a part of its buffer.
   */
  aliveAt: number;
  /** When the first heartbeat without an answer was sent. Null if all were answered. */
  askedAt: number | null;
};

/**
 * Browsers slow down the timers of hidden pages, so these send a heartbeat only once a minute. A silent connection is therefore only dead
 * if a heartbeat was sent and had time to be answered.
 */
const isSocketDead = ({ aliveAt, askedAt }: SignsOfLife, now: number, silenceLimitMs: number): boolean =>
  now - aliveAt > silenceLimitMs && askedAt !== null && now - askedAt >= HEARTBEAT_COUNTS_AS_UNANSWERED_AFTER_MS;

export type GatewayReconnectController = ReturnType<typeof createGatewayReconnectController>;

export function createGatewayReconnectController(
  host: ReconnectHost,
  { now, setTimer, randomBelow, isOnline }: Pick<GatewayPorts, 'now' | 'setTimer' | 'randomBelow' | 'isOnline'>,
) {
  let shouldReconnect = true;
  /** How many reconnects were scheduled since the last login. */
  let reconnectAttempt = 0;
  let lastPongAt = 0;
  let signs: SignsOfLife = { aliveAt: 0, askedAt: null };
  let buffered = 0;
  const timers: Partial<Record<'reconnect' | 'heartbeat' | 'probe', Undo>> = {};

  function stop(name: keyof typeof timers) {
    timers[name]?.();
    delete timers[name];
  }

  function start(name: keyof typeof timers, delayMs: number, run: () => void) {
    stop(name);
    timers[name] = setTimer(() => {
      delete timers[name];
      run();
    }, delayMs);
  }

  function isDead(silenceLimitMs: number): boolean {
    const amount = host.getBufferedAmount();
    if (amount < buffered) signs.aliveAt = now();
    buffered = amount;
    // If the clock was set back, the times of the last answer and heartbeat are in the future. Correct them, because a
    // dead connection would stay undetected until then.
    signs.aliveAt = Math.min(signs.aliveAt, now());
    if (signs.askedAt !== null) signs.askedAt = Math.min(signs.askedAt, now());
    return isSocketDead(signs, now(), silenceLimitMs);
  }

  function nextReconnectDelayMs(): number {
    const attempt = reconnectAttempt++;
    if (attempt === 0) return 600 + randomBelow(200);
    return Math.floor(Math.min(25_000, 1_000 * 1.5 ** (attempt - 1))) + randomBelow(300);
  }

  function scheduleHeartbeat() {
    start('heartbeat', HEARTBEAT_TO_GATEWAY_INTERVAL_MS, () => {
      scheduleHeartbeat();
      if (!host.isOpenAndAuthed()) return;
      if (!isDead(RECONNECT_IF_HEARTBEAT_UNANSWERED_AND_GATEWAY_SILENT_FOR_MS)) return host.sendHeartbeat();
      console.warn('[GatewayClient] Heartbeat PONG timeout (>12s), carrier NAT dropped connection. Reconnecting...');
      host.onReconnectRequired(true);
    });
  }

  /**
   * Sends a heartbeat to check an open connection. If the connection was silent for long, it is replaced unless the
   * gateway answers within 1.5 seconds.
   */
  function probe() {
    const wasSilent = now() - signs.aliveAt > REQUIRE_ANSWER_ON_WAKE_UP_AFTER_SILENCE_MS;
    host.sendHeartbeat();
    host.requestOnlinePeers();
    if (!wasSilent) return;
    start('probe', GATEWAY_ANSWER_TIMEOUT_AFTER_WAKE_UP_MS, () => {
      if (!host.isOpenAndAuthed() || !isDead(REQUIRE_ANSWER_ON_WAKE_UP_AFTER_SILENCE_MS)) return;
      console.warn('[GatewayClient] resume: NAT silent freeze detected after 1500ms, forcing reconnect');
      host.onReconnectRequired();
    });
  }

  return {
    setShouldReconnect(flag: boolean) {
      shouldReconnect = flag;
    },
    resetAttempt() {
      reconnectAttempt = 0;
    },
    getLastPongAt: () => lastPongAt,

    recordOpen() {
      signs = { aliveAt: now(), askedAt: null };
      buffered = 0;
    },
    recordFrame() {
      signs.aliveAt = now();
    },
    recordHeartbeat() {
      signs.askedAt ??= now();
    },
    recordPong() {
      lastPongAt = now();
      signs = { aliveAt: lastPongAt, askedAt: null };
    },

    /**
     * Reconnects after a delay. If the gateway did not answer at all (`wasSilent`) or has failed several times, looks for another gateway
     * first, unless the device is offline. A single refusal is no reason to do so, because the gateway may just be restarting.
     */
    scheduleReconnect(reconnect: () => void, wasSilent = false) {
      const delayMs = nextReconnectDelayMs();
      if (!shouldReconnect) return;
      if ((wasSilent || reconnectAttempt >= SWITCH_FROM_REFUSING_GATEWAY_AT_RECONNECT_ATTEMPT) && isOnline())
        host.onRoamingCandidateRequired();
      start('reconnect', delayMs, () => {
        const state = host.getSocketReadyState();
        if (shouldReconnect && state !== WEBSOCKET_STATE_CONNECTING && state !== WEBSOCKET_STATE_OPEN) reconnect();
      });
    },
    clearReconnectTimer: () => stop('reconnect'),

    startHeartbeat: scheduleHeartbeat,
    stopHeartbeat: () => stop('heartbeat'),

    /** Replaces a dead connection. A socket that is still connecting or logging in is left alone, because it has its own timeout. */
    checkAndReconnect() {
      const state = host.getSocketReadyState();
      if (state === WEBSOCKET_STATE_CONNECTING) return;
      if (state !== WEBSOCKET_STATE_OPEN) {
        shouldReconnect = true;
        host.onReconnectRequired();
      } else if (isDead(RECONNECT_ON_EXTRA_CHECK_IF_GATEWAY_SILENT_FOR_MS)) host.onReconnectRequired();
      else if (host.isOpenAndAuthed()) host.sendHeartbeat();
    },

    resume({ hard = false }: { hard?: boolean } = {}) {
      shouldReconnect = true;
      const state = host.getSocketReadyState();
      if (state === WEBSOCKET_STATE_CONNECTING) return;
      if (
        state !== WEBSOCKET_STATE_OPEN ||
        isDead(hard ? REQUIRE_ANSWER_ON_WAKE_UP_AFTER_SILENCE_MS : RECONNECT_ON_EXTRA_CHECK_IF_GATEWAY_SILENT_FOR_MS)
      )
        host.onReconnectRequired();
      else if (host.isOpenAndAuthed()) probe();
    },

    destroy() {
      shouldReconnect = false;
      for (const name of ['reconnect', 'heartbeat', 'probe'] as const) stop(name);
    },
  };
}
