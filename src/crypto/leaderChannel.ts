/** Messages between the crypto workers of all tabs: which tab leads, and the requests that other tabs send to the leading tab. */
import { randomHex } from '../foundation/bytes';
import { type ActionName, LEADER_SERVED_ACTIONS, type Payload, type Result } from './actions';
import { encodeFailure, readFailure } from './CryptoError';
import type { Clock } from './clock';
import { type AccountEndMessage, CRYPTO_WORKER_TAB_CHANNEL } from './endAccountElsewhere';
import { LeadershipLost } from './stateStore';

const REPLACE_LEADING_TAB_IF_SILENT_FOR_MS = 10_000;
/**
 * While the leading tab works on a request, it says a few times that it is busy. Otherwise the tab that waits for the
 * answer would take the lead only because the gateway is slow.
 */
const LEADING_TAB_BUSY_NOTICE_INTERVAL_MS = 5_000;
const MAX_LEADING_TAB_BUSY_NOTICES_PER_REQUEST = 3;
const MAX_REQUEST_IDS_REMEMBERED_BY_LEADING_TAB = 1_000;

export type Channel = Pick<BroadcastChannel, 'postMessage' | 'close' | 'onmessage'>;

type Deps = {
  /** Opens a broadcast channel. Null if the browser has none; then the tabs cannot talk to each other. */
  open(name: string): Channel | null;
  clock: Clock;
  tabId: string;
  leads(): boolean;
  /** Runs a request of another tab in this worker. */
  serve(action: ActionName, payload: unknown): Promise<unknown>;
  /** The error text for a timeout, in the user's language. */
  timeoutText(): string;
  onClaim(epoch: number): void;
  onAccountEnd(did: string | null): void;
};

/**
 * Thrown if this tab takes the lead while its request waits for the former leading tab. This tab can then run the
 * request itself.
 */
export class LeadingNow extends Error {}

type Forward = { message: object; resolve(result: unknown): void; reject(error: Error): void; stopTimer(): void };

export function createLeaderChannel(deps: Deps) {
  const { clock, tabId } = deps;
  const channel = deps.open(CRYPTO_WORKER_TAB_CHANNEL);
  const forwards = new Map<string, Forward>();
  const served = new Set<string>();

  function settle(reqId: string): Forward | undefined {
    const forward = forwards.get(reqId);
    forwards.delete(reqId);
    forward?.stopTimer();
    return forward;
  }

  function startTimer(reqId: string): void {
    const forward = forwards.get(reqId);
    if (!forward) return;
    forward.stopTimer();
    forward.stopTimer = clock.after(REPLACE_LEADING_TAB_IF_SILENT_FOR_MS, () =>
      settle(reqId)?.reject(new Error(deps.timeoutText())),
    );
  }

  async function serve(reqId: string, action: string, payload: unknown, toTab: unknown): Promise<void> {
    // If another tab takes the lead while a request waits, the request is sent again and can arrive here twice. It must
    // run only once.
    if (served.has(reqId)) return;
    served.add(reqId);
    if (served.size > MAX_REQUEST_IDS_REMEMBERED_BY_LEADING_TAB) served.delete(served.values().next().value!);

    let stopTimer = () => {};
    const sayBusy = (times: number) => {
      if (!times) return;
      stopTimer = clock.after(LEADING_TAB_BUSY_NOTICE_INTERVAL_MS, () => {
        channel?.postMessage({ type: 'rpc_busy', reqId, toTab });
        sayBusy(times - 1);
      });
    };
    sayBusy(MAX_LEADING_TAB_BUSY_NOTICES_PER_REQUEST);
    try {
      if (!LEADER_SERVED_ACTIONS.has(action)) throw new Error(`RPC_ACTION_FORBIDDEN:${action}`);
      const result = await deps.serve(action as ActionName, payload);
      channel?.postMessage({ type: 'rpc_res', reqId, ok: true, result, toTab });
    } catch (error) {
      // This tab lost the lead while it worked on the request. The new leading tab received the request as well, and
      // answers it.
      if (error instanceof LeadershipLost) served.delete(reqId);
      else channel?.postMessage({ type: 'rpc_res', reqId, ok: false, ...encodeFailure(error), toTab });
    } finally {
      stopTimer();
    }
  }

  function receive(message: Record<string, unknown>): void {
    const reqId = typeof message.reqId === 'string' ? message.reqId : '';
    switch (message.type) {
      case 'leader_step_down':
        if (message.ownerTab === tabId) return;
        deps.onClaim(Number(message.epoch) || 0);
        for (const [waiting, { message }] of forwards) {
          startTimer(waiting);
          channel?.postMessage(message);
        }
        return;
      case 'leader_ping_req':
        if (deps.leads()) channel?.postMessage({ type: 'leader_ping', fromTab: tabId });
        return;
      case 'rpc_busy':
        startTimer(reqId);
        return;
      case 'rpc_res':
        if (message.ok) settle(reqId)?.resolve(message.result);
        else settle(reqId)?.reject(readFailure(message, 'leader crypto failed'));
        return;
      case 'rpc_req':
        if (deps.leads() && message.fromTab !== tabId)
          void serve(reqId, String(message.action), message.payload ?? {}, message.fromTab);
        return;
      case 'account_end':
        if (message.fromTab !== tabId) deps.onAccountEnd(typeof message.did === 'string' ? message.did : null);
    }
  }

  if (channel)
    channel.onmessage = ({ data }) => {
      if (data && typeof data === 'object') receive(data);
    };

  return {
    forwardToLeader<K extends ActionName>(action: K, payload: Payload<K>): Promise<Result<K>> {
      const reqId = `fwd-${clock.now()}-${randomHex(8)}`;
      const message = { type: 'rpc_req', reqId, action, payload, fromTab: tabId };
      return new Promise<Result<K>>((resolve, reject) => {
        forwards.set(reqId, { message, resolve: resolve as Forward['resolve'], reject, stopTimer: () => {} });
        startTimer(reqId);
        channel?.postMessage(message);
      });
    },

    /** Tells the other tabs that this one leads, and lets waiting requests run here. */
    announceLead(epoch: number): void {
      channel?.postMessage({ type: 'leader_step_down', epoch, ownerTab: tabId });
      for (const reqId of [...forwards.keys()]) settle(reqId)?.reject(new LeadingNow());
    },

    announceAccount(did: string): void {
      channel?.postMessage({ type: 'account_end', did, fromTab: tabId } satisfies AccountEndMessage);
    },

    close: (): void => channel?.close(),
  };
}
