/**
 * Lets tabs without a connection send through the leading tab, over a broadcast channel. A tab keeps its requests until they are answered.
 * If another tab takes the lead, they are sent again through that one, except for changes of groups.
 */
import { randomHex } from '../foundation/bytes';
import { ErrorForUser } from '../foundation/ErrorForUser';
import { readFields } from '../foundation/readers';
import { type ConnectionRequest, envelopeIdOf, type MeetSignal } from './connectionRequest';
import type { GatewayPorts, TabChannel, Undo } from './gatewayPorts';

/** The broadcast channel by which other tabs send requests to the gateway through the leading tab. */
export const GATEWAY_RPC_CHANNEL = 'halvex-gateway-rpc-v1';
const GATEWAY_REQUEST_THROUGH_LEADING_TAB_TIMEOUT_MS = 60_000;

/**
 * The leading tab's answer to a request of another tab while the leading tab is not logged in. The leading tab drops the request, so the
 * other tab has to send it again later.
 */
export const LEADING_TAB_NOT_LOGGED_IN_ERROR = 'not_ready';

/**
 * How a tab is connected to the gateway. "direct": by its own socket, which no other tab uses. "leader": by its own socket, which the other
 * tabs use as well. "follower": by the leader's socket.
 */
export type GatewayRole = 'direct' | 'leader' | 'follower';

/**
 * The leading tab's answer to a request of another tab. `sent` is only set for envelopes and key bundles. False: the leading tab has
 * received the request and will answer again. True: the gateway has it.
 */
export type GatewayAnswer = { ok: boolean; sent?: boolean; takenAt?: number; cid?: string; error?: string };

export type GatewayProxyMessage =
  | ({ type: 'gw_out'; id: string } & ConnectionRequest)
  | ({ type: 'gw_result'; id: string } & GatewayAnswer)
  /** Another tab has become the leading one. */
  | { type: 'gw_leader' }
  /** The leading tab has logged in. */
  | { type: 'gw_ready' }
  /** Data from another device that knows the same secret id. It has arrived at the leading tab, and may be meant for any tab. */
  | ({ type: 'gw_meet' } & MeetSignal);

type Pending = {
  request: ConnectionRequest;
  resolve(answer: GatewayAnswer): void;
  reject(error: Error): void;
  stopTimer: Undo;
  /**
   * The envelope is no longer wanted, for example because the user has deleted its message. So it is not sent through another leading tab.
   */
  isWithdrawn?: true;
};
const ANSWER_TO_WITHDRAWN_REQUEST = { ok: false, error: 'withdrawn' };

/**
 * Whether the leading tab answers this request twice: when it has received the request, and when the gateway has the envelope or key
 * bundle.
 */
const isConfirmedLater = ({ kind }: ConnectionRequest) =>
  kind === 'relay' || kind === 'fanout' || kind === 'publish_bundle';

/** Requests that a tab keeps if the leading tab does not answer, because they are stored nowhere else. The next leading tab gets them. */
const isKept = (request: ConnectionRequest) =>
  request.kind === 'saved' || (isConfirmedLater(request) && !('recorded' in request && request.recorded));

export type GatewayProxyCoordinator = ReturnType<typeof createGatewayProxyCoordinator>;

type Deps = {
  ports: Pick<GatewayPorts, 'openChannel' | 'now' | 'setTimer'>;
  role(): GatewayRole;
  /** Whether this tab's own connection is logged in. */
  isReady(): boolean;
  /** Called when the leading tab has logged in again. */
  onLeaderReady(): void;
  onMeet(signal: MeetSignal): void;
  /** Handles a request with this tab's own connection. Resolves when it is done. */
  handleRequest(request: ConnectionRequest): Promise<GatewayAnswer>;
};

export function createGatewayProxyCoordinator({ ports, role, isReady, onLeaderReady, onMeet, handleRequest }: Deps) {
  const proxyPending = new Map<string, Pending>();
  /** Makes the ids of requests unique, because all tabs receive the answers to all requests. */
  const tabId = randomHex(8);
  let proxyReqSeq = 0;
  let channel: TabChannel | null = null;
  /** Whether the leading tab is logged in, as far as this tab knows. */
  let isLeaderReady = true;

  /** Sends a request to the leading tab. Called again for the same request when another tab takes the lead. */
  function ask(id: string, pending: Pending) {
    const giveUp = (error: Error) => {
      pending.stopTimer();
      if (!isKept(pending.request)) proxyPending.delete(id);
      pending.reject(error);
    };
    pending.stopTimer();
    if (!channel) return giveUp(new ErrorForUser('gatewayErr.noProxyChannel'));
    // Do not limit how long an upload waits for the leading tab's answer, because a slow connection takes long, and a sleeping leading tab
    // answers when it wakes up.
    if (pending.request.kind !== 'put_blob')
      pending.stopTimer = ports.setTimer(
        () => giveUp(new ErrorForUser('gatewayErr.proxyTimeout')),
        GATEWAY_REQUEST_THROUGH_LEADING_TAB_TIMEOUT_MS,
      );
    try {
      channel.postMessage({ type: 'gw_out', id, ...pending.request });
    } catch (error) {
      giveUp(error instanceof Error ? error : new Error('proxy post failed'));
    }
  }

  function handleProxyResult(id: string, answer: GatewayAnswer) {
    const pending = proxyPending.get(id);
    if (!pending) return;
    pending.stopTimer();
    if (answer.ok && answer.sent === false) return;
    const isNotReady = answer.error === LEADING_TAB_NOT_LOGGED_IN_ERROR;
    if (isNotReady) isLeaderReady = false;
    if (!isNotReady || !isKept(pending.request)) proxyPending.delete(id);
    pending.resolve(answer);
  }

  async function handleProxyOutbound(id: string, request: ConnectionRequest) {
    const reply = (answer: GatewayAnswer) => {
      try {
        channel?.postMessage({ type: 'gw_result', id, ...answer });
      } catch {
        // Ignore the error. If a tab gets no answer to its request, it sends the request again or gives up.
      }
    };
    if (isConfirmedLater(request)) reply({ ok: true, sent: false });
    reply(await handleRequest(request).catch((error) => ({ ok: false, error: error?.message || 'proxy_failed' })));
  }

  const announceLogin = () => channel?.postMessage({ type: 'gw_ready' });

  function hearAsLeader(message: GatewayProxyMessage) {
    if (message.type === 'gw_out') {
      const { type: _type, id, ...request } = message;
      void handleProxyOutbound(id, request as ConnectionRequest);
    }
    // A former leading tab that was frozen may still answer a request, and say that it is not logged in. So tell the other tabs again that
    // this tab is logged in.
    if (message.type === 'gw_result' && message.error === LEADING_TAB_NOT_LOGGED_IN_ERROR && isReady()) announceLogin();
  }

  function hearAsFollower(message: GatewayProxyMessage) {
    if (message.type === 'gw_result') handleProxyResult(message.id, message);
    if (message.type === 'gw_leader')
      // Another tab leads now, so send it the requests that were not answered. A group commit is not sent again, because it must not reach
      // the gateway twice.
      for (const [id, pending] of proxyPending)
        if (pending.isWithdrawn) handleProxyResult(id, ANSWER_TO_WITHDRAWN_REQUEST);
        else if (pending.request.kind !== 'group_commit') ask(id, pending);
    if (message.type === 'gw_ready' && !isLeaderReady) {
      isLeaderReady = true;
      onLeaderReady();
    }
    if (message.type === 'gw_meet') onMeet({ meeting: message.meeting, data: message.data });
  }

  function onMessage({ data }: { data: unknown }) {
    const message = readFields(data) as GatewayProxyMessage | null;
    if (message) (role() === 'leader' ? hearAsLeader : hearAsFollower)(message);
  }

  return {
    /**
     * Passes a request to the leading tab and returns its answer. Throws if no leading tab answers within a minute; only uploads may take
     * longer.
     */
    postProxy: (request: ConnectionRequest): Promise<GatewayAnswer> =>
      new Promise((resolve, reject) => {
        const id = `gwp-${ports.now()}-${tabId}-${++proxyReqSeq}`;
        const pending: Pending = { request, resolve, reject, stopTimer: () => {} };
        proxyPending.set(id, pending);
        ask(id, pending);
      }),

    withdraw(envelopeIds: readonly string[]) {
      for (const pending of proxyPending.values())
        if (envelopeIds.includes(envelopeIdOf(pending.request))) pending.isWithdrawn = true;
    },

    /** Opens the broadcast channel between tabs, or closes it if this tab has a connection that no other tab uses. */
    ensureProxyBc() {
      if (role() === 'direct') {
        channel?.close();
        channel = null;
      } else if (!channel) {
        channel = ports.openChannel(GATEWAY_RPC_CHANNEL);
        if (channel) channel.onmessage = onMessage;
      }
    },

    isLeaderReady: () => isLeaderReady,

    announceLogin,
    shareMeet: (signal: MeetSignal) => channel?.postMessage({ type: 'gw_meet', ...signal }),

    /** Makes this the leading tab: it handles its own waiting requests, and tells the other tabs to ask it from now on. */
    takeLead() {
      isLeaderReady = true;
      const left = [...proxyPending.values()];
      proxyPending.clear();
      for (const { request, resolve, reject, stopTimer, isWithdrawn } of left) {
        stopTimer();
        if (isWithdrawn) resolve(ANSWER_TO_WITHDRAWN_REQUEST);
        else if (request.kind === 'group_commit') reject(new ErrorForUser('gatewayErr.proxyTimeout'));
        else handleRequest(request).then(resolve, reject);
      }
      channel?.postMessage({ type: 'gw_leader' });
    },

    clearPending() {
      const left = [...proxyPending.values()];
      proxyPending.clear();
      for (const { reject, stopTimer } of left) {
        stopTimer();
        reject(new ErrorForUser('gatewayErr.proxyTimeout'));
      }
    },

    dispose() {
      channel?.close();
      channel = null;
      this.clearPending();
    },
  };
}
