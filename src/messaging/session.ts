/** What is connected right now: the clients of one start-up run and whose account it is. */
import type { CryptoWorkerClient } from '../crypto/CryptoWorkerClient';
import type { AppState } from '../foundation/app';
import type { Identity } from '../foundation/records';
import type { GatewayClient } from '../gateway/GatewayClient';

export type Session = { crypto: CryptoWorkerClient; gateway: GatewayClient; identity: Identity };

/**
 * Whether what is sent now leaves now. In a tab that sends through another one, the gateway's client hears only from a refusal
 * that there is no connection; the state says so before.
 */
export const isConnected = (
  { isCryptoLeader, gatewayStatus }: Pick<AppState, 'isCryptoLeader' | 'gatewayStatus'>,
  session: { gateway: Pick<GatewayClient, 'isReady'> } | null,
): boolean =>
  session?.gateway.isReady() === true &&
  (isCryptoLeader || (gatewayStatus !== 'reconnect' && gatewayStatus !== 'rest'));

declare module '../foundation/app' {
  interface Services {
    /** Null before the keys are loaded and after the run has ended. Read it anew after every wait. */
    session: Session | null;
  }
}
