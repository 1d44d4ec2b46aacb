/**
 * What the user does to messages that exist. It shows here at once; reactions, unsending and edits then travel to the others,
 * a forward goes the way of every new message, pins and deletions stay on this device.
 */

import { Haptics } from '../../device/haptics';
import type { Services, Store } from '../../foundation/app';
import { whyNothingLeaves } from '../../foundation/departure';
import { includesDid, isAgentDid, sameDid } from '../../foundation/did';
import { givenName } from '../../foundation/displayNames';
import type { ChatMessage, Contact, Did, Identity, MessageId } from '../../foundation/records';
import { openSheet } from '../../foundation/sheets';
import type { TextKey } from '../../foundation/texts/catalogs';
import { translate } from '../../foundation/translate';
import { findContact } from '../../messaging/contactList';
import { applyControl, type SignalTarget } from '../../messaging/controlKinds';
import { closureOf } from '../../messaging/conversationKind';
import { messagesOf, updateMessages } from '../../messaging/conversations';
import { canBeNamed, findMessage, type MessageName, sharedIdOf } from '../../messaging/messageReducers';
import { canForward, isAnswerToGroup, isEditInTime, isRecallInTime } from '../../messaging/messageRules';
import { quoteOf } from '../../messaging/quoteOf';
import { reactionWord } from '../../messaging/reactionWord';
import { selectNamed } from '../../messaging/selectNamed';
import { isConnected } from '../../messaging/session';
import { endEdit, keepComposer, setComposer } from '../../messaging/stored/drafts';
import { encodeEditControl, encodeRecallControl, type PeerControl } from '../../protocol/controlMessage';
import { messageContent } from '../../protocol/messageContent';

/** The first is the one of a double tap. */
export const QUICK_REACTIONS = ['👍', '❤️', '😂', '😮', '😢', '🙏'] as const;
const POP_MS = 320;

type Deps = {
  store: Store;
  services: Pick<Services, 'messageSender' | 'messageOutbox' | 'sendControl' | 'stateSaver'> &
    SignalTarget['services'] & {
      session: { gateway: { isReady(): boolean } } | null;
      threads: { openThread(did: Did): void };
      toast(text: string): void;
    };
  now(): number;
  nextFrame?(then: () => void): void;
};

/** The user's own reaction to a message. */
export const reactionOf = ({ reactions }: ChatMessage, me: Did): string =>
  reactions?.find(({ dids }) => includesDid(dids, me))?.emoji ?? '';

export function createMessageActions(deps: Deps) {
  const { store, services, now, nextFrame = (then) => requestAnimationFrame(then) } = deps;
  const toast = (key: TextKey) => services.toast(translate(key));

  /** The disk is full: what waits there leaves as it is, and the change follows. */
  const notStored = () => false;

  /** Null for the assistant and for whoever is no longer in the list. */
  function conversation(did: Did): { me: Identity; thread: Contact } | null {
    const { myIdentity: me, contacts } = store.get();
    const thread = findContact(contacts, did);
    return me && thread && !thread.isAi ? { me, thread } : null;
  }

  /** The same for what the others are told. Null, with the reason shown, where nobody would hear of it. */
  function openFor(did: Did): ReturnType<typeof conversation> {
    const open = conversation(did);
    const why = open && whyNothingLeaves();
    if (why) services.messageSender.refuse(did, translate(why));
    return why ? null : open;
  }

  /** Nobody would hear of a reaction there, nor of an answer. */
  function isClosed(did: Did): boolean {
    const thread = findContact(store.get().contacts, did);
    return thread !== undefined && closureOf(store.get(), thread) !== null;
  }

  /** What the others are told takes effect here at once. */
  const applyOwn = (threadDid: Did, actorDid: Did, control: PeerControl) =>
    applyControl(control, { threadDid, actorDid, isSelf: true, rowId: 0 }, { store, services });

  /**
   * Forgets the edits of a message that nobody has seen with its former text. The time stays, by which tabs know the
   * later words.
   */
  const forgetEdits = (did: Did, msgId: MessageId) =>
    store.set('conversations', (all) =>
      updateMessages(all, did, (messages) =>
        messages.map((message) =>
          message.id === msgId ? { ...message, isEdited: undefined, editHistory: undefined } : message,
        ),
      ),
    );

  /** The thread's error line while it is open, else a toast: a refusal is always seen. */
  function complain(did: Did, key: TextKey) {
    if (sameDid(store.get().activeContactDid, did)) store.set('sendError', translate(key));
    else toast(key);
  }

  /** A sheet may outlast its thread: what it starts belongs where it was opened. */
  function bringUp(did: Did) {
    const { inThread, activeContactDid } = store.get();
    if (!inThread || !sameDid(activeContactDid, did)) services.threads.openThread(did);
  }

  async function sendReaction(did: Did, msgId: MessageId, emoji: string): Promise<void> {
    if (isClosed(did)) return;
    const open = openFor(did);
    const messages = messagesOf(store.get().conversations, did);
    const message = messages.find(({ id }) => id === msgId);
    if (!open || !message || message.recalled || !canBeNamed(messages, message)) return;
    const mine = reactionOf(message, open.me.did) === emoji ? '' : emoji;
    const sharedId = sharedIdOf(message);
    applyOwn(did, open.me.did, { kind: 'react', msgId: sharedId, author: message.senderDid, emoji: mine });
    const word = reactionWord(open.thread.did, message, mine, open.me.did);
    if (word) await services.sendControl(open.thread.did, word);
  }

  /** One after another, so that they keep their order. The thread on screen stays the same. */
  async function handleForwardTo(targetDid: Did, messages: readonly ChatMessage[]): Promise<void> {
    const { activeContactDid: from, myIdentity: me } = store.get();
    if (!me) return;
    if (!conversation(targetDid)) return complain(from, 'sendErr.forwardBad');
    store.set('sendError', null);
    const sendable = messages.filter(canForward);
    const late = messages.filter((message) => messageContent(message).pendingMedia).length;
    let hasFailed = false;
    for (const message of sendable) {
      const outcome = await services.messageSender.send(targetDid, {
        body: messageContent(message).body,
        forward: { senderName: givenName(message.senderDid, selectNamed(store.get()), me) },
        waits: false,
      });
      // The sender has said why, and the reason holds for the others, too.
      if (outcome === 'refused') return;
      hasFailed ||= outcome === 'failed';
    }
    if (hasFailed)
      complain(from, isConnected(store.get(), services.session) ? 'sendErr.forwardFail' : 'sendErr.forwardOffline');
    else if (late) services.toast(translate('multiSelect.stillUploading', { n: late }));
    else if (sendable.length) toast(sendable.length > 1 ? 'toast.batchForwardDone' : 'toast.forwarded');
  }

  return {
    /** The emoji that is already the user's own is taken back. */
    sendReaction,

    /** The reaction of a double tap. The bubble gets its short animation. */
    quickReactOnBubble(message: ChatMessage, bubble?: HTMLElement): void {
      const { activeContactDid: did } = store.get();
      if (message.isSystem || message.recalled || isAgentDid(message.senderDid)) return;
      if (!conversation(did) || isClosed(did)) return;
      Haptics.light();
      if (!matchMedia('(prefers-reduced-motion: reduce)').matches)
        bubble?.animate({ transform: ['scale(1)', 'scale(1.04)', 'scale(0.98)', 'scale(1)'] }, POP_MS);
      void sendReaction(did, message.id, QUICK_REACTIONS[0]);
    },

    openMessageMenu(message: ChatMessage, did: Did = store.get().activeContactDid): void {
      openSheet(store, 'messageMenu', { did, message });
    },

    beginReplyToMsg(message: ChatMessage, did: Did = store.get().activeContactDid): void {
      if (message.isSystem || message.recalled || !did || isClosed(did)) return;
      bringUp(did);
      // An answer is a new message.
      endEdit(store, 'keep');
      // Under an id that stands for another message nobody would see what is answered.
      const isNamed = canBeNamed(messagesOf(store.get().conversations, did), message);
      const name = { msgId: isNamed ? sharedIdOf(message) : message.id, author: message.senderDid };
      setComposer(store, { ...store.get().composer, replyTo: name });
    },

    /** Puts the message's text into the composer. What was being written waits as a draft. */
    beginEdit(message: ChatMessage, did: Did = store.get().activeContactDid): void {
      bringUp(did);
      if (store.get().composer.editing?.id === message.id) return;
      endEdit(store, 'keep');
      keepComposer(store);
      const { composer } = store.get();
      setComposer(store, { did: composer.did, text: messageContent(message).body, replyTo: null, editing: message });
    },

    /** What never left is taken back and needs no word; else the others are asked to forget it. */
    async sendRecall(did: Did, message: ChatMessage): Promise<void> {
      const open = openFor(did);
      if (!open || message.isSystem || message.recalled) return;
      const { me, thread } = open;
      if (!message.isSelf && !isAnswerToGroup(message, thread)) return;
      const sharedId = sharedIdOf(message);
      if (thread.groupClosed || thread.removedFromGroup) return toast('toast.recallGroupDenied');

      // The others no longer forget it then, so it goes on unless nobody has it yet.
      const isLate = !isRecallInTime(message, now());
      const word = encodeRecallControl(sharedId, now());
      // Here an answer bears the assistant's name, and the user's own everywhere else.
      const show = () =>
        applyOwn(did, message.isSelf ? me.did : message.senderDid, { kind: 'recall', msgId: sharedId });
      const neverLeft = await services.messageOutbox.unsend(message.id, word, show).catch(notStored);
      if (isLate && !neverLeft) return toast('toast.recallTooOld');
      if (!neverLeft) show();
      const outcome = neverLeft ? 'sent' : (await services.sendControl(thread.did, word, message)).outcome;
      // It came too late, and the user has been told so.
      if (outcome !== 'failed') toast(outcome === 'sent' ? 'toast.recalled' : 'toast.recallWaits');
    },

    async sendEdit(did: Did, msgId: MessageId, text: string): Promise<void> {
      const open = openFor(did);
      const message = messagesOf(store.get().conversations, did).find(({ id }) => id === msgId);
      if (!open || !message) return;
      const { me, thread } = open;
      const sharedId = sharedIdOf(message);
      const newText = text.trim();
      if (!newText) return toast('toast.editEmpty');
      if (newText === messageContent(message).body) return;
      if (!isEditInTime(message, now())) return toast('toast.editTooOld');
      if (thread.groupClosed || thread.removedFromGroup) return toast('toast.recallGroupDenied');

      // By a clock that was set back it would be the earlier word.
      const editedAt = Math.max(now(), (message.editedAt ?? 0) + 1);
      const neverLeft = await services.messageOutbox.rewrite(message.id, newText, editedAt).catch(notStored);
      // In one step with what tells the others: if the page ended in between, it would hold on this side alone.
      applyOwn(did, me.did, { kind: 'edit', msgId: sharedId, newText, editedAt });
      if (neverLeft) forgetEdits(did, message.id);
      const control = encodeEditControl(sharedId, newText, editedAt);
      const outcome = neverLeft ? 'sent' : (await services.sendControl(thread.did, control, message)).outcome;
      if (outcome !== 'failed') toast(outcome === 'sent' ? 'toast.edited' : 'toast.editWaits');
    },

    /** As an answer names it. */
    quote: (did: Did, name: Required<MessageName>) => quoteOf(store.get(), did, name, 'told'),

    handleForwardTo,

    /** On this device only. What has not left yet never will. */
    batchDeleteMessages(did: Did, msgIds: Iterable<MessageId>): void {
      const ids = new Set(msgIds);
      if (!ids.size) return;
      const gone = messagesOf(store.get().conversations, did).filter(({ id }) => ids.has(id));
      const { messageOutbox, stateSaver } = services;
      for (const { id, status } of gone)
        if (status === 'sending' || status === 'failed')
          stateSaver
            .storeFirst(() => messageOutbox.takeBack(id))
            .catch((error) => console.warn('[MessageActions] a deleted message is not taken back yet', error));
      void services.stateSaver.deleteMessages(did, [...ids]);
      toast('toast.batchDeleted');
    },

    /** One message of a conversation at most. */
    togglePinMessage(did: Did, msgId: MessageId): void {
      store.set('conversations', (all) =>
        updateMessages(all, did, (messages) =>
          messages.map((message) => {
            const isPinned = message.id === msgId && !message.pinned;
            return Boolean(message.pinned) === isPinned ? message : { ...message, pinned: isPinned };
          }),
        ),
      );
      Haptics.light();
    },

    /** Scrolls the open thread to a message, by its own id or as somebody named it. */
    async jumpToMessage(message: MessageId | MessageName): Promise<void> {
      const { activeContactDid: did } = store.get();
      const find = () => {
        const messages = messagesOf(store.get().conversations, did);
        return typeof message === 'number' ? messages.find(({ id }) => id === message) : findMessage(messages, message);
      };
      // Another tab may just have written it.
      if (!find()) await services.stateSaver.save();
      const found = find();
      if (!sameDid(store.get().activeContactDid, did)) return;
      if (!found) return toast('sendErr.originalMissing');
      Haptics.light();
      // Out and in again, so that a second jump to the same message shows, too.
      store.set('focusMsgId', null);
      nextFrame(() => {
        if (sameDid(store.get().activeContactDid, did)) store.set('focusMsgId', found.id);
      });
    },
  };
}

export type MessageActions = ReturnType<typeof createMessageActions>;

declare module '../../foundation/app' {
  interface Services {
    messageActions: MessageActions;
  }
}
