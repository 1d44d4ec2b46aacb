/**
 * Lets tabs without a connection use the leading tab's, over a broadcast channel. A request stays with the tab that made it
 * until the answer says that the gateway has it; a new leader is asked again, and a tab that takes the lead serves itself.
 */
import { randomHex } from '../foundation/bytes';
import { ErrorForUser } from '../foundation/ErrorForUser';
import { readFields } from '../foundation/readers';
import { type ConnectionRequest, envelopeIdOf, type MeetSignal } from './connectionRequest';
import type { GatewayPorts, TabChannel, Undo } from './gatewayPorts';

export const GATEWAY_RPC_CHANNEL = 'halvex-gateway-rpc-v1';
const ANSWER_LIMIT_MS = 60_000;

/** The leading tab's answer to mail that it would have to keep for a sender who keeps it already. */
export const NOT_READY = 'not_ready';

/** "direct": a socket and no other tabs. "leader": a socket that also serves the other tabs. "follower": no socket. */
export type GatewayRole = 'direct' | 'leader' | 'follower';

/**
 * `sent` comes with the answers to mail: false means that the leader has taken it over and will answer again, true that the
 * gateway has it.
 */
export type GatewayAnswer = { ok: boolean; sent?: boolean; takenAt?: number; cid?: string; error?: string };

export type GatewayProxyMessage =
  | ({ type: 'gw_out'; id: string } & ConnectionRequest)
  | ({ type: 'gw_result'; id: string } & GatewayAnswer)
  /** A tab has taken the lead. */
  | { type: 'gw_leader' }
  /** It has logged in. */
  | { type: 'gw_ready' }
  /** Came on its connection, for whichever tab waits for it. */
  | ({ type: 'gw_meet' } & MeetSignal);

type Pending = {
  request: ConnectionRequest;
  resolve(answer: GatewayAnswer): void;
  reject(error: Error): void;
  stopTimer: Undo;
  /** Nobody else is asked for it. */
  isWithdrawn?: true;
};
const WITHDRAWN = { ok: false, error: 'withdrawn' };

/** Mail waits for its receipt; whatever is not mail is answered once. */
const isMail = ({ kind }: ConnectionRequest) => kind === 'relay' || kind === 'fanout' || kind === 'publish_bundle';

/** Kept although nobody answered, for whoever leads next: nobody else has a record of it. */
const isKept = (request: ConnectionRequest) =>
  request.kind === 'saved' || (isMail(request) && !('recorded' in request && request.recorded));

export type GatewayProxyCoordinator = ReturnType<typeof createGatewayProxyCoordinator>;

type Deps = {
  ports: Pick<GatewayPorts, 'openChannel' | 'now' | 'setTimer'>;
  role(): GatewayRole;
  /** Whether this tab's own connection is logged in. */
  isReady(): boolean;
  /** The leading tab is logged in again. */
  onLeaderReady(): void;
  onMeet(signal: MeetSignal): void;
  /** Does with this tab's own connection what the request says, and answers when it is done. */
  serve(request: ConnectionRequest): Promise<GatewayAnswer>;
};

export function createGatewayProxyCoordinator({ ports, role, isReady, onLeaderReady, onMeet, serve }: Deps) {
  const proxyPending = new Map<string, Pending>();
  /** Two tabs may ask for the first time at the same moment, and all of them hear every answer. */
  const tabId = randomHex(8);
  let proxyReqSeq = 0;
  let channel: TabChannel | null = null;
  /** As far as this tab has heard. */
  let isLeaderReady = true;

  /** Also asks again, when another tab has taken the lead. */
  function ask(id: string, pending: Pending) {
    const giveUp = (error: Error) => {
      pending.stopTimer();
      if (!isKept(pending.request)) proxyPending.delete(id);
      pending.reject(error);
    };
    pending.stopTimer();
    if (!channel) return giveUp(new ErrorForUser('gatewayErr.noProxyChannel'));
    // An upload takes as long as the line asks for, and a leading tab that sleeps answers when it wakes.
    if (pending.request.kind !== 'put_blob')
      pending.stopTimer = ports.setTimer(() => giveUp(new ErrorForUser('gatewayErr.proxyTimeout')), ANSWER_LIMIT_MS);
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
    const isNotReady = answer.error === NOT_READY;
    if (isNotReady) isLeaderReady = false;
    if (!isNotReady || !isKept(pending.request)) proxyPending.delete(id);
    pending.resolve(answer);
  }

  async function handleProxyOutbound(id: string, request: ConnectionRequest) {
    const reply = (answer: GatewayAnswer) => {
      try {
        channel?.postMessage({ type: 'gw_result', id, ...answer });
      } catch {
        // The other tab asks again or gives up.
      }
    };
    if (isMail(request)) reply({ ok: true, sent: false });
    reply(await serve(request).catch((error) => ({ ok: false, error: error?.message || 'proxy_failed' })));
  }

  const announceLogin = () => channel?.postMessage({ type: 'gw_ready' });

  function hearAsLeader(message: GatewayProxyMessage) {
    if (message.type === 'gw_out') {
      const { type: _type, id, ...request } = message;
      void handleProxyOutbound(id, request as ConnectionRequest);
    }
    // From a tab that was frozen and does not know yet that it no longer leads: it speaks of its own connection.
    if (message.type === 'gw_result' && message.error === NOT_READY && isReady()) announceLogin();
  }

  function hearAsFollower(message: GatewayProxyMessage) {
    if (message.type === 'gw_result') handleProxyResult(message.id, message);
    if (message.type === 'gw_leader')
      // Everything but a group commit may arrive twice without harm.
      for (const [id, pending] of proxyPending)
        if (pending.isWithdrawn) handleProxyResult(id, WITHDRAWN);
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
    /** The answer says what became of the request. Fails when nobody answers. */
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

    /** Opens or closes the channel as the role asks for. */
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

    /** This tab leads now: it serves its own requests, and tells the others whom to ask. */
    takeLead() {
      isLeaderReady = true;
      const left = [...proxyPending.values()];
      proxyPending.clear();
      for (const { request, resolve, reject, stopTimer, isWithdrawn } of left) {
        stopTimer();
        if (isWithdrawn) resolve(WITHDRAWN);
        else if (request.kind === 'group_commit') reject(new ErrorForUser('gatewayErr.proxyTimeout'));
        else serve(request).then(resolve, reject);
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
