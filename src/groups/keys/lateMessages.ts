/**
 * Messages to groups that came before their key. Each waits with a row that says so; its sender is asked for the key, and once that
 * is there the message takes its place as if it came now, but by the time at which the gateway took it.
 */
import type { GroupCiphertext } from '../../crypto/actions';
import { keptName } from '../../crypto/keptName';
import { normalizeDid, sameDid } from '../../foundation/did';
import { senderDisplayName } from '../../foundation/displayNames';
import type { ChatMessage, Did, GroupId, MessageId, Time } from '../../foundation/records';
import { translate } from '../../foundation/translate';
import type { Arrival } from '../../messaging/arrival';
import { findGroup, hasAnswered } from '../../messaging/contactList';
import { findTarget } from '../../messaging/controlKinds';
import { messagesOf, updateMessages } from '../../messaging/conversations';
import { freeMessageId } from '../../messaging/messageReducers';
import { placeRows } from '../../messaging/placeMessages';
import { clockTimeLabel } from '../../messaging/wording/timeLabels';
import { encodeDecryptFailControl, parsePeerControl } from '../../protocol/controlMessage';
import { skRequestPayload } from '../../protocol/groups/groupPayloads';
import type { PayloadOf } from '../../protocol/groups/parseGroupPayload';
import { splitPassage } from '../../protocol/messageEnvelope';
import type { GroupDeps } from '../groupServices';
import { loadTexts } from '../loadTexts';
import { asOlder, createLateMessageStore, type GroupRetryEntry, isFull } from './lateMessageStore';
import { createTextRequests } from './olderTexts';
import type { PayloadOutbox } from './payloadOutbox';

/**
 * A key that is just being handed over comes by itself, one member after the other. Where all write at once, asking any sooner would double
 * what everybody has to do. As long as keys of other members keep coming, so may this one, within limits.
 */
const ASK_AFTER_MS = 3_000;
const ASK_AFTER_MS_PER_MEMBER = 200;
const MOST_DELAYS = 20;
/** Several keys often come together. */
const FETCH_AFTER_MS = 3_000;
/** One member is asked for so many keys at once. The next ones are asked for when these come. */
const MOST_ASKED = 20;

/** "keyless": its sender's key has not come. "unreadable": it has, and does not fit. "older": it opens only later messages. */
export type Opened = { text: string } | 'repeat' | 'keyless' | 'unreadable' | 'older';

/** That of a member has come, or come once more. */
export type Key = { senderDid: Did; chainId: string };

type Parts = {
  payloads: PayloadOutbox;
  open(sk: GroupCiphertext): Promise<Opened>;
  take(text: string, arrival: Arrival): Promise<void>;
};

export function createLateMessages(
  { store, services, kv, now, clock, nextMessageId }: GroupDeps,
  { payloads, open, take }: Parts,
) {
  const waiting = createLateMessageStore(kv, clock);
  const requests = createTextRequests({ store, services }, { payloads, waiting });
  /** The messages for which a key was asked: an answer that did not help helps no second time. */
  const asked = new Set<string>();
  /** Keys that would open something. The same one again opens no more. */
  const needed = new Set<string>();
  const nameOf = (groupId: GroupId, { senderDid, chainId }: Key) => `${groupId} ${normalizeDid(senderDid)} ${chainId}`;
  const need = (groupId: GroupId, { senderDid, sk }: GroupRetryEntry) =>
    void needed.add(nameOf(groupId, { senderDid, chainId: sk.chain_id }));
  /** When the last key came for a group by itself. */
  const cameAt = new Map<GroupId, number>();
  /** Which keys of a member have not come, and whether they were asked for any: then what comes of them is an answer. */
  const missing = new Map<string, { keys: Set<string>; wasAsked: boolean }>();
  function missingOf(groupId: GroupId, senderDid: Did) {
    const name = `${groupId} ${senderDid}`;
    const found = missing.get(name) ?? { keys: new Set(), wasAsked: false };
    missing.set(name, found);
    return found;
  }
  /** Members of whose texts more wait at the gateway than here. */
  const overfull = new Set<string>();
  let fetching: ReturnType<typeof setTimeout> | undefined;
  /** Shown by now, but not stored yet. */
  const settling = new Set<MessageId>();

  function ask(groupId: GroupId, { senderDid, sk, fromMe, text }: GroupRetryEntry, delayMs: number) {
    const [chainId, message, theirs] = [sk.chain_id, `${senderDid} ${sk.id}`, missingOf(groupId, senderDid)];
    const { keys } = theirs;
    if (!services.otherDevice.isOurs() || !hasAnswered(store.get(), groupId)) return;
    if (fromMe || text !== undefined || asked.has(message)) return;
    if (!keys.has(chainId) && keys.size >= MOST_ASKED) return;
    asked.add(message);
    if (keys.has(chainId)) return;
    keys.add(chainId);
    const more = { chainId, seq: services.groupLogs.seqOf(groupId) };
    const askUnlessBusy = (delays: number) => {
      if (!keys.has(chainId)) return;
      const isBusy = performance.now() - (cameAt.get(groupId) ?? -Infinity) < ASK_AFTER_MS;
      if (isBusy && delays) return void setTimeout(askUnlessBusy, ASK_AFTER_MS, delays - 1);
      theirs.wasAsked = true;
      void payloads.tell(senderDid, skRequestPayload(groupId, more));
    };
    setTimeout(askUnlessBusy, delayMs, delayMs ? MOST_DELAYS : 0);
  }

  function placeholder({ threadDid: groupId, senderDid, relayedAt, fromMe }: Arrival): ChatMessage {
    const { contacts, conversations, myIdentity } = store.get();
    const taken = new Set(messagesOf(conversations, groupId).map(({ id }) => id));
    // Those of one sender differ in nothing else.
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

  const entryOf = (sk: GroupCiphertext, arrival: Arrival, msgLocalId = nextMessageId()): GroupRetryEntry => {
    const { senderDid, relayedAt: receivedAt, fromMe, delivery } = arrival;
    return { senderDid, sk, msgLocalId, receivedAt, arrivedAt: now(), deliveryId: delivery.delivery_id, fromMe };
  };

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
      return changeRow(groupId, msgLocalId, (row) => [{ ...row, text, canSyncGroup: undefined }]);
    }
    changeRow(groupId, msgLocalId, () => []);
    if (typeof opened === 'string') return;
    const delivery = { envelope: { type: 'GROUP_FANOUT', sender_did: senderDid, sk }, relayed_at: relayedAt } as const;
    await take(opened.text, { delivery, senderDid, threadDid: groupId, relayedAt, fromMe });
  }

  /** There is room again for what had to wait at the gateway, which brings it with the next login. */
  function fetchRest(groupId: GroupId, settled: readonly GroupRetryEntry[]) {
    if (!settled.some(({ senderDid }) => overfull.delete(`${groupId} ${senderDid}`))) return;
    clearTimeout(fetching);
    fetching = setTimeout(() => {
      if (services.session?.gateway.isReady()) services.session.gateway.forceReconnect();
    }, FETCH_AFTER_MS);
  }

  /** First their rows are stored, then they wait no longer, then nobody need keep their texts. */
  function finish(groupId: GroupId, entries: readonly GroupRetryEntry[]) {
    const ids = entries.map(({ msgLocalId }) => msgLocalId);
    if (!ids.length) return;
    for (const id of ids) settling.add(id);
    const isRead = (entry: GroupRetryEntry) => !waiting.isExpired(entry);
    async function settle() {
      services.session?.gateway.confirmSaved(entries.filter(isRead).flatMap(({ deliveryId }) => deliveryId ?? []));
      await waiting.settle(groupId, ids);
      for (const id of ids) settling.delete(id);
      fetchRest(groupId, entries);
      await services.session?.crypto.confirmSaved(entries.map(({ sk }) => keptName(sk.id, sk.sender_did, sk.group_id)));
    }
    // What could not be noted is done at the next start.
    const report = (error: unknown) => console.warn('[LateMessages] not settled', error);
    services.stateSaver.onSaved(() => void settle().catch(report));
  }

  /** A reaction or change whose message is not there: it cannot be read yet, or a gateway has dropped it, and it comes once more. */
  function isAhead(text: string, senderDid: Did, groupId: GroupId): boolean {
    const control = parsePeerControl(text);
    if (!control || !('msgId' in control)) return false;
    services.inboundMessages.flush();
    const state = store.get();
    if (findTarget(control, { senderDid, threadDid: groupId }, state)) return false;
    const thread = messagesOf(state.conversations, groupId);
    const isOlder = control.msgId < (thread[0]?.id ?? Number.POSITIVE_INFINITY);
    return !isOlder || thread.some(({ canSyncGroup }) => canSyncGroup);
  }

  /** The key that has come opens only later ones. Nothing is shown of signals, and nobody is asked for them. */
  async function leaveToWriters(groupId: GroupId, entries: readonly GroupRetryEntry[]): Promise<void> {
    if (!entries.length) return;
    const rows = messagesOf(store.get().conversations, groupId).filter(({ canSyncGroup }) => canSyncGroup);
    const shown = new Set(rows.map(({ id }) => id));
    const texts = entries.filter(({ msgLocalId }) => shown.has(msgLocalId));
    await waiting.noteOlder(
      groupId,
      texts.map(({ msgLocalId }) => msgLocalId),
    );
    // Another device may be able to read them.
    const signals = entries.filter((entry) => !texts.includes(entry));
    finish(
      groupId,
      signals.map((entry) => ({ ...entry, deliveryId: undefined })),
    );
    fetchRest(groupId, texts);
    requests.askSoon(groupId);
  }

  async function openLate(entry: GroupRetryEntry): Promise<Opened | 'expired'> {
    if (waiting.isExpired(entry)) return 'expired';
    return entry.text === undefined ? open(entry.sk) : { text: entry.text };
  }

  return {
    isAhead,

    /** Shown when this returns, stored when it resolves. Only what wakes its readers is a message, whose place is kept. */
    async keep(sk: GroupCiphertext, arrival: Arrival, why: 'keyless' | 'unreadable' | 'older'): Promise<void> {
      const groupId = arrival.threadDid;
      const row = arrival.delivery.envelope.notify === false ? null : placeholder(arrival);
      if (why === 'older' && !row) return;
      if (row) {
        placeRows(store, [{ threadDid: groupId, message: row }]);
        services.otherTabs.post(groupId, row);
      }
      const entry = entryOf(sk, arrival, row?.id);
      if (why === 'older') {
        requests.askSoon(groupId);
        return waiting.enqueue(groupId, asOlder(entry));
      }
      if (why === 'keyless') need(groupId, entry);
      const members = findGroup(store.get().groups, groupId)?.members.length ?? 0;
      ask(groupId, entry, why === 'keyless' ? ASK_AFTER_MS + members * ASK_AFTER_MS_PER_MEMBER : 0);
      return waiting.enqueue(groupId, entry);
    },

    /**
     * Whether something takes a place here that stays at the gateway as well, for another device. It comes again with each login, also
     * after this one has given it up. Of each sender only so many have a place.
     */
    async takesPlace(
      sk: GroupCiphertext,
      { threadDid: groupId, senderDid }: Arrival,
      why: 'keyless' | 'unreadable' | 'older',
    ): Promise<boolean> {
      const entries = await waiting.peek(groupId);
      if (entries.some((entry) => entry.sk.id === sk.id && sameDid(entry.senderDid, senderDid))) return false;
      if (why === 'older' || !isFull(entries, senderDid)) return true;
      overfull.add(`${groupId} ${senderDid}`);
      return false;
    },

    keepAhead: (sk: GroupCiphertext, arrival: Arrival, text: string): Promise<void> =>
      waiting.enqueue(arrival.threadDid, { ...entryOf(sk, arrival), text }),

    /**
     * Answers how many messages waited for their key, and how many still do. Where one key has come, only those are tried that need it.
     */
    async drain(groupId: GroupId, key?: Key): Promise<{ waiting: number; left: number }> {
      if (key) needed.delete(nameOf(groupId, key));
      const isWaiting = (entry: GroupRetryEntry) => !entry.isGivenUp && !settling.has(entry.msgLocalId);
      const isFor = (entry: GroupRetryEntry) => (entry.isOlder ? waiting.isExpired(entry) : isForKey(entry));
      const isForKey = ({ senderDid, sk, text }: GroupRetryEntry) =>
        !key || text !== undefined || (sameDid(senderDid, key.senderDid) && sk.chain_id === key.chainId);
      const all = (await waiting.list(groupId)).filter(isWaiting).sort((a, b) => a.receivedAt - b.receivedAt);
      const entries = all.filter(isFor);
      // There is room for the next question.
      for (const entry of all)
        if (!entry.isOlder && sameDid(entry.senderDid, key?.senderDid) && !isFor(entry)) ask(groupId, entry, 0);
      const asked = all.filter((entry) => entry.isOlder && !isFor(entry));
      if (asked.length) requests.askSoon(groupId);
      const opened = await Promise.all(entries.map(openLate));
      const settled: GroupRetryEntry[] = [];
      const older = entries.filter((_, i) => opened[i] === 'older');
      for (const [i, entry] of entries.entries()) {
        const late = opened[i]!;
        if (late === 'keyless') need(groupId, entry);
        if (late === 'keyless' || late === 'unreadable') ask(groupId, entry, 0);
        else if (late === 'older') continue;
        else if (entry.text === undefined || !isAhead(entry.text, entry.senderDid, groupId)) {
          await settle(groupId, entry, late);
          settled.push(entry);
        }
      }
      services.inboundMessages.flush();
      finish(groupId, settled);
      await leaveToWriters(groupId, older);
      const keyless = [...entries, ...asked].filter(({ text }) => text === undefined);
      return { waiting: keyless.length, left: keyless.filter((entry) => !settled.includes(entry)).length };
    },

    /**
     * What a writer sends once more, to this member alone. A text that was asked for stands where the gateway had brought it: it took the
     * envelope then, whatever the writer says now.
     */
    async takeAgain(
      groupId: GroupId,
      { texts, unsent, gone }: Omit<PayloadOf<'group_missed'>, 'kind' | 'groupId'>,
      arrival: Arrival,
    ): Promise<void> {
      const isAsked = ({ isOlder, isGivenUp, senderDid, msgLocalId }: GroupRetryEntry) =>
        isOlder && !isGivenUp && sameDid(senderDid, arrival.senderDid) && !settling.has(msgLocalId);
      const asked = (await waiting.list(groupId)).filter(isAsked);
      const settled: GroupRetryEntry[] = [];
      const find = (takenAt: Time | undefined) => {
        const entry = asked.find((one) => one.receivedAt === takenAt && !settled.includes(one));
        if (entry) settled.push(entry);
        return entry;
      };
      for (const text of texts) {
        const entry = find(splitPassage(text).takenAt);
        if (entry) await settle(groupId, entry, { text });
        else await take(text, { ...arrival, threadDid: groupId });
      }
      for (const entry of unsent.map(find)) if (entry) await settle(groupId, entry, 'repeat');
      // One row speaks for all.
      const [first, ...others] = gone.flatMap((takenAt) => find(takenAt) ?? []);
      if (first) await settle(groupId, first, 'gone');
      for (const entry of others) await settle(groupId, entry, 'repeat');
      services.inboundMessages.flush();
      finish(groupId, settled);
    },

    groupIds: waiting.listGroupIdsWithPending,
    /** A key has come. Answers whether something here waits for it. */
    answered(groupId: GroupId, { senderDid, chainId }: Key): boolean {
      const { keys, wasAsked } = missingOf(groupId, senderDid);
      if (!wasAsked) cameAt.set(groupId, performance.now());
      keys.delete(chainId);
      return needed.has(nameOf(groupId, { senderDid, chainId }));
    },
    beginAnew(): void {
      asked.clear();
      requests.beginAnew();
      waiting.beginAnew();
      for (const { keys } of missing.values()) keys.clear();
      missing.clear();
    },
  };
}
