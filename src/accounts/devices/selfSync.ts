/**
 * Sends copies of the user's messages, and changes such as pinning a chat, to the other devices in the account's roster. The app cannot add
 * other devices to the roster yet, so for now nothing is sent.
 */
import { isGroupDid, isPersonDid, normalizeDid } from '../../foundation/did';
import {
  MAX_VALID_TIMESTAMP_MS,
  numberInRange,
  parseFields,
  readDid,
  readOneOf,
  readText,
} from '../../foundation/readers';
import type { Did, MessageId } from '../../foundation/records';
import type { Session } from '../../messaging/session';
import type { DeviceRoster } from './deviceRoster';
import type { RevocationRegistry } from './revocationRegistry';

/** Marks a message between the user's devices as the copy of a message that the user has sent. */
export const SELF_SYNC_PREFIX = '__hv:self_sync:v1:';
/** Marks a message between the user's devices as a change of a conversation, such as pinning it. */
export const STATE_SYNC_PREFIX = '__hv:state_sync:v1:';

export type SelfSyncPayload = {
  type: 'self_sync_v1';
  /** The DID of the person or group to whose conversation the message belongs. */
  peerDid: Did;
  /** The message that is copied to the user's other devices, encoded as it was sent to the other person or group. */
  plaintext: string;
  sentAt: MessageId;
  mediaCid?: string;
};

const CONVERSATION_ACTIONS_SYNCED_BETWEEN_DEVICES = ['read', 'pin', 'unpin', 'archive', 'unarchive', 'draft'] as const;
export type StateAction = (typeof CONVERSATION_ACTIONS_SYNCED_BETWEEN_DEVICES)[number];
export type DeviceStateSyncPayload = {
  type: 'device_state_sync_v1';
  action: StateAction;
  peerDid: Did;
  timestamp: number;
  draftText?: string;
};

/** Parses a message between the user's own devices that begins with `prefix`. Null if it names no valid conversation. */
function parse(text: string, prefix: string) {
  const fields = text.startsWith(prefix) ? parseFields(text.slice(prefix.length)) : null;
  const peerDid = normalizeDid(readDid(fields?.peerDid) ?? '');
  return fields && (isPersonDid(peerDid) || isGroupDid(peerDid)) ? { fields, peerDid } : null;
}

export function parseSelfSync(text: string): SelfSyncPayload | null {
  const { fields, peerDid } = parse(text, SELF_SYNC_PREFIX) ?? {};
  const plaintext = readText(fields?.plaintext);
  if (!fields || !peerDid || plaintext === undefined) return null;
  const sentAt = numberInRange(fields.sentAt, 1, MAX_VALID_TIMESTAMP_MS) ?? 0;
  return { type: 'self_sync_v1', peerDid, plaintext, sentAt, mediaCid: readText(fields.mediaCid) };
}

/** Parses a change of a conversation, such as pinning it. Returns null for unknown actions, which a later version may send. */
export function parseStateSync(text: string): DeviceStateSyncPayload | null {
  const { fields, peerDid } = parse(text, STATE_SYNC_PREFIX) ?? {};
  const action = readOneOf(fields?.action, CONVERSATION_ACTIONS_SYNCED_BETWEEN_DEVICES);
  if (!fields || !peerDid || !action) return null;
  const timestamp = numberInRange(fields.timestamp, 1, MAX_VALID_TIMESTAMP_MS) ?? 0;
  return { type: 'device_state_sync_v1', action, peerDid, timestamp, draftText: readText(fields.draftText) };
}

type Deps = {
  services: {
    session: {
      crypto: Pick<Session['crypto'], 'encrypt'>;
      gateway: Pick<Session['gateway'], 'isReady' | 'sendEnvelope'>;
      identity: { did: Did };
    } | null;
    deviceRoster: Pick<DeviceRoster, 'getCurrentDevice' | 'getActiveCompanionDevices'>;
    revocationRegistry: Pick<RevocationRegistry, 'isDeviceRevoked'>;
  };
  now(): number;
};

export function createSelfSync({ services, now }: Deps) {
  /**
   * Sends a text to the account's other devices, without a retry for those that are offline. Returns the number of devices to which it was
   * sent.
   */
  async function tellOthers(tag: string, encode: () => string): Promise<number> {
    const { session, deviceRoster, revocationRegistry } = services;
    if (!session?.gateway.isReady()) return 0;
    const { did } = session.identity;
    const others = deviceRoster.getActiveCompanionDevices(did, deviceRoster.getCurrentDevice(did).deviceDid);
    if (!others.length) return 0;
    const text = encode();
    let told = 0;
    for (const { deviceDid } of others) {
      if (revocationRegistry.isDeviceRevoked(deviceDid)) continue;
      try {
        const envelope = { ...(await session.crypto.encrypt(deviceDid, text)), notify: false };
        if (session.gateway.sendEnvelope(envelope)) told++;
      } catch (error) {
        console.warn(`[${tag}] Failed to sync to companion device ${deviceDid}:`, error);
      }
    }
    return told;
  }

  return {
    selfSyncEngine: {
      /**
       * Sends a copy of a message to the other devices in the account's roster (none yet). Call it after each message that the user has
       * sent.
       */
      syncOutboundToCompanions: (peerDid: Did, plaintext: string, mediaCid?: string): Promise<number> =>
        tellOthers('SelfSyncEngine', () => {
          const payload: SelfSyncPayload = { type: 'self_sync_v1', peerDid, plaintext, sentAt: now(), mediaCid };
          return SELF_SYNC_PREFIX + JSON.stringify(payload);
        }),
    },
    deviceStateSync: {
      /**
       * Tells the other devices in the account's roster (none yet) that the user has read, pinned or archived a chat, or changed its draft.
       */
      broadcastStateChange: (action: StateAction, peerDid: Did, draftText?: string): Promise<number> =>
        tellOthers('DeviceStateSync', () => {
          const payload = { type: 'device_state_sync_v1', action, peerDid, timestamp: now(), draftText } as const;
          return STATE_SYNC_PREFIX + JSON.stringify(payload satisfies DeviceStateSyncPayload);
        }),
    },
  };
}

export type SelfSync = ReturnType<typeof createSelfSync>;
