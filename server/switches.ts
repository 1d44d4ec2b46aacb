/** How a test makes the gateway misbehave. Nothing here is reachable from outside the process. */
import type { GatewayEvent } from '../src/gateway/wire';

export type Switches = {
  /** Heartbeats go unanswered, as on a line that died silently. */
  withholdPongs: boolean;
  /** New sockets are refused. */
  refuseConnections: boolean;
  /** Nobody gets an answer any more, as if the process had ended. */
  isAway: boolean;
  /** What happens to the answer with a file of the page, `after` whatever it waits for. */
  fileAnswer(path: string): { after?: Promise<void>; status?: number } | undefined;
  /** What happens to the answer to the next upload, `after` whatever it waits for; each entry is used once. */
  blobAnswers: { after?: Promise<unknown>; delayMs?: number; repeat?: number; instead?: GatewayEvent }[];
  /** Shown to everybody while it is not empty. */
  maintenanceNotice: string;
  /** Where the other gateways are that clients may go on with. */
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
