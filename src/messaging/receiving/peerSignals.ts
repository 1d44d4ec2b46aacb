/**
 * Sends and applies signals between two people: typing, and the timer of disappearing messages. Also applies arriving receipts. The user's
 * own receipts are sent by `receipts`, and names and photos are exchanged by `profileSignals`.
 */
import type { Store } from '../../foundation/app';
import { includesDid, normalizeDid, withoutDid } from '../../foundation/did';
import type { ChatMessage, Did, GroupId, MessageId } from '../../foundation/records';
import { encodeExpireControl, encodeGapClosedControl, encodeTypingControl } from '../../protocol/controlMessage';
import { type Gap, isInGap, type ReceiptExceptions } from '../../protocol/controls/messageControls';
import { isFilePending } from '../../protocol/messageContent';
import { absencesFrom } from '../absences';
import type { RowChange } from '../changeRows';
import { findContact, takesSignals, updateContact } from '../contactList';
import { isConfirmedPeer } from '../contacts/isConfirmedPeer';
import { messagesOf, updateMessages } from '../conversations';
import { isOfflineNotice, sharedIdOf } from '../messageReducers';
import { advanceStatus } from '../messageStatus';
import { answerToGaps } from '../messagesToResend';
import { placeMessages } from '../placeMessages';
import type { MessageOutbox } from '../sending/messageOutbox';
import type { SendControl } from '../sending/sendControl';
import type { StateSaver } from '../stored/stateSaver';
import { systemRow } from '../systemRow';
import type { OtherDevice } from './otherDevice';
import { isPresenceHidden, type PresenceGuard } from './presenceGuard';
import { createProfileSignals } from './profileSignals';
import type { Receipts } from './receipts';

const TYPING_SIGNAL_REPEAT_INTERVAL_MS = 2_500;
const TYPING_ENDS_AFTER_LAST_KEYSTROKE_MS = 3_000;
/** A person is shown as typing for this long after each typing signal. That is longer than the pause between two such signals. */
const SHOW_PERSON_AS_TYPING_FOR_MS = 3_600;

type Deps = {
  store: Store;
  services: {
    sendControl: SendControl;
    presenceGuard: Pick<PresenceGuard, 'mayAnswer'>;
    otherDevice: Pick<OtherDevice, 'mayTell'>;
    messageOutbox: Pick<MessageOutbox, 'sendMissing'>;
    receipts: Pick<Receipts, 'closeGaps'>;
    stateSaver: Pick<StateSaver, 'reread' | 'changeMessages'>;
  };
  now(): number;
  nextMessageId(): MessageId;
};

/**
 * Applies a receipt to one message. A receipt covers all messages up to `upTo`, but only the message with this id has arrived for certain.
 * If the gateway has not confirmed an earlier one yet, the receipt is noted in `reported` until then.
 */
function withReceipt(
  message: ChatMessage,
  { upTo, missing }: { upTo: MessageId; missing?: readonly Gap[] },
  status: 'delivered' | 'read',
): ChatMessage {
  const id = sharedIdOf(message);
  if (!message.isSelf || id > upTo || isInGap(missing, id) || (message.status === 'failed' && id !== upTo))
    return message;
  // If the user unsent this message while it was being sent, ignore the receipt: receipts also cover earlier messages that never arrived.
  // The gateway's answer will say whether this one did. A message whose file is still being uploaded has not been sent at all.
  if (message.status === 'sending' && (message.recalled || isFilePending(message)) && id !== upTo) return message;
  if (message.status === 'sending' && id !== upTo)
    return message.reported === status || message.reported === 'read' ? message : { ...message, reported: status };
  const next = advanceStatus(message.status, status);
  return next === message.status ? message : { ...message, status: next };
}

/**
 * Applies `change` to all messages, and returns the same list if nothing has changed. Removes notices that the other person is offline,
 * because they are outdated once a receipt has arrived.
 */
function changeEach(
  messages: readonly ChatMessage[],
  change: (message: ChatMessage) => ChatMessage,
): readonly ChatMessage[] {
  const next = messages.flatMap((message) => (isOfflineNotice(message) ? [] : change(message)));
  return messages.some((message, i) => message !== next[i]) ? next : messages;
}

export function createPeerSignals({ store, services, now, nextMessageId }: Deps) {
  /** The person who was last told that the user is typing, and when. */
  let typing: { did: Did; at: number } | null = null;
  let typingTimer: ReturnType<typeof setTimeout> | undefined;

  /** The people who are shown as typing, each with the timer that ends this. */
  const typingPeers = new Map<Did, ReturnType<typeof setTimeout>>();

  /** Typing is not shown to strangers, nor to anybody while the user hides their presence. */
  const mayWatch = (did: Did) =>
    !isPresenceHidden() && takesSignals(store.get().contacts, did) && isConfirmedPeer(store.get(), did);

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

  /**
   * Applies a new timer for disappearing messages, and adds a notice about it. If both people have chosen a timer, the later choice counts
   * for both. If that is the other person's choice, the notice stands where it arrived. Otherwise that person could claim an earlier time,
   * and hide the notice among old messages.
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
    // The notice contains the time at which the timer was chosen, so that a signal that arrives twice adds only one notice.
    const text = encodeExpireControl(seconds, arrivedAt === setAt ? undefined : setAt);
    const notice = systemRow(did, holds ? arrivedAt : setAt, text, !byPeer);
    const isNotice = (row: ChatMessage) => row.isSystem === true && row.text === text;
    store.set('conversations', (all) =>
      arrivedAt !== setAt && messagesOf(all, did).some(isNotice) ? all : placeMessages(all, did, [notice]),
    );
  }

  /**
   * Called when a person's receipt lists messages of the user that never reached that person. Tells the person's app which of them this app
   * does not have any more.
   */
  async function answerGaps(peerDid: Did, gaps: readonly Gap[], groupId?: GroupId): Promise<void> {
    const did = groupId ?? peerDid;
    const answer = () => {
      const { conversations, contacts } = store.get();
      const disappear = Boolean(findContact(contacts, did)?.expireAfterSec);
      return answerToGaps(messagesOf(conversations, did), gaps, { memberDid: groupId && peerDid, groupId, disappear });
    };
    if (!answer()) return;
    // Read the stored conversation again before telling this person's app that messages of the user are lost, because another tab may have
    // just stored some.
    await services.stateSaver.reread([did]);
    const text = answer();
    if (text) await services.sendControl(peerDid, text);
  }

  /**
   * Marks messages as unread again that a receipt has covered by mistake. A receipt covers all earlier ids, but a message that failed keeps
   * its id when it is sent again, after messages with later ids were read. So the reader's app now lists the messages that the reader has
   * not seen. Every tab does this, because the tab that has sent such a message may be the only one that knows yet that it counts as read.
   */
  function takeBackRead(peerDid: Did, isUnseen: (message: ChatMessage) => boolean, groupId?: GroupId) {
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

  function sendMissingMessages(peerDid: Did, missing: readonly Gap[] | undefined, groupId?: GroupId) {
    if (!missing?.length || !store.get().isCryptoLeader || !services.presenceGuard.mayAnswer(peerDid)) return;
    void services.messageOutbox.sendMissing(peerDid, missing, groupId);
    void answerGaps(peerDid, missing, groupId);
  }

  return {
    ...createProfileSignals({ store, services, now }),
    sendTypingSignal,
    stopTypingSignal,
    applyExpireSetting,

    /**
     * Applies a "read" receipt: the person has read the user's messages up to `upTo`, either in the given group or in the chat with that
     * person.
     */
    applyPeerReceipt(
      peerDid: Did,
      upTo: MessageId,
      groupId?: GroupId,
      { missing, unseen, stretches }: ReceiptExceptions = {},
    ): void {
      const isNamed = (message: ChatMessage) =>
        (unseen?.includes(sharedIdOf(message)) ?? false) || isInGap(stretches, sharedIdOf(message));
      const absences = groupId && absencesFrom(messagesOf(store.get().conversations, groupId))(peerDid);
      const markRead = (message: ChatMessage): ChatMessage => {
        const id = sharedIdOf(message);
        // Skip messages that were written while this person was not in the group. The only exception is the message that the receipt
        // names: it waited until the person had joined, and was sent to them.
        if (absences && id !== upTo && isInGap(absences, message.id)) return message;
        const isUnseen = isNamed(message);
        // In groups there are no "delivered" receipts, so the status of a message that this person has not seen does not change.
        if (groupId && isUnseen) return message;
        const read = withReceipt(message, { upTo, missing }, isUnseen ? 'delivered' : 'read');
        const isRead = read.status === 'read' || read.reported === 'read';
        if (!groupId || !isRead || id > upTo || isInGap(missing, id)) return read;
        if (includesDid(read.readByDids, peerDid)) return read;
        return { ...read, readByDids: [...(read.readByDids ?? []), normalizeDid(peerDid)] };
      };
      store.set('conversations', (all) =>
        updateMessages(all, groupId ?? peerDid, (messages) => changeEach(messages, markRead)),
      );
      if (unseen?.length || stretches?.length) takeBackRead(peerDid, isNamed, groupId);
      sendMissingMessages(peerDid, missing, groupId);
    },

    applyPeerDelivered(peerDid: Did, upTo: MessageId, missing?: readonly Gap[]): void {
      const markDelivered = (message: ChatMessage) => withReceipt(message, { upTo, missing }, 'delivered');
      store.set('conversations', (all) =>
        updateMessages(all, peerDid, (messages) => changeEach(messages, markDelivered)),
      );
      sendMissingMessages(peerDid, missing);
    },

    /**
     * Called when a person's app says that it cannot send the missing messages in the ranges `gaps`. If messages of that person are lost
     * for good, `lost` is the last of them, and a notice is shown in its place.
     */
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
          setTimeout(() => setTyping(key, false), SHOW_PERSON_AS_TYPING_FOR_MS),
        );
    },

    /** Applies the user's new timer for disappearing messages, and sends it now or with the next connection. */
    async sendExpireSetting(did: Did, seconds: number): Promise<void> {
      const contact = findContact(store.get().contacts, did);
      if (!contact || contact.isAi || contact.groupClosed || contact.removedFromGroup) return;
      // The new timer must be dated later than the one that it replaces, even if this device's clock is behind.
      const setAt = Math.max(nextMessageId(), (contact.expireSetAt ?? 0) + 1);
      applyExpireSetting(did, seconds, false, setAt);
      await services.sendControl(did, encodeExpireControl(seconds, setAt));
    },

    /** To be called when the text in the composer changes. Tells the other person that the user is typing. */
    notifyTypingActivity(): void {
      const did = normalizeDid(store.get().activeContactDid);
      if (!mayWatch(did)) return;
      if (typing && typing.did !== did) stopTypingSignal();
      if (!typing || now() - typing.at >= TYPING_SIGNAL_REPEAT_INTERVAL_MS) {
        typing = { did, at: now() };
        void sendTypingSignal(did, true);
      }
      clearTimeout(typingTimer);
      typingTimer = setTimeout(stopTypingSignal, TYPING_ENDS_AFTER_LAST_KEYSTROKE_MS);
    },
  };
}

export type PeerSignals = ReturnType<typeof createPeerSignals>;

declare module '../../foundation/app' {
  interface Services {
    peerSignals: PeerSignals;
  }
}
