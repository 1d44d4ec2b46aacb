/** Everything the gateway client needs of its surroundings. Tests pass their own clock, sockets and channels. */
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

/** What is used of a `WebSocket`. */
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

/** Values of `readyState`. */
export const CONNECTING = 0;
export const OPEN = 1;

/** What is used of a `BroadcastChannel`. */
export type TabChannel = {
  postMessage(message: unknown): void;
  close(): void;
  onmessage: ((event: never) => void) | null;
};

export type GatewayPorts = {
  openSocket(url: string): GatewaySocket;
  /** Null where there are no broadcast channels. */
  openChannel(name: string): TabChannel | null;
  /** Pauses and time-outs go by this clock. */
  now(): number;
  /** Call it when asking the gateway for its time, and give the answer to what it returns. */
  askTime(): (told: GatewayTime) => void;
  /** Runs once; the undo cancels it. */
  setTimer(run: () => void, delayMs: number): Undo;
  /** A whole number from 0 to `maxExclusive` - 1. */
  randomBelow(maxExclusive: number): number;
  /** What the platform says of the network; false is reliable, true is not. */
  isOnline(): boolean;
  fetch(url: string, options: RequestInit, limitMs: number): Promise<Response>;
  /** The gateway that the user chose; with one the client stays there. */
  customOrigin(): string | null;
  /** Those that serve the same people as the first gateway, as it last named them. */
  loadSiblings(): readonly string[];
  saveSiblings(origins: readonly string[], first: string): void;
  /** Logged in at this origin: from now on the requests of all tabs go there. */
  setCurrent(origin: string): void;
  /** Names this browser to the gateway, whichever of its tabs is connected. */
  deviceId(): string | undefined;
  /** Tokens for the HTTPS interface of the gateway with this socket address. */
  saveToken(did: Did, token: string, gatewayUrl: string): void;
  getToken(did: Did, gatewayUrl: string): string | null;
  /** Lets the phone's background service connect with the same identity. */
  syncCredentials(credentials: { gatewayUrl: string; clientPublicKey: Did; token: string }): void;
};

const DEVICE_KEY = 'halvex_gateway_device_v1';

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
    const known = readLocal(DEVICE_KEY);
    const id = known || randomHex(16);
    return known || writeLocal(DEVICE_KEY, id) ? id : undefined;
  },
  saveToken: saveDaemonToken,
  getToken: getDaemonToken,
  syncCredentials: (credentials) => void KeepAliveBridge.syncCredentials(credentials),
};
