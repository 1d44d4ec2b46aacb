/**
 * Keeps a connection alive: heartbeats, the search for silent connections (phones behind a carrier's address translation lose
 * them without a close), reconnecting with growing delays, and the checks made when the app wakes. It owns no socket.
 */
import { CONNECTING, type GatewayPorts, OPEN, type Undo } from './gatewayPorts';

const HEARTBEAT_MS = 5_000;
/** How long a connection may be silent: for the heartbeat, for a check, and for a probe that wants to be sure. */
const PONG_TIMEOUT_MS = 12_000;
const SILENCE_LIMIT_MS = 15_000;
const FRESH_MS = 8_000;
const PROBE_WAIT_MS = 1_500;
/** A heartbeat younger than this may still be answered. */
const ANSWER_GRACE_MS = 1_000;
const ROAM_FROM_ATTEMPT = 3;

export type ReconnectHost = {
  getSocketReadyState(): number | null;
  getBufferedAmount(): number;
  isOpenAndAuthed(): boolean;
  sendHeartbeat(): void;
  requestOnlinePeers(): void;
  /** Drop the socket and connect at once, to another gateway if this one was asked again and again and `wasSilent`. */
  onReconnectRequired(wasSilent?: boolean): void;
  onRoamingCandidateRequired(): void;
};

export type SignsOfLife = {
  /** When the socket opened, brought a frame or took more of what waits to be sent, whichever was last. */
  aliveAt: number;
  /** When the first heartbeat after the last answer went out. */
  askedAt: number | null;
};

/**
 * Silence alone proves nothing: a hidden page sends its heartbeat once a minute. So the socket must have been asked too, and
 * have had time to answer.
 */
const isSocketDead = ({ aliveAt, askedAt }: SignsOfLife, now: number, silenceLimitMs: number): boolean =>
  now - aliveAt > silenceLimitMs && askedAt !== null && now - askedAt >= ANSWER_GRACE_MS;

export type GatewayReconnectController = ReturnType<typeof createGatewayReconnectController>;

export function createGatewayReconnectController(
  host: ReconnectHost,
  { now, setTimer, randomBelow, isOnline }: Pick<GatewayPorts, 'now' | 'setTimer' | 'randomBelow' | 'isOnline'>,
) {
  let shouldReconnect = true;
  /** Reconnects scheduled since the last login. */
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
    // Signs from the future are those of a clock that was set back since. They would hide a dead socket until then.
    signs.aliveAt = Math.min(signs.aliveAt, now());
    if (signs.askedAt !== null) signs.askedAt = Math.min(signs.askedAt, now());
    return isSocketDead(signs, now(), silenceLimitMs);
  }

  function nextReconnectDelayMs(): number {
    const attempt = reconnectAttempt++;
    if (attempt === 0) return 600 + randomBelow(200);
    return Math.floor(Math.min(25_000, 1_000 * 1.5 ** (attempt - 1))) + randomBelow(300);
  }

  function beat() {
    start('heartbeat', HEARTBEAT_MS, () => {
      beat();
      if (!host.isOpenAndAuthed()) return;
      if (!isDead(PONG_TIMEOUT_MS)) return host.sendHeartbeat();
      console.warn('[GatewayClient] Heartbeat PONG timeout (>12s), carrier NAT dropped connection. Reconnecting...');
      host.onReconnectRequired(true);
    });
  }

  /** Asks an open connection for an answer; one that was silent for long must give it soon. */
  function probe() {
    const wasSilent = now() - signs.aliveAt > FRESH_MS;
    host.sendHeartbeat();
    host.requestOnlinePeers();
    if (!wasSilent) return;
    start('probe', PROBE_WAIT_MS, () => {
      if (!host.isOpenAndAuthed() || !isDead(FRESH_MS)) return;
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
     * Being offline says nothing against the gateway, so it is no reason to look for another. One that refuses may only be starting
     * anew; one that gave no answer at all, `wasSilent`, has had its time.
     */
    scheduleReconnect(reconnect: () => void, wasSilent = false) {
      const delayMs = nextReconnectDelayMs();
      if (!shouldReconnect) return;
      if ((wasSilent || reconnectAttempt >= ROAM_FROM_ATTEMPT) && isOnline()) host.onRoamingCandidateRequired();
      start('reconnect', delayMs, () => {
        const state = host.getSocketReadyState();
        if (shouldReconnect && state !== CONNECTING && state !== OPEN) reconnect();
      });
    },
    clearReconnectTimer: () => stop('reconnect'),

    startHeartbeat: beat,
    stopHeartbeat: () => stop('heartbeat'),

    /** A socket that connects or logs in is left alone: it has a time limit of its own. */
    checkAndReconnect() {
      const state = host.getSocketReadyState();
      if (state === CONNECTING) return;
      if (state !== OPEN) {
        shouldReconnect = true;
        host.onReconnectRequired();
      } else if (isDead(SILENCE_LIMIT_MS)) host.onReconnectRequired();
      else if (host.isOpenAndAuthed()) host.sendHeartbeat();
    },

    resume({ hard = false }: { hard?: boolean } = {}) {
      shouldReconnect = true;
      const state = host.getSocketReadyState();
      if (state === CONNECTING) return;
      if (state !== OPEN || isDead(hard ? FRESH_MS : SILENCE_LIMIT_MS)) host.onReconnectRequired();
      else if (host.isOpenAndAuthed()) probe();
    },

    destroy() {
      shouldReconnect = false;
      for (const name of ['reconnect', 'heartbeat', 'probe'] as const) stop(name);
    },
  };
}
