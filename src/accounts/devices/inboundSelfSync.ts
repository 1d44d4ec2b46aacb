/** Handles what the user's other devices send: copies of sent messages, changes to a conversation, and contacts. */

import type { App } from '../../foundation/app';
import { isGroupDid, sameDid } from '../../foundation/did';
import { hasExpired } from '../../foundation/expiry';
import { parseFields, readFields, readList } from '../../foundation/readers';
import type { Contact } from '../../foundation/records';
import { addTexts } from '../../foundation/texts/catalogs';
import { translate } from '../../foundation/translate';
import type { Arrival } from '../../messaging/arrival';
import { updateContact } from '../../messaging/contactList';
import { createOwnMessage } from '../../messaging/createOwnMessage';
import { placeRows } from '../../messaging/placeMessages';
import { readBackupContact } from '../../messaging/stored/backupContact';
import { clampMessageId, decodeEnvelope, limitText } from '../../protocol/messageEnvelope';
import {
  type DeviceStateSyncPayload,
  parseSelfSync,
  parseStateSync,
  SELF_SYNC_PREFIX,
  type SelfSyncPayload,
  STATE_SYNC_PREFIX,
} from './selfSync';

const MAX_CONTACTS_PER_DEVICE_SYNC_MESSAGE = 20_000;

/**
 * Whether a text may be a message between the user's own devices. For most texts, the first characters are enough to tell, because this
 * runs for every incoming message.
 */
const isForDevices = (text: string): boolean =>
  text.startsWith(SELF_SYNC_PREFIX) ||
  text.startsWith(STATE_SYNC_PREFIX) ||
  (text.startsWith('{') && /"kind"\s*:\s*"device_sync_re(q|sp)"/.test(text));

type Deps = App & { now(): number };

export function createInboundSelfSync({ store, services, now }: Deps) {
  /**
   * Adds a message that the user has sent on another device. Its encoded text contains an id, by which receipts, reactions and replies
   * refer to it.
   */
  function addMirrored({ peerDid: threadDid, plaintext, sentAt }: SelfSyncPayload, { relayedAt }: Arrival) {
    const { myIdentity: me } = store.get();
    const text = limitText(plaintext);
    const { expireAt } = decodeEnvelope(text);
    const id = clampMessageId(sentAt || undefined, relayedAt);
    if (!me || hasExpired({ expireAt }, now())) return;
    const message = {
      ...createOwnMessage(me, id, text),
      status: 'sent' as const,
      ...(isGroupDid(threadDid) && { groupId: threadDid }),
    };
    for (const row of placeRows(store, [{ threadDid, message }])) services.otherTabs.post(threadDid, row.message);
  }

  function applyState({ action, peerDid, timestamp }: DeviceStateSyncPayload) {
    const change = (fields: Partial<Contact>) =>
      store.set('contacts', (all) => updateContact(all, peerDid, (contact) => ({ ...contact, ...fields })));
    if (action === 'read') services.unread.clear(peerDid);
    if (action === 'pin') change({ pinned: true, pinnedAt: timestamp });
    if (action === 'unpin') change({ pinned: false, pinnedAt: undefined });
    if (action === 'archive' || action === 'unarchive') change({ archived: action === 'archive' });
    // The action `draft` is ignored: a draft stays on the device where the user is writing it.
  }

  async function answerWithContacts({ senderDid }: Arrival) {
    const contacts = store.get().contacts.filter(({ isAi }) => !isAi);
    const text = JSON.stringify({ kind: 'device_sync_resp', data: { contacts }, ts: now() });
    const { session } = services;
    try {
      const envelope = await session?.crypto.encrypt(senderDid, text);
      if (envelope) session?.gateway.sendEnvelope({ ...envelope, notify: false });
    } catch (error) {
      console.warn('[InboundDispatcher] device sync resp failed', error);
    }
  }

  /** Adds contacts that only the other device has. Existing contacts do not change, because the other device may be outdated. */
  async function addContacts(data: unknown) {
    const contacts = readList(readFields(data)?.contacts, MAX_CONTACTS_PER_DEVICE_SYNC_MESSAGE, readBackupContact);
    if (!contacts) return;
    const [{ addPeople }, { backupTexts }] = await Promise.all([
      import('../backup/applyRestoredHistory'),
      import('../backup/texts'),
    ]);
    await addPeople({ store, services }, contacts);
    addTexts({ backup: backupTexts });
    services.toast(translate('backup.multiDeviceSyncDone'));
  }

  async function take(text: string, arrival: Arrival): Promise<boolean> {
    const me = store.get().myIdentity?.did ?? '';
    // Ignore messages that claim to come from the account's own DID. A former device still has the account's key, and could fake them.
    if (sameDid(arrival.senderDid, me) || !services.deviceRoster.isOwnDevice(me, arrival.senderDid)) return false;
    if (text.startsWith('{')) {
      const { kind, data } = parseFields(text) ?? {};
      if (kind === 'device_sync_req') await answerWithContacts(arrival);
      else if (kind === 'device_sync_resp') await addContacts(data);
      else return false;
      return true;
    }
    const [mirrored, state] = [parseSelfSync(text), parseStateSync(text)];
    if (mirrored) addMirrored(mirrored, arrival);
    if (state) applyState(state);
    return mirrored !== null || state !== null;
  }

  /** Handles what the account's other devices send, if they are in its device roster. Returns false for all other messages. */
  return (text: string, arrival: Arrival): boolean | Promise<boolean> => isForDevices(text) && take(text, arrival);
}

export type InboundSelfSync = ReturnType<typeof createInboundSelfSync>;
