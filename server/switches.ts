/** Switches by which tests make the gateway misbehave. Only code in the same process can use them. */
import type { GatewayEvent } from '../src/gateway/wire';

export type Switches = {
  /** If true, the gateway does not answer heartbeats, as on a connection that broke without an error. */
  withholdPongs: boolean;
  /** If true, the gateway refuses new WebSockets. */
  refuseConnections: boolean;
  /** If true, the gateway answers nothing at all, as if its process had ended. */
  isAway: boolean;
  /**
   * Called for each request for a file of the page. If it returns an object, the gateway waits for the promise `after` before it answers,
   * or answers with the error `status`.
   */
  fileAnswer(path: string): { after?: Promise<void>; status?: number } | undefined;
  /**
   * How the gateway answers the next uploads, with one entry for each. An answer can wait for `after` and for `delayMs`, be sent `repeat`
   * more times, or be replaced by `instead`.
   */
  blobAnswers: { after?: Promise<unknown>; delayMs?: number; repeat?: number; instead?: GatewayEvent }[];
  /** The text of a notice that all users see. Empty if there is none. */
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
