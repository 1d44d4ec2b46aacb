import type { CryptoWorkerClient } from '../crypto/CryptoWorkerClient';
import type { AppState } from '../foundation/app';
import type { Identity } from '../foundation/records';
import type { GatewayClient } from '../gateway/GatewayClient';

export type Session = { crypto: CryptoWorkerClient; gateway: GatewayClient; identity: Identity };

/**
 * Whether something that is sent now would leave immediately. Only the leading tab sees the connection itself. The other tabs send through
 * it, so they also check `gatewayStatus`.
 */
export const isConnected = (
  { isCryptoLeader, gatewayStatus }: Pick<AppState, 'isCryptoLeader' | 'gatewayStatus'>,
  session: { gateway: Pick<GatewayClient, 'isReady'> } | null,
): boolean =>
  session?.gateway.isReady() === true &&
  (isCryptoLeader || (gatewayStatus !== 'reconnect' && gatewayStatus !== 'rest'));

declare module '../foundation/app' {
  interface Services {
    /**
     * The open account, with its crypto worker and gateway client. Null before its keys are loaded and after signing out. Read it again
     * after each `await`.
     */
    session: Session | null;
  }
}
