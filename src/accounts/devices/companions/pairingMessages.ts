/** The messages between two pages of one browser that are being paired, and the invite by which they find each other. */
import { randomHex } from '../../../foundation/bytes';
import { readFields, readFilledText, readOneOf, readText, readTime } from '../../../foundation/readers';

/** How long an invite is valid by which two pages of this browser are paired, as if they were two devices. */
export const PAIRING_INVITE_TTL_MS = 300_000;
const SIMULATED_PAIRING_INVITE_VERSION = 'hv_pair_v1';
const SIMULATED_PAIRING_INVITE_URL_SCHEME = 'halvex://';

export type PairingInvite = {
  version: string;
  sessionId: string;
  initiatorDeviceId: string;
  initiatorDeviceName: string;
  ephemeralPubKey: string;
  createdAt: number;
  expiresAt: number;
};

const SIMULATED_PAIRING_MESSAGE_TYPES = [
  'PAIR_HELLO',
  'PAIR_HELLO_ACK',
  'PAIR_SAS_CONFIRMED',
  'PAIR_SAS_REJECTED',
  'PAIR_AUTH_TICKET',
  'PAIR_COMPLETE',
  'PAIR_CANCEL',
] as const;

export type PairingMessage = {
  type: (typeof SIMULATED_PAIRING_MESSAGE_TYPES)[number];
  sessionId: string;
  senderDeviceId: string;
  senderDeviceName: string;
  ephemeralPubKey: string;
  sasCode?: string;
  authToken?: string;
  timestamp: number;
};

/** Returns null for anything that is no valid pairing message, because every page of this origin can post to the channel. */
export function readPairingMessage(value: unknown): PairingMessage | null {
  const fields = readFields(value);
  const type = readOneOf(fields?.type, SIMULATED_PAIRING_MESSAGE_TYPES);
  const [sessionId, senderDeviceId] = [
    readFilledText(fields?.sessionId, 200),
    readFilledText(fields?.senderDeviceId, 200),
  ];
  const ephemeralPubKey = readFilledText(fields?.ephemeralPubKey, 200);
  if (!fields || !type || !sessionId || !senderDeviceId || !ephemeralPubKey) return null;
  return {
    type,
    sessionId,
    senderDeviceId,
    senderDeviceName: readText(fields.senderDeviceName, 200) ?? '',
    ephemeralPubKey,
    sasCode: readText(fields.sasCode),
    authToken: readText(fields.authToken),
    timestamp: readTime(fields.timestamp) ?? 0,
  };
}

/** A channel between the pages of this browser. Nothing leaves the browser. */
export type PairingPort = {
  post(message: PairingMessage): void;
  onMessage(hear: (message: unknown) => void): void;
  close(): void;
};
export type OpenPort = (sessionId: string) => PairingPort;

export function openPairingPort(sessionId: string): PairingPort {
  const channel = new BroadcastChannel(`hv_pair_${sessionId}`);
  return {
    post: (message) => channel.postMessage(message),
    onMessage(hear) {
      channel.onmessage = ({ data }) => hear(data);
    },
    close: () => channel.close(),
  };
}

export const newSessionId = (now: number): string => `pair_${now}_${randomHex(4)}`;

export const inviteOf = (
  {
    sessionId,
    deviceId,
    deviceName,
    ephemeralPubKey,
  }: { [K in 'sessionId' | 'deviceId' | 'deviceName' | 'ephemeralPubKey']: string },
  createdAt: number,
): PairingInvite => ({
  version: SIMULATED_PAIRING_INVITE_VERSION,
  sessionId,
  initiatorDeviceId: deviceId,
  initiatorDeviceName: deviceName,
  ephemeralPubKey,
  createdAt,
  expiresAt: createdAt + PAIRING_INVITE_TTL_MS,
});

export function serializeInviteToUri(invite: PairingInvite): string {
  const query = new URLSearchParams({
    v: invite.version,
    sid: invite.sessionId,
    did: invite.initiatorDeviceId,
    name: invite.initiatorDeviceName,
    pk: invite.ephemeralPubKey,
    ts: String(invite.createdAt),
    exp: String(invite.expiresAt),
  });
  return `${SIMULATED_PAIRING_INVITE_URL_SCHEME}pair?${query}`;
}

/** Reads the link of an invite to pair two devices. Does not check whether the invite has expired. */
export function parseInviteUri(text: string, now: number): PairingInvite | null {
  const [, query] = /^(?:halvex|https?):\/\/[^?#]*\?([^#]*)/i.exec(text.trim()) ?? [];
  const fields = new URLSearchParams(query);
  const [sessionId, deviceId, ephemeralPubKey] = ['sid', 'did', 'pk'].map((name) => fields.get(name));
  if (!sessionId || !deviceId || !ephemeralPubKey) return null;
  const time = (name: string) => Number.parseInt(fields.get(name) ?? '', 10);
  return {
    version: fields.get('v') || SIMULATED_PAIRING_INVITE_VERSION,
    sessionId,
    initiatorDeviceId: deviceId,
    initiatorDeviceName: fields.get('name') || 'Halvex Device',
    ephemeralPubKey,
    createdAt: time('ts') || now,
    expiresAt: time('exp') || now + PAIRING_INVITE_TTL_MS,
  };
}
