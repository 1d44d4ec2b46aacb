/**
 * What arrives for a group: whose word counts is judged by the group's log, then it is opened and takes the way of every other
 * message. What lacks its key waits, and its sender is asked for it.
 */
import type { GroupCiphertext } from '../../crypto/actions';
import { includesDid, normalizeDid, sameDid } from '../../foundation/did';
import { senderDisplayName } from '../../foundation/displayNames';
import { parseFields, readFields, readWhole } from '../../foundation/readers';
import type { ChatMessage, Did, GroupId, GroupRecord, MessageId } from '../../foundation/records';
import { translate } from '../../foundation/translate';
import type { RelayEnvelope } from '../../gateway/wire';
import type { Arrival } from '../../messaging/arrival';
import { findContact, findGroup, upsertGroupContact } from '../../messaging/contactList';
import { isConfirmedPeer } from '../../messaging/contacts/isConfirmedPeer';
import { messagesOf, updateMessages } from '../../messaging/conversations';
import { inTurn } from '../../messaging/inTurn';
import { findMessage, freeMessageId } from '../../messaging/messageReducers';
import { placeRows } from '../../messaging/placeMessages';
import { isDuplicateCryptoError, isUnreadableError } from '../../messaging/receiving/sessionRecovery';
import { clockTimeLabel } from '../../messaging/wording/timeLabels';
import { encodeDecryptFailControl, parsePeerControl } from '../../protocol/controlMessage';
import { skRequestPayload } from '../../protocol/groups/groupPayloads';
import { parsePayload, readInviteLink } from '../../protocol/groups/parseGroupPayload';
import type { GroupDeps } from '../createGroups';
import { loadTexts } from '../loadTexts';
import type { Letters } from './letters';
import { createWaitingTexts, type GroupRetryEntry } from './waitingTexts';

/** A key that was just handed over comes by itself. */
const ASK_AFTER_MS = 3_000;
/** Of a connection: whoever writes for groups that nobody here knows only has so many logs read. */
const MOST_UNKNOWN = 300;

/** Whoever is put into a group by strangers gives it nothing before they write there. */
export const standingWith = (state: Parameters<typeof isConfirmedPeer>[0], did: Did): GroupRecord['standing'] =>
  isConfirmedPeer(state, did) ? undefined : 'unconfirmed';

type Opened = { text: string } | 'repeat' | 'keyless' | 'unreadable';

const warn = (event: string, ...details: unknown[]) => console.warn(`[InboundDispatcher] ${event}`, ...details);

export function createGroupTexts({ store, services, kv, now, nextMessageId }: GroupDeps, letters: Letters) {
  const waiting = createWaitingTexts(kv, now);
  const turns = new Map<GroupId, ReturnType<typeof inTurn>>();
  const turnOf = (groupId: GroupId) => {
    const turn = turns.get(groupId) ?? inTurn();
    turns.set(groupId, turn);
    return turn;
  };
  /** Of groups without a record, once on each connection. */
  const lookups = new Map<GroupId, Promise<void>>();
  /** Who was asked for a key and has not sent one since, and for which messages: an answer that does not help is none to repeat. */
  const asked = new Set<string>();
  /** Shown again, but not stored yet. */
  const settling = new Set<MessageId>();

  /** Whether both belonged to the group when the gateway took it. */
  function counts(groupId: GroupId, senderDid: Did, relayedAt: number): boolean {
    const records = [services.groupLogs.logged(groupId), findGroup(store.get().groups, groupId)];
    const isIn = (did: Did) =>
      records.some((group) => group && !group.isClosed && includesDid(group.members, did)) ||
      relayedAt < (services.groupLogs.wentAt(groupId, did) ?? 0);
    return isIn(senderDid) && isIn(store.get().myIdentity?.did ?? '');
  }

  async function isFromMember(groupId: GroupId, { senderDid, relayedAt }: Arrival, seq: number): Promise<boolean> {
    const { groupLogs } = services;
    const isUnknown = !findGroup(store.get().groups, groupId);
    if (isUnknown && !lookups.has(groupId)) {
      if (lookups.size >= MOST_UNKNOWN) return false;
      groupLogs.begin(groupId, { standing: standingWith(store.get(), senderDid) });
      lookups.set(groupId, groupLogs.whenRead(groupId));
    }
    await (isUnknown ? lookups.get(groupId) : groupLogs.whenRead(groupId));
    if (counts(groupId, senderDid, relayedAt)) return true;
    // Its sender may know of a change that has not come here yet.
    if (seq > groupLogs.seqOf(groupId)) await groupLogs.readUpTo(groupId, seq);
    return counts(groupId, senderDid, relayedAt);
  }

  async function open(sk: GroupCiphertext): Promise<Opened> {
    const { session } = services;
    if (!session) throw new Error('Not connected');
    try {
      return { text: await session.crypto.groupDecrypt(sk) };
    } catch (error) {
      if (isDuplicateCryptoError(error)) return 'repeat';
      if (!isUnreadableError(error)) throw error;
      return /session not established/i.test(String(error)) ? 'keyless' : 'unreadable';
    }
  }

  async function take(text: string, arrival: Arrival): Promise<void> {
    const { threadDid: groupId, senderDid } = arrival;
    if (await services.inboundControls(text, arrival)) return;
    const payload = text.startsWith('{') ? parseFields(text) : null;
    const inviteLink = payload?.kind === 'group_link' ? readInviteLink(payload.inviteLink) : undefined;
    if (inviteLink) return services.groupLogs.learn(groupId, { inviteLink });
    if (parsePayload(text).kind !== 'plain')
      return warn('rejecting a change that is not in the log of its group:', senderDid, groupId);
    const { groups, myIdentity } = store.get();
    const group = findGroup(groups, groupId);
    // The chat may have been deleted.
    if (group)
      store.set('contacts', (all) =>
        findContact(all, groupId) ? all : upsertGroupContact(all, group, myIdentity?.did),
      );
    services.inboundMessages.add(text, arrival);
  }

  /** A reaction or change whose message is not there, while some cannot be read yet. */
  function isAhead(text: string, groupId: GroupId): boolean {
    const control = parsePeerControl(text);
    if (!control || !('msgId' in control)) return false;
    services.inboundMessages.flush();
    const thread = messagesOf(store.get().conversations, groupId);
    return !findMessage(thread, control.msgId) && thread.some(({ canSyncGroup }) => canSyncGroup);
  }

  function ask(groupId: GroupId, { senderDid, sk, fromMe }: GroupRetryEntry, delayMs: number) {
    const [sender, message] = [`${groupId} ${senderDid}`, String(sk.id)];
    if (fromMe || asked.has(message)) return;
    asked.add(message);
    if (asked.has(sender)) return;
    asked.add(sender);
    const more = { chainId: String(sk.chain_id), seq: services.groupLogs.seqOf(groupId) };
    setTimeout(() => {
      if (asked.has(sender)) void letters.tell(senderDid, skRequestPayload(groupId, more));
    }, delayMs);
  }

  function placeholder(groupId: GroupId, { senderDid, relayedAt, fromMe }: Arrival): ChatMessage {
    const { contacts, conversations, myIdentity } = store.get();
    const taken = new Set(messagesOf(conversations, groupId).map(({ id }) => id));
    return {
      id: freeMessageId(taken, relayedAt),
      sender: senderDisplayName(senderDid, contacts, myIdentity),
      senderDid,
      text: encodeDecryptFailControl('group', true),
      time: clockTimeLabel(relayedAt),
      isSelf: fromMe,
      canSyncGroup: true,
      groupId,
    };
  }

  /** Only what wakes its readers is a message, whose place is kept. */
  async function keepForLater(sk: GroupCiphertext, arrival: Arrival, isKeyless: boolean): Promise<void> {
    const { delivery, threadDid: groupId, senderDid, relayedAt, fromMe } = arrival;
    const row = delivery.envelope.notify === false ? null : placeholder(groupId, arrival);
    if (row) {
      placeRows(store, [{ threadDid: groupId, message: row }]);
      services.otherTabs.post(groupId, row);
    }
    const entry = { senderDid, sk, msgLocalId: row?.id ?? nextMessageId(), receivedAt: relayedAt, fromMe };
    await waiting.enqueue(groupId, entry);
    ask(groupId, entry, isKeyless ? ASK_AFTER_MS : 0);
  }

  const changeRow = (groupId: GroupId, id: MessageId, change: (row: ChatMessage) => ChatMessage[]) =>
    store.set('conversations', (all) =>
      updateMessages(all, groupId, (rows) =>
        rows.flatMap((row) => (row.id === id && row.canSyncGroup ? change(row) : [row])),
      ),
    );

  /** The text takes the place of the row that stood for it, as if it came now, but by the time at which the gateway took it. */
  async function settleLate(groupId: GroupId, entry: GroupRetryEntry, opened: Opened | 'expired'): Promise<void> {
    const { senderDid, sk, msgLocalId, receivedAt, fromMe } = entry;
    if (opened === 'expired') {
      await loadTexts();
      const text = translate('groupErr.keyExpired');
      return changeRow(groupId, msgLocalId, (row) => [{ ...row, text, canSyncGroup: undefined }]);
    }
    changeRow(groupId, msgLocalId, () => []);
    if (typeof opened === 'string') return;
    const envelope = { type: 'GROUP_FANOUT', sender_did: senderDid, sk } as const;
    const delivery = { envelope, relayed_at: receivedAt };
    await take(opened.text, { delivery, senderDid, threadDid: groupId, relayedAt: receivedAt, fromMe });
  }

  async function openLate(entry: GroupRetryEntry): Promise<Opened | 'expired'> {
    if (waiting.isExpired(entry)) return 'expired';
    return entry.text === undefined ? open(entry.sk) : { text: entry.text };
  }

  /** Tries again what waits for a key, of one sender or of all. */
  const drain = (groupId: GroupId, senderDid?: Did): Promise<{ waiting: number; left: number }> =>
    turnOf(groupId)(async () => {
      const isTried = (entry: GroupRetryEntry) =>
        !settling.has(entry.msgLocalId) &&
        (!senderDid || entry.text !== undefined || sameDid(entry.senderDid, senderDid));
      const entries = (await waiting.list(groupId)).filter(isTried).sort((a, b) => a.receivedAt - b.receivedAt);
      const opened = await Promise.all(entries.map(openLate));
      const settled: GroupRetryEntry[] = [];
      for (const [i, entry] of entries.entries()) {
        const late = opened[i]!;
        if (late === 'keyless' || late === 'unreadable') ask(groupId, entry, 0);
        else if (entry.text === undefined || !isAhead(entry.text, groupId)) {
          await settleLate(groupId, entry, late);
          settled.push(entry);
        }
      }
      services.inboundMessages.flush();
      finish(groupId, settled);
      return { waiting: entries.length, left: entries.length - settled.length };
    });

  /** First their rows are stored, then they wait no longer, then nobody need keep their texts. */
  function finish(groupId: GroupId, entries: readonly GroupRetryEntry[]) {
    if (!entries.length) return;
    const ids = entries.map(({ msgLocalId }) => msgLocalId);
    for (const id of ids) settling.add(id);
    services.stateSaver.onSaved(async () => {
      await waiting.remove(groupId, ids);
      for (const id of ids) settling.delete(id);
      await services.session?.crypto.confirmSaved(entries.map(({ sk }) => String(sk.id)));
    });
  }

  return {
    /** Whatever came before from its sender has taken effect once `earlier` settles; what came before in its group goes first. */
    async takeFanout(envelope: RelayEnvelope, arrival: Arrival, earlier: Promise<void>): Promise<void> {
      const sk = readFields(envelope.sk) as GroupCiphertext;
      const groupId = normalizeDid(sk.group_id);
      if (!sameDid(sk.sender_did, arrival.senderDid))
        return warn('rejecting GROUP_FANOUT sender_did mismatch:', arrival.senderDid);
      const inGroup = { ...arrival, threadDid: groupId };
      const opening = earlier.then(async () => {
        if (await isFromMember(groupId, arrival, readWhole(envelope.seq) ?? 0)) return open(sk);
        warn('rejecting GROUP_FANOUT from non-member/banned peer:', arrival.senderDid, groupId);
        return 'repeat';
      });
      opening.catch(() => 'met below, in its turn');
      await turnOf(groupId)(async () => {
        const opened = await opening;
        if (typeof opened === 'object') {
          const { text } = opened;
          if (!isAhead(text, groupId)) return take(text, inGroup);
          const { senderDid, relayedAt: receivedAt, fromMe } = arrival;
          return waiting.enqueue(groupId, { senderDid, sk, msgLocalId: nextMessageId(), receivedAt, fromMe, text });
        }
        if (opened !== 'repeat') await keepForLater(sk, inGroup, opened === 'keyless');
      });
    },

    drain,
    drainAll: async (): Promise<void> => {
      for (const groupId of await waiting.listGroupIdsWithPending()) await drain(groupId);
    },

    /** Their answer to a request, or a new key by itself. */
    keyCame(groupId: GroupId, senderDid: Did): Promise<unknown> {
      asked.delete(`${groupId} ${senderDid}`);
      return drain(groupId, senderDid);
    },

    /** On a new connection everything may be asked once more. */
    beginAnew(): void {
      asked.clear();
      lookups.clear();
    },
  };
}

export type GroupTexts = ReturnType<typeof createGroupTexts>;
