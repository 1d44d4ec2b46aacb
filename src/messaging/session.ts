/** What is connected right now: the clients of one start-up run and whose account it is. */
import type { CryptoWorkerClient } from '../crypto/CryptoWorkerClient';
import type { Identity } from '../foundation/records';
import type { GatewayClient } from '../gateway/GatewayClient';

export type Session = { crypto: CryptoWorkerClient; gateway: GatewayClient; identity: Identity };

declare module '../foundation/app' {
  interface Services {
    /** Null before the keys are loaded and after the run has ended. Read it anew after every wait. */
    session: Session | null;
  }
}
