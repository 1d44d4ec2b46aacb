/**
 * Handles group messages that arrive before their key. Each gets a placeholder in the chat, and its sender is asked for the key. Once the
 * key has arrived, the message replaces the placeholder, sorted by the time at which the gateway accepted it.
 */
import type { GroupCiphertext } from '../../crypto/actions';
import { unsavedMessageName } from '../../crypto/unsavedMessageName';
import { normalizeDid, sameDid } from '../../foundation/did';
import { senderDisplayName } from '../../foundation/displayNames';
import type { ChatMessage, Did, GroupId, MessageId, Time } from '../../foundation/records';
import { translate } from '../../foundation/translate';
import type { Arrival } from '../../messaging/arrival';
import { findTarget } from '../../messaging/controlKinds';
import { messagesOf, updateMessages } from '../../messaging/conversations';
import { freeMessageId, lowestId } from '../../messaging/messageReducers';
import { placeRows } from '../../messaging/placeMessages';
import { clockTimeLabel } from '../../messaging/wording/timeLabels';
import { encodeDecryptFailControl, parsePeerControl } from '../../protocol/controlMessage';
import type { PayloadOf } from '../../protocol/groups/parseGroupPayload';
import { decodeEnvelope, splitSendingDetails } from '../../protocol/messageEnvelope';
import type { GroupDeps } from '../groupServices';
import { loadTexts } from '../loadTexts';
import { createKeyRequests, type Key } from './keyRequests';
import { asOlder, createLateMessageStore, type GroupRetryEntry } from './lateMessageStore';
import { createMessageRequests } from './olderMessages';
import type { PayloadOutbox } from './payloadOutbox';

/**
 * The result of decrypting a message. "repeat": the message was decrypted before. "keyless": its key has not arrived yet. "unreadable":
 * its key does not decrypt it. "older": its key only opens later messages.
 */
export type Opened = { text: string } | 'repeat' | 'keyless' | 'unreadable' | 'older';

type Parts = {
  payloads: PayloadOutbox;
  open(sk: GroupCiphertext): Promise<Opened>;
  take(text: string, arrival: Arrival): Promise<void>;
};

/** Messages that are sent again are not encrypted with a group's key, so they have this in place of its id. */
const PLACEHOLDER_KEY_ID_FOR_RESENT_GROUP_MESSAGES = '-'.repeat(22);

/** Removes the delivery id, so that handling this entry does not confirm the message to the gateway. */
const withoutDelivery = (entry: GroupRetryEntry): GroupRetryEntry => ({ ...entry, deliveryId: undefined });

export function createLateMessages(
  { store, services, kv, now, clock, nextMessageId }: GroupDeps,
  { payloads, open, take }: Parts,
) {
  const waiting = createLateMessageStore(kv, clock);
  const keyRequests = createKeyRequests({ store, services }, payloads);
  const textRequests = createMessageRequests({ store, services }, { payloads, waiting });
  /** Messages that were decrypted and are shown in the chat, but that are not saved yet. */
  const settling = new Set<MessageId>();

  function placeholder({ threadDid: groupId, senderDid, relayedAt, fromMe }: Arrival): ChatMessage {
    const { contacts, conversations, myIdentity } = store.get();
    const taken = new Set(messagesOf(conversations, groupId).map(({ id }) => id));
    // The id of a message is made from its time. Another message may have the same time, so find an id that is still free.
    const id = freeMessageId(taken, relayedAt);
    return {
      id,
      sender: senderDisplayName(senderDid, contacts, myIdentity),
      senderDid,
      text: encodeDecryptFailControl('group', true),
      time: clockTimeLabel(relayedAt),
      isSelf: fromMe,
      canSyncGroup: true,
      groupId,
    };
  }

  const entryOf = (sk: GroupCiphertext, arrival: Arrival, row: ChatMessage | null = null): GroupRetryEntry => {
    const { senderDid, relayedAt: receivedAt, fromMe, delivery } = arrival;
    return {
      senderDid,
      sk,
      msgLocalId: row?.id ?? nextMessageId(),
      receivedAt,
      arrivedAt: now(),
      deliveryId: delivery.delivery_id,
      fromMe,
      isSignal: !row || undefined,
    };
  };

  /** Returns the ids of the placeholders in the chat of this group. Each placeholder stands for a message that cannot be decrypted yet. */
  const placeholdersIn = (groupId: GroupId): MessageId[] =>
    messagesOf(store.get().conversations, groupId).flatMap(({ id, canSyncGroup }) => (canSyncGroup ? id : []));

  /**
   * Removes placeholders of messages that no longer wait for their key. They can be left over if another tab stored them again, or if the
   * page was closed while they were being replaced.
   */
  function dropOrphans(groupId: GroupId, placeholders: readonly MessageId[], entries: readonly GroupRetryEntry[]) {
    const waits = new Set(entries.flatMap(({ msgLocalId, isGivenUp }) => (isGivenUp ? [] : msgLocalId)));
    const orphans = new Set(placeholders.filter((id) => !waits.has(id)));
    if (!orphans.size || !store.get().isCryptoLeader) return;
    store.set('conversations', (all) =>
      updateMessages(all, groupId, (rows) => rows.filter(({ id, canSyncGroup }) => !canSyncGroup || !orphans.has(id))),
    );
  }

  const changeRow = (groupId: GroupId, id: MessageId, change: (row: ChatMessage) => ChatMessage[]) =>
    store.set('conversations', (all) =>
      updateMessages(all, groupId, (rows) =>
        rows.flatMap((row) => (row.id === id && row.canSyncGroup ? change(row) : [row])),
      ),
    );

  async function settle(groupId: GroupId, entry: GroupRetryEntry, opened: Opened | 'expired' | 'gone'): Promise<void> {
    const { senderDid, sk, msgLocalId, receivedAt: relayedAt, fromMe } = entry;
    if (opened === 'expired' || opened === 'gone') {
      await loadTexts();
      const text = translate(opened === 'gone' ? 'groupErr.textGone' : 'groupErr.keyExpired');
      // Store the time at which the gateway accepted the message with the placeholder. If the gateway delivers the message again, `isShown`
      // recognises the message by this time.
      const takenAt = relayedAt;
      return changeRow(groupId, msgLocalId, (row) => [{ ...row, text, takenAt, canSyncGroup: undefined }]);
    }
    changeRow(groupId, msgLocalId, () => []);
    if (typeof opened === 'string') return;
    const delivery = { envelope: { type: 'GROUP_FANOUT', sender_did: senderDid, sk }, relayed_at: relayedAt } as const;
    await take(opened.text, { delivery, senderDid, threadDid: groupId, relayedAt, fromMe });
  }

  /**
   * Once the conversation is saved, tells the gateway and the crypto worker to delete their copies of these messages, and removes the
   * messages from the list of those that wait for their key. The gateway keeps its copies of expired messages.
   */
  function finish(groupId: GroupId, entries: readonly GroupRetryEntry[]) {
    const ids = entries.map(({ msgLocalId }) => msgLocalId);
    if (!ids.length) return;
    for (const id of ids) settling.add(id);
    const isRead = (entry: GroupRetryEntry) => !waiting.isExpired(entry);
    async function settle() {
      services.session?.gateway.confirmSaved(entries.filter(isRead).flatMap(({ deliveryId }) => deliveryId ?? []));
      await waiting.settle(groupId, ids);
      for (const id of ids) settling.delete(id);
      await services.session?.crypto.confirmSaved(
        entries.map(({ sk }) => unsavedMessageName(sk.id, sk.sender_did, sk.group_id)),
      );
    }
    // If the messages cannot be removed from the list of those that wait for their key, the app tries that again after its next start.
    const report = (error: unknown) => console.warn('[LateMessages] not settled', error);
    services.stateSaver.onSaved(() => void settle().catch(report));
  }

  /**
   * Whether this is a reaction or edit that arrived before the message to which it belongs. That message may be waiting for its key, or
   * the gateway has lost it and its writer's app will send it again.
   */
  function isAhead(text: string, senderDid: Did, groupId: GroupId): boolean {
    const control = parsePeerControl(text);
    if (!control || !('msgId' in control)) return false;
    services.inboundMessages.flush();
    const state = store.get();
    if (findTarget(control, { senderDid, threadDid: groupId }, state)) return false;
    // A reaction to a message that the user has deleted is dropped. Otherwise the gateway would keep it and deliver it with each login.
    if (services.historyStore.findDeleted()(groupId, control.msgId)) return false;
    const thread = messagesOf(state.conversations, groupId);
    const isOlder = thread.length > 0 && control.msgId < lowestId(thread);
    return !isOlder || thread.some(({ canSyncGroup }) => canSyncGroup);
  }

  /** Called with messages and signals that no key will decrypt. Asks the writers to send the messages again, and drops the signals. */
  async function requestFromWriters(groupId: GroupId, entries: readonly GroupRetryEntry[]): Promise<void> {
    if (!entries.length) return;
    const shown = new Set(placeholdersIn(groupId));
    const texts = entries.filter(({ msgLocalId }) => shown.has(msgLocalId));
    await waiting.noteOlder(
      groupId,
      texts.map(({ msgLocalId }) => msgLocalId),
    );
    const signals = entries.filter((entry) => !texts.includes(entry));
    // If the user has another device, do not confirm these signals to the gateway, because that device may be able to decrypt them.
    finish(groupId, services.otherDevice.isKnown() ? signals.map(withoutDelivery) : signals);
    textRequests.askSoon(groupId);
  }

  async function openLate(entry: GroupRetryEntry): Promise<Opened | 'expired'> {
    if (waiting.isExpired(entry)) return 'expired';
    return entry.text === undefined ? open(entry.sk) : { text: entry.text };
  }

  return {
    isAhead,

    /** Whether a reaction or edit arrived before this message and waits for it. */
    async isAwaited(groupId: GroupId, message: string): Promise<boolean> {
      const { id } = decodeEnvelope(message);
      return id !== undefined && waiting.isAwaited(groupId, id);
    },

    /**
     * Whether the chat already shows this message. The gateway delivers it again if it was not confirmed, for example because another tab
     * took over the connection.
     */
    isShown: ({ threadDid: groupId, senderDid, relayedAt }: Arrival): boolean =>
      messagesOf(store.get().conversations, groupId).some(
        (row) => row.takenAt === relayedAt && !row.isSystem && sameDid(row.senderDid, senderDid),
      ),

    /**
     * Keeps a message that cannot be read yet. Its placeholder is shown when this returns, and stored when `isStored` resolves. Envelopes
     * that do not notify their readers are signals and get no placeholder.
     */
    keep(
      sk: GroupCiphertext,
      arrival: Arrival,
      opened: Exclude<Opened, 'repeat'>,
    ): { isStored?: Promise<void>; isRead: boolean } {
      const groupId = arrival.threadDid;
      if (typeof opened !== 'string')
        return { isStored: waiting.enqueue(groupId, { ...entryOf(sk, arrival), text: opened.text }), isRead: false };
      const row = arrival.delivery.envelope.notify === false ? null : placeholder(arrival);
      // If the user has another device, do not confirm this signal to the gateway, because that device may be able to decrypt it.
      if (opened === 'older' && !row) return { isRead: !services.otherDevice.isKnown() };
      // Only the tab that received the message adds the placeholder to the chat. Other tabs read it from the disk. If each tab added its
      // own, the placeholder would come back after it was removed.
      if (row) placeRows(store, [{ threadDid: groupId, message: row }]);
      const entry = entryOf(sk, arrival, row);
      if (opened === 'older') textRequests.askSoon(groupId);
      else if (opened === 'keyless') keyRequests.askLater(groupId, entry);
      else keyRequests.ask(groupId, entry);
      return { isStored: waiting.enqueue(groupId, opened === 'older' ? asOlder(entry) : entry), isRead: false };
    },

    /**
     * Whether this device has already stored the message because it waits for its key. The gateway may keep a message for another device,
     * and then delivers it here again with each login, even after this device has given up waiting for the key.
     */
    isWaiting: (sk: GroupCiphertext, { threadDid: groupId, senderDid }: Arrival): Promise<boolean> =>
      waiting.has(groupId, { senderDid, sk }),

    /**
     * Tries again to read the waiting messages, or only those that need `key`. Returns how many messages waited for a key, and how many
     * still do.
     */
    async drain(groupId: GroupId, key?: Key): Promise<{ waiting: number; left: number }> {
      if (key) keyRequests.use(groupId, key);
      const isWaiting = (entry: GroupRetryEntry) => !entry.isGivenUp && !settling.has(entry.msgLocalId);
      const isFor = (entry: GroupRetryEntry) => (entry.isOlder ? waiting.isExpired(entry) : isForKey(entry));
      const isForKey = ({ senderDid, sk, text }: GroupRetryEntry) =>
        !key || text !== undefined || (sameDid(senderDid, key.senderDid) && sk.chain_id === key.chainId);
      const placeholders = placeholdersIn(groupId);
      const kept = await waiting.list(groupId);
      dropOrphans(groupId, placeholders, kept);
      const all = kept.filter(isWaiting).sort((a, b) => a.receivedAt - b.receivedAt);
      const entries = all.filter(isFor);
      // Only a limited number of keys is requested from a member at the same time. One has arrived, so another one can be requested.
      for (const entry of all)
        if (sameDid(entry.senderDid, key?.senderDid) && !isFor(entry)) keyRequests.ask(groupId, entry);
      const asked = all.filter((entry) => entry.isOlder && !isFor(entry));
      if (asked.length) textRequests.askSoon(groupId);
      const opened = await Promise.all(entries.map(openLate));
      const settled: GroupRetryEntry[] = [];
      const older = entries.filter((_, i) => opened[i] === 'older');
      for (const [i, entry] of entries.entries()) {
        const late = opened[i]!;
        if (late === 'keyless') keyRequests.need(groupId, entry);
        if (late === 'keyless' || late === 'unreadable') keyRequests.ask(groupId, entry);
        else if (late === 'older') continue;
        else if (typeof late === 'string' || !isAhead(late.text, entry.senderDid, groupId)) {
          await settle(groupId, entry, late);
          settled.push(entry);
        } else if (entry.text === undefined) {
          // This reaction or edit can be decrypted now, but the message to which it belongs is still missing.
          await waiting.enqueue(groupId, { ...entry, msgLocalId: nextMessageId(), isSignal: true, text: late.text });
          settled.push(withoutDelivery(entry));
        }
      }
      services.inboundMessages.flush();
      finish(groupId, settled);
      await requestFromWriters(groupId, older);
      const keyless = [...entries, ...asked].filter(({ text }) => text === undefined);
      return { waiting: keyless.length, left: keyless.filter((entry) => !settled.includes(entry)).length };
    },

    /**
     * Receives messages that their writer has sent again to the user only. A message that this device had requested gets its place in the
     * chat by the time at which the gateway first accepted it, not by the time that its writer names now.
     */
    async takeAgain(
      groupId: GroupId,
      { texts, unsent, gone, lostKey }: Omit<PayloadOf<'group_missed'>, 'kind' | 'groupId'>,
      arrival: Arrival,
    ): Promise<void> {
      const { senderDid } = arrival;
      const isTheirs = (entry: GroupRetryEntry) => !entry.isGivenUp && sameDid(entry.senderDid, senderDid);
      const theirs = (await waiting.list(groupId)).filter(isTheirs);
      if (lostKey) {
        keyRequests.answered(groupId, { senderDid, chainId: lostKey });
        const isLost = ({ sk, text, isOlder }: GroupRetryEntry) => sk.chain_id === lostKey && !text && !isOlder;
        return requestFromWriters(groupId, theirs.filter(isLost));
      }
      const asked = theirs.filter(({ isOlder }) => isOlder);
      const settled: GroupRetryEntry[] = [];
      const find = (takenAt: Time | undefined) => {
        const entry = asked.find((one) => one.receivedAt === takenAt && !settling.has(one.msgLocalId));
        // The list of messages that wait for their key may contain a message twice, because one tab stored it just before another tab took
        // over the connection.
        for (const copy of asked.filter(({ sk }) => sk.id === entry?.sk.id)) {
          // Mark the message as handled now, because the writer may send it several times at the same moment.
          settling.add(copy.msgLocalId);
          settled.push(copy);
          if (copy !== entry) changeRow(groupId, copy.msgLocalId, () => []);
        }
        return entry;
      };
      for (const text of texts) {
        const entry = find(splitSendingDetails(text).takenAt);
        if (entry) await settle(groupId, entry, { text });
        else if (isAhead(text, senderDid, groupId)) {
          // Messages that are sent again are not encrypted with the group's key, so there is no ciphertext to store.
          const sk = {
            id: text,
            group_id: groupId,
            sender_did: senderDid,
            chain_id: PLACEHOLDER_KEY_ID_FOR_RESENT_GROUP_MESSAGES,
          };
          await waiting.enqueue(groupId, withoutDelivery({ ...entryOf(sk, arrival), text }));
        } else await take(text, { ...arrival, threadDid: groupId });
      }
      for (const entry of unsent.map(find)) if (entry) await settle(groupId, entry, 'repeat');
      // Some messages may not exist on the writer's device any more. One notice in the chat stands for all of them.
      const [first, ...others] = gone.flatMap((takenAt) => find(takenAt) ?? []);
      if (first) await settle(groupId, first, 'gone');
      for (const entry of others) await settle(groupId, entry, 'repeat');
      services.inboundMessages.flush();
      finish(groupId, settled);
    },

    /** How many messages wait for their key or for an answer of their writer. */
    countWaiting: async (groupId: GroupId): Promise<number> =>
      (await waiting.list(groupId)).filter(
        ({ text, isGivenUp, msgLocalId }) => text === undefined && !isGivenUp && !settling.has(msgLocalId),
      ).length,

    /** Groups in which messages wait to be decrypted, or whose chats still contain placeholders for such messages. */
    async groupIds(): Promise<GroupId[]> {
      const groups = store.get().groups.map(({ id }) => normalizeDid(id));
      const shown = groups.filter((id) => placeholdersIn(id).length > 0);
      return [...new Set([...(await waiting.listGroupIdsWithPending()), ...shown])];
    },
    answered: keyRequests.answered,
    forgetAsked(did: Did): (Key & { groupId: GroupId })[] {
      textRequests.askAgain(did);
      return keyRequests.forgetAsked(did);
    },
    beginAnew(): void {
      keyRequests.beginAnew();
      textRequests.beginAnew();
      waiting.beginAnew();
    },
  };
}
