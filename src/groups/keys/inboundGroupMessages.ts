/**
 * What arrives for a group: whose word counts is judged by the group's log, then it is opened and takes the way of every other
 * message.
 */
import type { GroupCiphertext } from '../../crypto/actions';
import { codeOf, costOf } from '../../crypto/CryptoError';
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
import { createUnreadMail } from '../../messaging/receiving/unreadMail';
import { parsePeerControl } from '../../protocol/controlMessage';
import { type PayloadOf, parsePayload } from '../../protocol/groups/parseGroupPayload';
import { readGroupCiphertext } from '../../protocol/groups/readOfChain';
import type { GroupDeps } from '../groupServices';
import type { GroupTimers } from './groupTimers';
import type { Hearsay } from './hearsay';
import type { Key } from './keyRequests';
import { createLateMessages, type Opened } from './lateMessages';
import type { PayloadOutbox } from './payloadOutbox';

/** Whoever is put into a group by strangers gives it nothing before they write there. */
export const standingWith = (state: Parameters<typeof isConfirmedPeer>[0], did: Did): GroupRecord['standing'] =>
  isConfirmedPeer(state, did) ? undefined : 'unconfirmed';

/** What was taken before its writer was put out has come by then, unless the reader was not connected. */
const LATE_MS = 60_000;

const warn = (event: string, ...details: unknown[]) => console.warn(`[InboundDispatcher] ${event}`, ...details);

/** How far the sender had read the log, and the key of their text. */
type Said = { seq: number; chainId?: string };

type Parts = { payloads: PayloadOutbox; hearsay: Hearsay; timers: GroupTimers };

export function createInboundGroupMessages(deps: GroupDeps, { payloads, hearsay, timers }: Parts) {
  const { store, services, now } = deps;
  /** Since when everything comes as soon as it was taken. */
  let connectedAt = Number.POSITIVE_INFINITY;
  const inTurnOf = createQueues();
  /**
   * Whose word of which group was in vain on this connection, with which key, and how far they said they had read. It settles nothing for
   * others: the user may be let in. When the gateway was put back to an older log, commits get the same numbers again, but everybody
   * begins a new key.
   */
  const lookedUp = new Map<string, number>();

  const isShown = (groupId: GroupId) => findGroup(store.get().groups, groupId) !== undefined;

  function wasIn(groupId: GroupId, did: Did, at: number, cameAt: number): boolean {
    const records = [services.groupLogs.logged(groupId), findGroup(store.get().groups, groupId)];
    if (records.some((group) => group && !group.isClosed && includesDid(group.members, did))) return true;
    const wentAt = services.groupLogs.wentAt(groupId, did) ?? 0;
    return at < wentAt && (at < connectedAt || cameAt < wentAt + LATE_MS);
  }
  /** Whether both belonged to the group when the gateway took it. */
  const wereIn = (groupId: GroupId, { senderDid, relayedAt }: Arrival, cameAt = now()): boolean =>
    [senderDid, store.get().myIdentity?.did ?? ''].every((did) => wasIn(groupId, did, relayedAt, cameAt));

  /** Whoever has left reads nothing more, though the log may not say so yet. */
  const counts = (groupId: GroupId, arrival: Arrival, cameAt: number): boolean =>
    isShown(groupId) && wereIn(groupId, arrival, cameAt);

  /** Whoever is blocked has no way to the user but the groups into which others have brought them. */
  function mayBring(groupId: GroupId, did: Did): boolean {
    const { blockedPeers } = store.get();
    const broughtBy = services.groupLogs.broughtBy(groupId);
    return !isBlocked(blockedPeers, did) || (broughtBy !== undefined && !isBlocked(blockedPeers, broughtBy));
  }

  /** The text may have come ahead of the invitation. */
  function lookUp(groupId: GroupId, arrival: Arrival, { seq, chainId }: Said): Promise<unknown> {
    const word = `${groupId} ${arrival.senderDid} ${chainId}`;
    return hearsay.follow(groupId, arrival.senderDid, {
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

  async function isFromMember(groupId: GroupId, arrival: Arrival, said: Said): Promise<boolean> {
    const cameAt = now();
    if (isShown(groupId)) await services.groupLogs.whenRead(groupId);
    await lookUp(groupId, arrival, said);
    if (!isShown(groupId) || services.groupLogs.isUnwelcome(groupId, arrival.senderDid)) return false;
    if (counts(groupId, arrival, cameAt)) return true;
    // Its sender may know of a change that has not come here yet.
    await hearsay.readUpTo(groupId, said.seq, arrival.senderDid);
    return counts(groupId, arrival, cameAt);
  }

  async function open(sk: GroupCiphertext): Promise<Opened> {
    const { session } = services;
    if (!session) throw new Error('Not connected');
    const writer = normalizeDid(sk.sender_did);
    try {
      return { text: await session.crypto.groupDecrypt(sk, rankOf(store.get(), writer)) };
    } catch (error) {
      services.mailLanes.charge(writer, costOf(error));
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
      // Its chat may have been deleted.
      const setAt = Math.min(control.setAt ?? relayedAt, relayedAt);
      return timers.hear(groupId, { seconds: control.ttlSec, setAt }, { by: senderDid });
    }
    if (payload?.kind === 'group_link') return services.groupLogs.learn(groupId, { inviteLink: payload.inviteLink });
    if (payload?.kind !== 'plain')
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

  const late = createLateMessages(deps, { payloads, open, take });
  const unread = createUnreadMail((deliveryIds) => services.session?.gateway.confirmSaved(deliveryIds));

  /** Tries again what waits for a key, for one that has come or for any. */
  const drain = (groupId: GroupId, key?: Key) => inTurnOf(groupId, () => late.drain(groupId, key));

  /** Reactions and changes that came before this message. */
  async function drainAwaiting(text: string, sk: GroupCiphertext, { threadDid: groupId, senderDid }: Arrival) {
    if (await late.isAwaited(groupId, text)) await drain(groupId, { senderDid, chainId: String(sk.chain_id) });
  }

  async function takeOpened(
    opened: Opened | 'unjudged',
    sk: GroupCiphertext,
    arrival: Arrival,
  ): Promise<{ isStored?: Promise<void>; isRead?: boolean }> {
    // The gateway keeps it until the app is updated, and knows its sender.
    if (opened === 'unjudged') return { isRead: false };
    if (typeof opened === 'string' || late.isAhead(opened.text, arrival.senderDid, arrival.threadDid)) {
      if (typeof opened === 'string' && late.isShown(arrival)) return {};
      // It stays at the gateway until it takes effect here: the user may lose this phone before that.
      if (await late.isWaiting(sk, arrival)) return { isRead: false };
      return opened === 'repeat' ? {} : late.keep(sk, arrival, opened);
    }
    await take(opened.text, arrival);
    void drainAwaiting(opened.text, sk, arrival).catch((error) => warn('late messages not read', error));
    return {};
  }

  return {
    /**
     * Whatever came before from its sender has taken effect once `earlier` settles. False for what another device may be able to read,
     * and this one not yet.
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
      // The log may have yet to be read for them: nobody else in the group waits for that.
      const { isTaken } = await inTurnOf(`${groupId} ${senderDid}`, async () => {
        const opened = await opening;
        const behind =
          typeof opened !== 'string' && services.mailLanes.behindAuthor(parsePeerControl(opened.text), inGroup);
        const takeInTurn = () => inTurnOf(groupId, () => takeOpened(opened, sk, inGroup));
        if (!behind) return { isTaken: await takeInTurn() };
        // A reaction waits for the message that it is about, and what its sender wrote next does not wait for the reaction.
        return { isTaken: inTurnOf(`${groupId} ${senderDid} ${behind.author}`, () => behind.isRead.then(takeInTurn)) };
      });
      const { isStored, isRead = true } = await isTaken;
      await isStored;
      if (!isRead) unread.add(senderDid, arrival.delivery);
      return isRead;
    },

    /** What this member alone could not read comes from its sender. */
    async takeMissed({ groupId, ...missed }: PayloadOf<'group_missed'>, arrival: Arrival): Promise<void> {
      const { senderDid } = arrival;
      if (!(await isFromMember(groupId, arrival, { seq: 0 })))
        return warn('rejecting a missed text from:', senderDid, groupId);
      // Not in the group's turn: whoever has that may be waiting for everything that came from this person before, and so for this.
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

    /** Their answer to a request, or a new key by itself. */
    async keyCame(groupId: GroupId, key: Key): Promise<void> {
      if (late.answered(groupId, key)) await drain(groupId, key);
    },

    /** On a new connection everything may be looked up and asked once more. */
    beginAnew(): void {
      connectedAt = now();
      late.beginAnew();
      unread.beginAnew();
      hearsay.beginAnew();
      lookedUp.clear();
    },
  };
}

export type InboundGroupMessages = ReturnType<typeof createInboundGroupMessages>;
