/** Everything that the gateway client needs from the browser. Tests use their own clock, sockets and channels instead. */
import { KeepAliveBridge } from '../device/keepAliveBridge';
import { readLocal, writeLocal } from '../device/localStore';
import { randomHex, randomIntBelow } from '../foundation/bytes';
import { type GatewayTime, sharedClock } from '../foundation/clock';
import { getDaemonToken, saveDaemonToken } from '../foundation/daemonTokens';
import { fetchWithTimeout } from '../foundation/fetchWithTimeout';
import {
  getCustomGatewayOrigin,
  getSiblingGateways,
  setCurrentGateway,
  setSiblingGateways,
} from '../foundation/origin';
import type { Did } from '../foundation/records';

export type Undo = () => void;

/** The parts of a `WebSocket` that the gateway client uses. */
export type GatewaySocket = {
  readonly readyState: number;
  readonly bufferedAmount: number;
  send(text: string): void;
  close(): void;
  onopen: ((event: never) => void) | null;
  onmessage: ((event: never) => void) | null;
  onclose: ((event: never) => void) | null;
  onerror: ((event: never) => void) | null;
};

/** Values of a WebSocket's `readyState`. */
export const WEBSOCKET_STATE_CONNECTING = 0;
export const WEBSOCKET_STATE_OPEN = 1;

/** The parts of a `BroadcastChannel` that the gateway client uses. */
export type TabChannel = {
  postMessage(message: unknown): void;
  close(): void;
  onmessage: ((event: never) => void) | null;
};

export type GatewayPorts = {
  openSocket(url: string): GatewaySocket;
  /** Opens a broadcast channel between tabs. Null if the browser does not support them. */
  openChannel(name: string): TabChannel | null;
  /** The clock for delays and timeouts, in milliseconds. */
  now(): number;
  /**
   * Call this when asking the gateway for its time, and pass the gateway's answer to the returned function, which sets the app's clock to
   * that time.
   */
  askTime(): (told: GatewayTime) => void;
  /** Runs a function once after a delay. The returned function cancels it. */
  setTimer(run: () => void, delayMs: number): Undo;
  /** A random whole number from 0 to `maxExclusive` - 1. */
  randomBelow(maxExclusive: number): number;
  /** Whether the browser believes that the device is online. False is reliable, but true does not prove that there is a connection. */
  isOnline(): boolean;
  fetch(url: string, options: RequestInit, limitMs: number): Promise<Response>;
  /** The gateway that the user has chosen, or null. The client never switches away from a chosen gateway. */
  customOrigin(): string | null;
  /** The stored list of gateways that serve the same people as the gateway with which the client was created. */
  loadSiblings(): readonly string[];
  saveSiblings(origins: readonly string[], first: string): void;
  /** Called after each login. From then on, all tabs send their https requests to this gateway. */
  setCurrent(origin: string): void;
  /** Identifies this browser to the gateway, so that several tabs count as one device. */
  deviceId(): string | undefined;
  /** Stores the login token for https requests to a gateway. `gatewayUrl` is its WebSocket address. */
  saveToken(did: Did, token: string, gatewayUrl: string): void;
  getToken(did: Did, gatewayUrl: string): string | null;
  /** Lets the phone's background service log in to the same account. */
  syncCredentials(credentials: { gatewayUrl: string; clientPublicKey: Did; token: string }): void;
};

const DEVICE_ID_STORAGE_KEY = 'halvex_gateway_device_v1';

export const browserPorts: GatewayPorts = {
  openSocket: (url) => new WebSocket(url),
  openChannel: (name) => (typeof BroadcastChannel === 'undefined' ? null : new BroadcastChannel(name)),
  now: () => Date.now(),
  askTime: sharedClock.ask,
  setTimer(run, delayMs) {
    const timer = setTimeout(run, delayMs);
    return () => clearTimeout(timer);
  },
  randomBelow: randomIntBelow,
  isOnline: () => globalThis.navigator?.onLine !== false,
  fetch: fetchWithTimeout,
  customOrigin: getCustomGatewayOrigin,
  loadSiblings: getSiblingGateways,
  saveSiblings: setSiblingGateways,
  setCurrent: setCurrentGateway,
  deviceId() {
    const known = readLocal(DEVICE_ID_STORAGE_KEY);
    const id = known || randomHex(16);
    return known || writeLocal(DEVICE_ID_STORAGE_KEY, id) ? id : undefined;
  },
  saveToken: saveDaemonToken,
  getToken: getDaemonToken,
  syncCredentials: (credentials) => void KeepAliveBridge.syncCredentials(credentials),
};
