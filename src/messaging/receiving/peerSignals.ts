/**
 * The small signals of a conversation with one person: read, delivered, typing, the timer of disappearing messages, name and
 * picture. Sends the user's and applies the peer's.
 */
import type { Store } from '../../foundation/app';
import { atMostEvery } from '../../foundation/atMostEvery';
import { includesDid, isPersonDid, normalizeDid, withoutDid } from '../../foundation/did';
import type { ChatMessage, Did, GroupId, MediaDescriptor, MessageId } from '../../foundation/records';
import {
  encodeDeliveredControl,
  encodeExpireControl,
  encodeProfileControl,
  encodeReceiptControl,
  encodeTypingControl,
} from '../../protocol/controlMessage';
import { messageContent } from '../../protocol/messageContent';
import { decideOnContact, ensureContact, findContact, findGroup, updateContact } from '../contactList';
import { isBlocked } from '../contacts/blocklist';
import { isConfirmedPeer } from '../contacts/isConfirmedPeer';
import { updateMessages } from '../conversations';
import { inTurn } from '../inTurn';
import { sharedIdOf } from '../messageReducers';
import { placeMessages } from '../placeMessages';
import type { MessageOutbox } from '../sending/messageOutbox';
import type { SendControl } from '../sending/sendControl';
import { ProfileStore } from '../stored/profileStore';
import { systemRow } from '../systemRow';
import { loadLastReceipts, receiptKey, saveLastReceipts } from './sentReadReceipts';

const TYPING_REPEAT_MS = 2_500;
const TYPING_PAUSE_MS = 3_000;
/** Longer than the pause between two signals of somebody who goes on typing. */
const TYPING_SHOWN_MS = 3_600;
const PROFILE_EXCHANGE_GAP_MS = 8_000;
const PROFILE_BROADCAST_GAP_MS = 600_000;
/** The waits between three attempts. */
const PROFILE_RETRY_DELAYS_MS = [450, 900];

type Deps = {
  store: Store;
  services: { sendControl: SendControl; messageOutbox: Pick<MessageOutbox, 'deliver'> };
  now(): number;
  nextMessageId(): MessageId;
};

/**
 * A report covers everything up to the id that it names. What the gateway never had cannot have arrived, unless the report names
 * that very message.
 */
const isCovered = (message: ChatMessage, upTo: MessageId) => {
  const id = sharedIdOf(message);
  const hasLeft = message.status === 'sent' || message.status === 'delivered' || message.status === 'read';
  return message.isSelf && (hasLeft ? id <= upTo : id === upTo);
};

/** That somebody was away when a message left is no news once it has arrived. */
const isOutdated = (message: ChatMessage) =>
  message.isSystem === true && messageContent(message).control?.kind === 'peer_offline';

/** The same list when nothing changes. */
function changeCovered(
  messages: readonly ChatMessage[],
  upTo: MessageId,
  change: (message: ChatMessage) => ChatMessage,
): readonly ChatMessage[] {
  const next = messages.flatMap((message) => {
    if (isOutdated(message)) return [];
    return isCovered(message, upTo) ? change(message) : message;
  });
  return messages.some((message, i) => message !== next[i]) ? next : messages;
}

export function createPeerSignals({ store, services, now, nextMessageId }: Deps) {
  const isExchangeDue = atMostEvery(PROFILE_EXCHANGE_GAP_MS, now);
  /** What all friends were told last, and when. */
  let broadcast = { text: '', at: Number.NEGATIVE_INFINITY };
  let nextBroadcast: ReturnType<typeof setTimeout> | undefined;
  const next = inTurn();
  /** What could not be sent, by whom and what it was for: the newest of each will do. */
  const unsent = new Map<string, () => Promise<void>>();
  /** To whom typing was announced, and when. */
  let typing: { did: Did; at: number } | null = null;
  let typingTimer: ReturnType<typeof setTimeout> | undefined;

  /** Whoever types here, each until nothing more is heard. */
  const typingPeers = new Map<Did, ReturnType<typeof setTimeout>>();

  /** Signals are for people: neither groups, channels nor assistants get any. */
  const isPerson = (did: Did) => {
    const contact = findContact(store.get().contacts, did);
    return isPersonDid(did) && !contact?.isAi && !contact?.isGroup;
  };

  async function sendReadReceipt(peerDid: Did, upTo: MessageId, groupId?: GroupId): Promise<void> {
    if (!isPerson(peerDid)) return;
    const key = receiptKey(peerDid, groupId);
    const receipts = loadLastReceipts();
    if (upTo <= (receipts[key] ?? 0)) return;
    // Noted before it is sent, so that a second call meanwhile sends nothing.
    saveLastReceipts({ ...receipts, [key]: upTo });
    const { outcome } = await services.sendControl(peerDid, encodeReceiptControl(upTo, groupId));
    if (outcome !== 'failed') return;
    const { [key]: noted, ...others } = loadLastReceipts();
    if (noted !== upTo) return;
    saveLastReceipts(receipts[key] === undefined ? others : { ...others, [key]: receipts[key] });
    unsent.set(`read ${key}`, () => sendReadReceipt(peerDid, upTo, groupId));
  }

  async function sendDeliveryAck(peerDid: Did, upTo: MessageId): Promise<void> {
    if (!isPerson(peerDid)) return;
    const { outcome } = await services.sendControl(peerDid, encodeDeliveredControl(upTo));
    if (outcome === 'failed') unsent.set(`delivered ${normalizeDid(peerDid)}`, () => sendDeliveryAck(peerDid, upTo));
  }

  async function sendTypingSignal(peerDid: Did, active: boolean): Promise<void> {
    if (isPerson(peerDid)) await services.sendControl(peerDid, encodeTypingControl(active));
  }

  function stopTypingSignal(): void {
    clearTimeout(typingTimer);
    if (typing) void sendTypingSignal(typing.did, false);
    typing = null;
  }

  function setTyping(did: Did, typing: boolean) {
    store.set('peerTyping', ({ [did]: _, ...others }) => (typing ? { ...others, [did]: true } : others));
  }

  function profileText(): string {
    const { myIdentity, myAvatarPhoto } = store.get();
    const { nickname, avatarRef } = ProfileStore.load();
    return encodeProfileControl(nickname || myIdentity?.nickname || '', avatarRef ?? myAvatarPhoto ?? undefined);
  }

  /** False when there is no connection. */
  async function sendProfileTo(peerDid: Did): Promise<boolean> {
    const { myIdentity, blockedPeers } = store.get();
    if (!myIdentity || !isPerson(peerDid) || isBlocked(blockedPeers, peerDid)) return true;
    if (!isConfirmedPeer(store.get(), peerDid)) return true;
    const text = profileText();
    for (const delayMs of [0, ...PROFILE_RETRY_DELAYS_MS]) {
      if (delayMs) await new Promise((done) => setTimeout(done, delayMs));
      const { outcome, error } = await services.sendControl(peerDid, text);
      if (outcome !== 'failed' || error) return true;
    }
    return false;
  }

  /** Not more than every ten minutes. What changes meanwhile is told when they are over, and what reached nobody by the next call. */
  const broadcastProfile = (): Promise<void> =>
    next(async () => {
      clearTimeout(nextBroadcast);
      const text = profileText();
      const waitMs = broadcast.at + PROFILE_BROADCAST_GAP_MS - now();
      // A longer wait than the gap itself: the clock was set back.
      if (waitMs > 0 && waitMs <= PROFILE_BROADCAST_GAP_MS) {
        if (text !== broadcast.text) nextBroadcast = setTimeout(broadcastProfile, waitMs);
        return;
      }
      const { contacts } = store.get();
      for (const { did } of contacts) if (!(await sendProfileTo(did))) return;
      if (contacts.length) broadcast = { text, at: now() };
    });

  function applyExpireSetting(did: Did, seconds: number, byPeer: boolean, noticeId = nextMessageId()): void {
    store.set('contacts', (all) =>
      (byPeer ? updateContact : decideOnContact)(all, did, (contact) =>
        (contact.expireAfterSec ?? 0) === seconds ? contact : { ...contact, expireAfterSec: seconds },
      ),
    );
    const notice = systemRow(did, noticeId, encodeExpireControl(seconds), !byPeer);
    store.set('conversations', (all) => placeMessages(all, did, [notice]));
  }

  return {
    sendReadReceipt,
    sendDeliveryAck,
    sendTypingSignal,
    stopTypingSignal,
    sendProfileTo,
    applyExpireSetting,

    /** After a login: receipts for what arrived or was read without a connection. */
    sendUnsentReceipts(): void {
      const receipts = [...unsent.values()];
      unsent.clear();
      for (const send of receipts) void send();
    },

    /** The peer has read the user's messages up to this one, in the group if one is named. */
    applyPeerReceipt(peerDid: Did, upTo: MessageId, groupId?: GroupId): void {
      const markRead = (message: ChatMessage): ChatMessage => {
        if (!groupId) return message.status === 'read' ? message : { ...message, status: 'read' };
        if (includesDid(message.readByDids, peerDid)) return message;
        return { ...message, status: 'read', readByDids: [...(message.readByDids ?? []), normalizeDid(peerDid)] };
      };
      store.set('conversations', (all) =>
        updateMessages(all, groupId ?? peerDid, (messages) => changeCovered(messages, upTo, markRead)),
      );
    },

    applyPeerDelivered(peerDid: Did, upTo: MessageId): void {
      const markDelivered = (message: ChatMessage): ChatMessage =>
        message.status === 'read' || message.status === 'delivered' ? message : { ...message, status: 'delivered' };
      store.set('conversations', (all) =>
        updateMessages(all, peerDid, (messages) => changeCovered(messages, upTo, markDelivered)),
      );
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
      const { contacts, groups, myIdentity } = store.get();
      const contact = findContact(contacts, did);
      if (!contact || contact.isAi || contact.groupClosed || contact.removedFromGroup) return;
      applyExpireSetting(did, seconds, false);
      const text = encodeExpireControl(seconds);
      if (!contact.isGroup) {
        await services.sendControl(did, text);
        return;
      }
      const memberDids = withoutDid(contact.memberDids ?? findGroup(groups, did)?.members, myIdentity?.did);
      const job = { id: nextMessageId(), conversationId: did, text, memberDids, groupName: contact.name };
      await services.messageOutbox.deliver({ ...job, isGroup: true, notify: false });
    },

    /** Only people whom the user knows may name themselves. */
    applyPeerProfile(peerDid: Did, nickname: string, avatar?: MediaDescriptor): void {
      const name = nickname.trim().slice(0, 24);
      if (!name || !isPerson(peerDid) || !isConfirmedPeer(store.get(), peerDid)) return;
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
      if (isPerson(key) && (force || isExchangeDue(key))) void sendProfileTo(key);
    },

    broadcastProfile,

    /** The composer's text changed. */
    notifyTypingActivity(): void {
      const did = normalizeDid(store.get().activeContactDid);
      if (!isPerson(did)) return;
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
