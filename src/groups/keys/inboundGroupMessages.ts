/**
 * Receives messages and signals that are sent to a whole group. The group's log says whether the sender may write there. If so, the
 * message is decrypted and handled like any other.
 */
import type { GroupCiphertext } from '../../crypto/actions';
import { codeOf, decryptingMsOf } from '../../crypto/CryptoError';
import { includesDid, normalizeDid, sameDid } from '../../foundation/did';
import { createQueues } from '../../foundation/queues';
import { readWhole } from '../../foundation/readers';
import type { Did, GroupId, GroupRecord } from '../../foundation/records';
import type { RelayEnvelope } from '../../gateway/wire';
import type { Arrival } from '../../messaging/arrival';
import { findContact, findGroup, upsertGroupContact } from '../../messaging/contactList';
import { isBlocked } from '../../messaging/contacts/blocklist';
import { isConfirmedPeer } from '../../messaging/contacts/isConfirmedPeer';
import { rankOf } from '../../messaging/contacts/standing';
import { isDuplicateCryptoError, isUnreadableError } from '../../messaging/receiving/sessionRecovery';
import { createUndecryptedEnvelopes } from '../../messaging/receiving/undecryptedEnvelopes';
import { parsePeerControl } from '../../protocol/controlMessage';
import { type PayloadOf, parsePayload } from '../../protocol/groups/parseGroupPayload';
import { readGroupCiphertext } from '../../protocol/groups/readOfChain';
import type { GroupDeps } from '../groupServices';
import type { GatewayQuestions } from './gatewayQuestions';
import type { GroupTimers } from './groupTimers';
import type { Key } from './keyRequests';
import { createLateMessages, type Opened } from './lateMessages';
import type { PayloadOutbox } from './payloadOutbox';

/**
 * What is stored as the `standing` of a group to which this person has added the user: "unconfirmed" if the person is a stranger, otherwise
 * nothing. The app sends nothing to an unconfirmed group before the user writes there.
 */
export const standingWith = (state: Parameters<typeof isConfirmedPeer>[0], did: Did): GroupRecord['standing'] =>
  isConfirmedPeer(state, did) ? undefined : 'unconfirmed';

/**
 * If the gateway accepted a message before its writer was removed, the message arrives at most this long after the removal, unless the
 * user was offline.
 */
const ACCEPT_EARLIER_MESSAGES_AFTER_MEMBERS_DEPARTURE_FOR_MS = 60_000;

const warn = (event: string, ...details: unknown[]) => console.warn(`[InboundDispatcher] ${event}`, ...details);

/** How far the sender had read the group's log, and the id of the key with which the message is encrypted. */
type SenderProgress = { seq: number; chainId?: string };

type Parts = { payloads: PayloadOutbox; gatewayQuestions: GatewayQuestions; timers: GroupTimers };

export function createInboundGroupMessages(deps: GroupDeps, { payloads, gatewayQuestions, timers }: Parts) {
  const { store, services, now } = deps;
  /** When this connection to the gateway began. Envelopes that the gateway has accepted since then arrive without a delay. */
  let connectedAt = Number.POSITIVE_INFINITY;
  const inTurnOf = createQueues();
  /**
   * If a message comes from a group that is not shown, the app reads the group's log, because the user may have become a member. If that is
   * not so, the app notes here how far the message's sender had read the log. It reads the log again only for messages whose sender has
   * read more of it. Each key of a sender has a note of its own. If a gateway was restored from a backup, its log is shorter, but everybody
   * has new keys, so the notes about the longer log do not count any more.
   */
  const lookedUp = new Map<string, number>();

  const isShown = (groupId: GroupId) => findGroup(store.get().groups, groupId) !== undefined;

  function wasIn(groupId: GroupId, did: Did, at: number, cameAt: number): boolean {
    const records = [services.groupLogs.logged(groupId), findGroup(store.get().groups, groupId)];
    if (records.some((group) => group && !group.isClosed && includesDid(group.members, did))) return true;
    const leftAt = services.groupLogs.departedAt(groupId, did) ?? 0;
    return (
      at < leftAt && (at < connectedAt || cameAt < leftAt + ACCEPT_EARLIER_MESSAGES_AFTER_MEMBERS_DEPARTURE_FOR_MS)
    );
  }
  /** Whether the sender and the user were both members when the gateway accepted the message. */
  const wereIn = (groupId: GroupId, { senderDid, relayedAt }: Arrival, cameAt = now()): boolean =>
    [senderDid, store.get().myIdentity?.did ?? ''].every((did) => wasIn(groupId, did, relayedAt, cameAt));

  /**
   * Whether a message to a group is accepted: its sender and the user were both members when the gateway accepted it, and the group is
   * still shown. A user who has left the group gets no more messages, even if the group's log does not say so yet.
   */
  const counts = (groupId: GroupId, arrival: Arrival, cameAt: number): boolean =>
    isShown(groupId) && wereIn(groupId, arrival, cameAt);

  /**
   * Whether a message from this person may make a hidden group appear. If the person is blocked, only if somebody who is not blocked has
   * added the user.
   */
  function mayBring(groupId: GroupId, did: Did): boolean {
    const { blockedPeers } = store.get();
    const broughtBy = services.groupLogs.broughtBy(groupId);
    return !isBlocked(blockedPeers, did) || (broughtBy !== undefined && !isBlocked(blockedPeers, broughtBy));
  }

  /** Requests the log of a group that this device does not know, because a message may arrive before the invitation to its group. */
  function lookUp(groupId: GroupId, arrival: Arrival, { seq, chainId }: SenderProgress): Promise<unknown> {
    const word = `${groupId} ${arrival.senderDid} ${chainId}`;
    return gatewayQuestions.follow(groupId, arrival.senderDid, {
      isSettled: () => isShown(groupId) || seq <= (lookedUp.get(word) ?? -1),
      async ask() {
        const { groupLogs } = services;
        await groupLogs.lookUp(groupId, { standing: standingWith(store.get(), arrival.senderDid) });
        const isWelcome = mayBring(groupId, arrival.senderDid);
        const areIn = isWelcome && wereIn(groupId, arrival);
        if (areIn) await groupLogs.reveal(groupId);
        if (isShown(groupId)) return true;
        if (areIn || !isWelcome || !groupLogs.logged(groupId) || groupLogs.needsUpdate(groupId))
          lookedUp.set(word, Math.max(seq, lookedUp.get(word) ?? 0));
        await groupLogs.forget(groupId);
        return false;
      },
    });
  }

  async function isFromMember(groupId: GroupId, arrival: Arrival, said: SenderProgress): Promise<boolean> {
    const cameAt = now();
    if (isShown(groupId)) await services.groupLogs.whenRead(groupId);
    await lookUp(groupId, arrival, said);
    if (!isShown(groupId) || services.groupLogs.addedUserDespiteBlock(groupId, arrival.senderDid)) return false;
    if (counts(groupId, arrival, cameAt)) return true;
    // By this device's copy of the group's log, the sender may not write here. But the sender may have read newer commits, for example the
    // one that added them. So request these first.
    await gatewayQuestions.readUpTo(groupId, said.seq, arrival.senderDid);
    return counts(groupId, arrival, cameAt);
  }

  async function open(sk: GroupCiphertext): Promise<Opened> {
    const { session } = services;
    if (!session) throw new Error('Not connected');
    const writer = normalizeDid(sk.sender_did);
    try {
      return { text: await session.crypto.groupDecrypt(sk, rankOf(store.get(), writer)) };
    } catch (error) {
      services.deliveryQueue.charge(writer, decryptingMsOf(error));
      if (isDuplicateCryptoError(error)) return 'repeat';
      if (!isUnreadableError(error)) throw error;
      const code = codeOf(error);
      return code === 'no session' ? 'keyless' : code === 'older' ? 'older' : 'unreadable';
    }
  }

  async function take(text: string, arrival: Arrival): Promise<void> {
    const { threadDid: groupId, senderDid, relayedAt } = arrival;
    const control = parsePeerControl(text);
    const payload = control ? null : parsePayload(text);
    const saysWords = payload?.kind === 'plain' || control?.kind === 'edit';
    if (saysWords && services.groupLogs.wasMuted(groupId, senderDid, relayedAt))
      return warn('rejecting a text of somebody who was muted:', senderDid, groupId);
    if (await services.inboundControls(text, arrival)) {
      if (control?.kind !== 'expire') return;
      // Store the timer for disappearing messages with the group as well, because the user may have deleted the chat.
      const setAt = Math.min(control.setAt ?? relayedAt, relayedAt);
      return timers.hear(groupId, { seconds: control.ttlSec, setAt }, { by: senderDid });
    }
    if (payload?.kind === 'group_link') return services.groupLogs.learn(groupId, { inviteLink: payload.inviteLink });
    if (payload?.kind !== 'plain')
      return warn('rejecting a change that is not in the log of its group:', senderDid, groupId);
    const { groups, myIdentity } = store.get();
    const group = findGroup(groups, groupId);
    // If the user has deleted the chat, a new message brings it back.
    if (group)
      store.set('contacts', (all) =>
        findContact(all, groupId) ? all : upsertGroupContact(all, group, myIdentity?.did),
      );
    services.inboundMessages.add(text, arrival);
  }

  const late = createLateMessages(deps, { payloads, open, take });
  const unread = createUndecryptedEnvelopes((deliveryIds) => services.session?.gateway.confirmSaved(deliveryIds));

  /** Tries again to decrypt the messages that wait for `key`. Without `key`, tries all waiting messages. */
  const drain = (groupId: GroupId, key?: Key) => inTurnOf(groupId, () => late.drain(groupId, key));

  /** Handles reactions and edits that arrived before the message to which they belong. */
  async function drainAwaiting(text: string, sk: GroupCiphertext, { threadDid: groupId, senderDid }: Arrival) {
    if (await late.isAwaited(groupId, text)) await drain(groupId, { senderDid, chainId: String(sk.chain_id) });
  }

  async function takeOpened(
    opened: Opened | 'unjudged',
    sk: GroupCiphertext,
    arrival: Arrival,
  ): Promise<{ isStored?: Promise<void>; isRead?: boolean }> {
    // The app is too old to read the group's log, so it does not know whether the sender may write. The gateway keeps the message until
    // the app is updated.
    if (opened === 'unjudged') return { isRead: false };
    if (typeof opened === 'string' || late.isAhead(opened.text, arrival.senderDid, arrival.threadDid)) {
      if (typeof opened === 'string' && late.isShown(arrival)) return {};
      // This message to a group still waits for the key that decrypts it. Until then, the gateway keeps it as well, because the user may
      // lose this phone.
      if (await late.isWaiting(sk, arrival)) return { isRead: false };
      return opened === 'repeat' ? {} : late.keep(sk, arrival, opened);
    }
    await take(opened.text, arrival);
    void drainAwaiting(opened.text, sk, arrival).catch((error) => warn('late messages not read', error));
    return {};
  }

  return {
    /**
     * Handles a message or signal to a whole group. Resolves with false if the gateway has to keep it, because this device cannot read it
     * yet. `earlier` resolves when everything that the same sender sent before has taken effect.
     */
    async takeFanout(envelope: RelayEnvelope, arrival: Arrival, earlier: Promise<void>): Promise<boolean> {
      const { senderDid } = arrival;
      const sk = readGroupCiphertext(envelope.sk);
      if (!sk || !sameDid(sk.sender_did, senderDid)) {
        warn('rejecting GROUP_FANOUT sender_did mismatch:', senderDid);
        return true;
      }
      const groupId = sk.group_id;
      const inGroup = { ...arrival, threadDid: groupId };
      const opening = earlier.then(async () => {
        const said = { seq: readWhole(envelope.seq) ?? 0, chainId: String(sk.chain_id) };
        if (await isFromMember(groupId, arrival, said)) return open(sk);
        if (services.groupLogs.needsUpdate(groupId)) return 'unjudged';
        warn('rejecting GROUP_FANOUT from non-member/banned peer:', senderDid, groupId);
        return 'repeat';
      });
      opening.catch(() => 'met below, in its turn');
      // Before this message is handled, the group's log may have to be read. Only later messages of the same sender to this group wait for
      // that.
      const { isTaken } = await inTurnOf(`${groupId} ${senderDid}`, async () => {
        const opened = await opening;
        const behind =
          typeof opened !== 'string' && services.deliveryQueue.behindAuthor(parsePeerControl(opened.text), inGroup);
        const takeInTurn = () => inTurnOf(groupId, () => takeOpened(opened, sk, inGroup));
        if (!behind) return { isTaken: await takeInTurn() };
        // A reaction waits until the message to which it belongs is handled. Later messages of the person who reacted do not wait for the
        // reaction.
        return { isTaken: inTurnOf(`${groupId} ${senderDid} ${behind.author}`, () => behind.isRead.then(takeInTurn)) };
      });
      const { isStored, isRead = true } = await isTaken;
      await isStored;
      if (!isRead) unread.add(senderDid, arrival.delivery);
      return isRead;
    },

    /** Receives a message that its writer has sent again to the user alone. */
    async takeMissed({ groupId, ...missed }: PayloadOf<'group_missed'>, arrival: Arrival): Promise<void> {
      const { senderDid } = arrival;
      if (!(await isFromMember(groupId, arrival, { seq: 0 })))
        return warn('rejecting a missed text from:', senderDid, groupId);
      // Messages that were sent again do not go through the group's queue. That queue may be waiting until everything that this person has
      // sent is handled, including these messages.
      await late.takeAgain(groupId, missed, arrival);
      void drain(groupId).catch((error) => warn('late messages not read', error));
    },

    drain,
    countWaiting: late.countWaiting,

    async drainAll(): Promise<void> {
      for (const groupId of await late.groupIds()) await drain(groupId);
    },

    async askAgain(did: Did): Promise<void> {
      for (const { groupId, ...key } of late.forgetAsked(did)) await drain(groupId, key);
    },

    /** Called when a member's key has arrived, whether it was requested or not. */
    async keyCame(groupId: GroupId, key: Key): Promise<void> {
      if (late.answered(groupId, key)) await drain(groupId, key);
    },

    /** Called on a new connection. From then on, the app may look up the same groups and request the same keys again. */
    beginAnew(): void {
      connectedAt = now();
      late.beginAnew();
      unread.beginAnew();
      gatewayQuestions.beginAnew();
      lookedUp.clear();
    },
  };
}

export type InboundGroupMessages = ReturnType<typeof createInboundGroupMessages>;
