/** Lets tests make the gateway misbehave. Nothing outside the process can reach these switches. */
import type { GatewayEvent } from '../src/gateway/wire';

export type Switches = {
  /** Heartbeats are not answered, as on a connection that broke silently. */
  withholdPongs: boolean;
  /** New WebSockets are refused. */
  refuseConnections: boolean;
  /** Nothing is answered any more, as if the process had ended. */
  isAway: boolean;
  /** Changes the answer to a request for a file of the page: it waits for `after`, or fails with `status`. */
  fileAnswer(path: string): { after?: Promise<void>; status?: number } | undefined;
  /** Changes the answers to the next uploads, for each one an entry. The answer waits for `after`. */
  blobAnswers: { after?: Promise<unknown>; delayMs?: number; repeat?: number; instead?: GatewayEvent }[];
  /** A notice that all users see while it is not empty. */
  maintenanceNotice: string;
  /** The addresses of other gateways that clients can use instead of this one. */
  peerGateways: string[];
};

export const createSwitches = (peers: readonly string[]): Switches => ({
  withholdPongs: false,
  refuseConnections: false,
  isAway: false,
  fileAnswer: () => undefined,
  blobAnswers: [],
  maintenanceNotice: '',
  peerGateways: [...peers],
});
