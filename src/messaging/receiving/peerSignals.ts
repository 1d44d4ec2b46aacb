/**
 * The small signals of a conversation with one person: typing, the timer of disappearing messages, name and picture. Sends the
 * user's and applies the peer's, receipts included; `receipts` sends those.
 */
import type { Store } from '../../foundation/app';
import { atMostEvery } from '../../foundation/atMostEvery';
import { includesDid, normalizeDid, withoutDid } from '../../foundation/did';
import { readNickname } from '../../foundation/nickname';
import { arePeopleDue } from '../../foundation/pendingDeviceTransfer';
import { createQueue } from '../../foundation/queues';
import type { ChatMessage, Did, GroupId, MediaDescriptor, MessageId } from '../../foundation/records';
import {
  encodeExpireControl,
  encodeGapClosedControl,
  encodeProfileControl,
  encodeTypingControl,
} from '../../protocol/controlMessage';
import { type Gap, isInGap, type Uncovered } from '../../protocol/controls/messageControls';
import { absencesFrom } from '../absences';
import type { RowChange } from '../changeRows';
import { ensureContact, findContact, takesSignals, updateContact } from '../contactList';
import { isBlocked } from '../contacts/blocklist';
import { endFriendGrace } from '../contacts/friendRequests';
import { isConfirmedPeer } from '../contacts/isConfirmedPeer';
import { messagesOf, updateMessages } from '../conversations';
import { isOfflineNotice, sharedIdOf } from '../messageReducers';
import { advanceStatus } from '../messageStatus';
import { answerToGaps } from '../owedTexts';
import { placeMessages } from '../placeMessages';
import type { Delivery } from '../sending/leave';
import type { MessageOutbox } from '../sending/messageOutbox';
import type { SendControl } from '../sending/sendControl';
import { ProfileStore } from '../stored/profileStore';
import type { StateSaver } from '../stored/stateSaver';
import { systemRow } from '../systemRow';
import { type Discretion, isHidden } from './discretion';
import type { OtherDevice } from './otherDevice';
import type { Receipts } from './receipts';
import { editionOf, hasHeard, noteHeard } from './toldProfile';

const TYPING_REPEAT_MS = 2_500;
const TYPING_PAUSE_MS = 3_000;
/** Longer than the pause between two signals of somebody who goes on typing. */
const TYPING_SHOWN_MS = 3_600;
const PROFILE_EXCHANGE_GAP_MS = 8_000;
const PROFILE_BROADCAST_GAP_MS = 600_000;
/** Each wait for a friend who cannot be reached is longer than the last. */
const LAST_PROFILE_RETRY_MS = 86_400_000;
/** Friends would have no true name at all from somebody whose gateway keeps their copy back. */
const NAME_WAIT_MS = 60_000;
/** The waits between three attempts. */
const PROFILE_RETRY_DELAYS_MS = [450, 900];

type Deps = {
  store: Store;
  services: {
    sendControl: SendControl;
    discretion: Pick<Discretion, 'mayAnswer'>;
    otherDevice: Pick<OtherDevice, 'mayTell'>;
    messageOutbox: Pick<MessageOutbox, 'sendMissing'>;
    receipts: Pick<Receipts, 'closeGaps'>;
    stateSaver: Pick<StateSaver, 'reread' | 'changeMessages'>;
  };
  now(): number;
  nextMessageId(): MessageId;
};

/**
 * A report covers everything up to the id that it names. What the gateway has not confirmed may be there as well: its receipt was
 * lost, or it is sent once more after it had failed. That shows when the receipt comes.
 */
function withReport(
  message: ChatMessage,
  { upTo, missing }: { upTo: MessageId; missing?: readonly Gap[] },
  status: 'delivered' | 'read',
): ChatMessage {
  const id = sharedIdOf(message);
  if (!message.isSelf || id > upTo || isInGap(missing, id) || (message.status === 'failed' && id !== upTo))
    return message;
  // Its writer learns from the gateway whether an unsent text had ever left.
  if (message.status === 'sending' && message.recalled && id !== upTo) return message;
  if (message.status === 'sending' && id !== upTo)
    return message.reported === status || message.reported === 'read' ? message : { ...message, reported: status };
  const next = advanceStatus(message.status, status);
  return next === message.status ? message : { ...message, status: next };
}

/** The same list when nothing changes. That somebody was away when a message left is no news once it has arrived. */
function changeEach(
  messages: readonly ChatMessage[],
  change: (message: ChatMessage) => ChatMessage,
): readonly ChatMessage[] {
  const next = messages.flatMap((message) => (isOfflineNotice(message) ? [] : change(message)));
  return messages.some((message, i) => message !== next[i]) ? next : messages;
}

export function createPeerSignals({ store, services, now, nextMessageId }: Deps) {
  const isExchangeDue = atMostEvery(PROFILE_EXCHANGE_GAP_MS, now);
  let lastBroadcastAt = Number.NEGATIVE_INFINITY;
  let retryMs = PROFILE_BROADCAST_GAP_MS;
  let nextBroadcast: ReturnType<typeof setTimeout> | undefined;
  const next = createQueue();
  let awaitedSince: number | undefined;
  /** A newer name of the user's may come with the gateway's copy of the account. */
  function awaitsName(): boolean {
    awaitedSince = arePeopleDue() ? (awaitedSince ?? now()) : undefined;
    return awaitedSince !== undefined && Math.abs(now() - awaitedSince) < NAME_WAIT_MS;
  }
  /** Who was told that the user is typing, and when. */
  let typing: { did: Did; at: number } | null = null;
  let typingTimer: ReturnType<typeof setTimeout> | undefined;

  /** Whoever types here, each until nothing more is heard. */
  const typingPeers = new Map<Did, ReturnType<typeof setTimeout>>();

  const isPerson = (did: Did) => takesSignals(store.get().contacts, did);
  /** Whoever writes to a stranger is not seen before the message is sent, and whoever hides is by nobody. */
  const mayWatch = (did: Did) => !isHidden() && isPerson(did) && isConfirmedPeer(store.get(), did);

  async function sendTypingSignal(peerDid: Did, active: boolean): Promise<void> {
    if (mayWatch(peerDid)) await services.sendControl(peerDid, encodeTypingControl(active));
  }

  function stopTypingSignal(): void {
    clearTimeout(typingTimer);
    if (typing) void sendTypingSignal(typing.did, false);
    typing = null;
  }

  function setTyping(did: Did, typing: boolean) {
    store.set('peerTyping', ({ [did]: _, ...others }) => (typing ? { ...others, [did]: true } : others));
  }

  const mayKnowProfile = (did: Did) =>
    isPerson(did) && !isBlocked(store.get().blockedPeers, did) && isConfirmedPeer(store.get(), did);

  function profile(): { text: string; edition: string } {
    const { myIdentity, myAvatarPhoto } = store.get();
    const { nickname, avatarRef, namedAt = 0, picturedAt = 0 } = ProfileStore.load();
    const text = encodeProfileControl(nickname || myIdentity?.nickname || '', avatarRef ?? myAvatarPhoto ?? undefined);
    // Whoever takes back a choice that another device has spread has to say so.
    return { text, edition: editionOf(`${namedAt} ${picturedAt} ${text}`, now()) };
  }

  /** It fails without an error when there is no connection. */
  async function sendProfileTo(peerDid: Did): Promise<Delivery> {
    if (!store.get().myIdentity || !mayKnowProfile(peerDid)) return { outcome: 'sent' };
    if (awaitsName()) return { outcome: 'failed' };
    const { text, edition } = profile();
    for (const delayMs of [0, ...PROFILE_RETRY_DELAYS_MS]) {
      if (delayMs) await new Promise((done) => setTimeout(done, delayMs));
      const delivery = await services.sendControl(peerDid, text);
      if (delivery.outcome === 'sent') noteHeard(peerDid, edition);
      if (delivery.outcome !== 'failed' || delivery.error) return delivery;
    }
    return { outcome: 'failed' };
  }

  /**
   * Tells whoever does not know it yet, and not more than every ten minutes: what changes meanwhile is told when they
   * are over, and what reached nobody by the next call.
   */
  const broadcastProfile = (): Promise<void> =>
    next(async () => {
      clearTimeout(nextBroadcast);
      if (awaitsName()) {
        nextBroadcast = setTimeout(broadcastDue, NAME_WAIT_MS);
        return;
      }
      const { edition } = profile();
      const untold = store.get().contacts.filter(({ did }) => mayKnowProfile(did) && !hasHeard(did, edition));
      if (!untold.length) return;
      const waitMs = lastBroadcastAt + PROFILE_BROADCAST_GAP_MS - now();
      // A longer wait than the gap itself: the clock was set back.
      if (waitMs > 0 && waitMs <= PROFILE_BROADCAST_GAP_MS) {
        nextBroadcast = setTimeout(broadcastDue, waitMs);
        return;
      }
      let isComplete = true;
      for (const { did } of untold) {
        const { outcome, error } = await sendProfileTo(did);
        if (outcome !== 'failed') continue;
        if (!error) return;
        // Their keys could not be fetched, or their mailbox is full.
        isComplete = false;
      }
      lastBroadcastAt = now();
      if (!isComplete) nextBroadcast = setTimeout(broadcastDue, retryMs);
      retryMs = isComplete ? PROFILE_BROADCAST_GAP_MS : Math.min(2 * retryMs, LAST_PROFILE_RETRY_MS);
    });

  /** The pause is over, whatever a clock says that was set right meanwhile. */
  function broadcastDue() {
    lastBroadcastAt = Number.NEGATIVE_INFINITY;
    void broadcastProfile();
  }

  /**
   * The later choice holds on both sides, whenever the other one arrives. A peer's that holds is told where it arrived: its sender
   * could otherwise hide it among old messages.
   */
  function applyExpireSetting(did: Did, seconds: number, byPeer: boolean, setAt: MessageId, arrivedAt = setAt): void {
    store.set('contacts', (all) =>
      updateContact(all, did, (contact) => {
        const { expireAfterSec = 0, expireSetAt = 0 } = contact;
        const isLater = setAt > expireSetAt || (setAt === expireSetAt && seconds > expireAfterSec);
        return isLater ? { ...contact, expireAfterSec: seconds, expireSetAt: setAt } : contact;
      }),
    );
    const { expireAfterSec = seconds, expireSetAt = setAt } = findContact(store.get().contacts, did) ?? {};
    const holds = expireSetAt === setAt && expireAfterSec === seconds;
    // With the time of the choice, so that it is known when it comes again.
    const text = encodeExpireControl(seconds, arrivedAt === setAt ? undefined : setAt);
    const notice = systemRow(did, holds ? arrivedAt : setAt, text, !byPeer);
    const isNotice = (row: ChatMessage) => row.isSystem === true && row.text === text;
    store.set('conversations', (all) =>
      arrivedAt !== setAt && messagesOf(all, did).some(isNotice) ? all : placeMessages(all, did, [notice]),
    );
  }

  /** Tells somebody where nothing more will come. */
  async function answerGaps(peerDid: Did, gaps: readonly Gap[], groupId?: GroupId): Promise<void> {
    const did = groupId ?? peerDid;
    const answer = () => {
      const { conversations, contacts } = store.get();
      const disappear = Boolean(findContact(contacts, did)?.expireAfterSec);
      return answerToGaps(messagesOf(conversations, did), gaps, { memberDid: groupId && peerDid, groupId, disappear });
    };
    if (!answer()) return;
    // Another tab may just have written there.
    await services.stateSaver.reread([did]);
    const text = answer();
    if (text) await services.sendControl(peerDid, text);
  }

  /**
   * An earlier receipt covered these messages by their ids, before they had arrived: a photo can leave after later texts were read. The reader
   * says now that they have not seen them.
   */
  function takeBackRead(peerDid: Did, isUnseen: (message: ChatMessage) => boolean, groupId?: GroupId) {
    if (!store.get().isCryptoLeader) return;
    const did = groupId ?? peerDid;
    const unseen = messagesOf(store.get().conversations, did).filter((row) => row.isSelf && isUnseen(row));
    const changes = unseen.flatMap(({ id, status, reported, readByDids }): RowChange[] => {
      if (groupId && includesDid(readByDids, peerDid)) {
        const others = withoutDid(readByDids, peerDid);
        const nobody = { readByDids: undefined, status: 'sent', reported: undefined } as const;
        return [{ did, id, to: others.length ? { readByDids: others } : nobody }];
      }
      if (groupId || (status !== 'read' && reported !== 'read')) return [];
      return [{ did, id, to: status === 'read' ? { status: 'delivered' } : { reported: 'delivered' } }];
    });
    if (changes.length) services.stateSaver.changeMessages(changes);
  }

  function hearMissing(peerDid: Did, missing: readonly Gap[] | undefined, groupId?: GroupId) {
    if (!missing?.length || !store.get().isCryptoLeader || !services.discretion.mayAnswer(peerDid)) return;
    void services.messageOutbox.sendMissing(peerDid, missing, groupId);
    void answerGaps(peerDid, missing, groupId);
  }

  return {
    sendTypingSignal,
    stopTypingSignal,
    sendProfileTo,
    applyExpireSetting,

    /** The peer has read the user's messages up to this one, in the group if one is named. */
    applyPeerReceipt(
      peerDid: Did,
      upTo: MessageId,
      groupId?: GroupId,
      { missing, unseen, stretches }: Uncovered = {},
    ): void {
      const isNamed = (message: ChatMessage) =>
        (unseen?.includes(sharedIdOf(message)) ?? false) || isInGap(stretches, sharedIdOf(message));
      const absences = groupId && absencesFrom(messagesOf(store.get().conversations, groupId))(peerDid);
      const markRead = (message: ChatMessage): ChatMessage => {
        const id = sharedIdOf(message);
        // What waited here when they came has left for them, too: then they name it.
        if (absences && id !== upTo && isInGap(absences, message.id)) return message;
        const isUnseen = isNamed(message);
        // Members say only what they have read.
        if (groupId && isUnseen) return message;
        const read = withReport(message, { upTo, missing }, isUnseen ? 'delivered' : 'read');
        const isRead = read.status === 'read' || read.reported === 'read';
        if (!groupId || !isRead || id > upTo || isInGap(missing, id)) return read;
        if (includesDid(read.readByDids, peerDid)) return read;
        return { ...read, readByDids: [...(read.readByDids ?? []), normalizeDid(peerDid)] };
      };
      store.set('conversations', (all) =>
        updateMessages(all, groupId ?? peerDid, (messages) => changeEach(messages, markRead)),
      );
      if (unseen?.length || stretches?.length) takeBackRead(peerDid, isNamed, groupId);
      hearMissing(peerDid, missing, groupId);
    },

    applyPeerDelivered(peerDid: Did, upTo: MessageId, missing?: readonly Gap[]): void {
      const markDelivered = (message: ChatMessage) => withReport(message, { upTo, missing }, 'delivered');
      store.set('conversations', (all) =>
        updateMessages(all, peerDid, (messages) => changeEach(messages, markDelivered)),
      );
      hearMissing(peerDid, missing);
    },

    /** Nobody has more of the texts that were missing there. A notice stands in their place if the peer's app has lost some. */
    applyGapClosed(
      peerDid: Did,
      gaps: readonly Gap[],
      { groupId, lost, rowId }: { groupId?: GroupId; lost?: MessageId; rowId: MessageId },
    ): void {
      services.receipts.closeGaps(peerDid, gaps, groupId);
      if (lost === undefined || !isInGap(gaps, lost)) return;
      const notice = systemRow(peerDid, Math.min(lost, rowId), encodeGapClosedControl([]));
      store.set('conversations', (all) => placeMessages(all, groupId ?? peerDid, [notice]));
    },

    applyPeerTyping(did: Did, isTyping: boolean): void {
      const key = normalizeDid(did);
      if (!key) return;
      clearTimeout(typingPeers.get(key));
      typingPeers.delete(key);
      if (isTyping || store.get().peerTyping[key]) setTyping(key, isTyping);
      if (isTyping)
        typingPeers.set(
          key,
          setTimeout(() => setTyping(key, false), TYPING_SHOWN_MS),
        );
    },

    /** The user sets the timer. It reaches the others now or with the next connection. */
    async sendExpireSetting(did: Did, seconds: number): Promise<void> {
      const contact = findContact(store.get().contacts, did);
      if (!contact || contact.isAi || contact.groupClosed || contact.removedFromGroup) return;
      // Later than the choice that it replaces, though this device's clock may be behind.
      const setAt = Math.max(nextMessageId(), (contact.expireSetAt ?? 0) + 1);
      applyExpireSetting(did, seconds, false, setAt);
      await services.sendControl(did, encodeExpireControl(seconds, setAt));
    },

    /** Only people whom the user knows may name themselves. */
    applyPeerProfile(peerDid: Did, nickname: string, avatar?: MediaDescriptor): void {
      const name = readNickname(nickname);
      if (!name || !isPerson(peerDid) || !isConfirmedPeer(store.get(), peerDid)) return;
      // Their app tells it to friends only. Receipts go to strangers, too.
      endFriendGrace(peerDid);
      store.set('contacts', (all) =>
        updateContact(ensureContact(all, peerDid, name), peerDid, (contact) => {
          const isNews = contact.name !== name || (avatar && avatar.cid !== contact.avatarRef?.cid);
          return isNews ? { ...contact, name, avatarRef: avatar ?? contact.avatarRef } : contact;
        }),
      );
    },

    /** Answers a profile with the user's own, without two devices answering each other for ever. */
    maybeExchangeProfile(peerDid: Did, force = false): void {
      const key = normalizeDid(peerDid);
      if (!isPerson(key) || !services.otherDevice.mayTell()) return;
      if (force || isExchangeDue(key)) void sendProfileTo(key);
    },

    broadcastProfile,

    /** The composer's text changed. */
    notifyTypingActivity(): void {
      const did = normalizeDid(store.get().activeContactDid);
      if (!mayWatch(did)) return;
      if (typing && typing.did !== did) stopTypingSignal();
      if (!typing || now() - typing.at >= TYPING_REPEAT_MS) {
        typing = { did, at: now() };
        void sendTypingSignal(did, true);
      }
      clearTimeout(typingTimer);
      typingTimer = setTimeout(stopTypingSignal, TYPING_PAUSE_MS);
    },
  };
}

export type PeerSignals = ReturnType<typeof createPeerSignals>;

declare module '../../foundation/app' {
  interface Services {
    peerSignals: PeerSignals;
  }
}
