/**
 * What the user can do with existing messages. Every action changes the messages on this device immediately. Reactions, edits and
 * unsendings are then sent to the other people as signals, and forwards as new messages. Pins and deletions stay on this device.
 */

import { Haptics } from '../../device/haptics';
import type { Services, Store } from '../../foundation/app';
import { laterThan } from '../../foundation/clock';
import { whyActionsAreRefused } from '../../foundation/departure';
import { includesDid, isAgentDid, normalizeDid, sameDid } from '../../foundation/did';
import { givenName } from '../../foundation/displayNames';
import type { ChatMessage, Contact, Did, Identity, MessageId } from '../../foundation/records';
import { openSheet } from '../../foundation/sheets';
import type { TextKey } from '../../foundation/texts/catalogs';
import { translate } from '../../foundation/translate';
import { findContact } from '../../messaging/contactList';
import { applyControl, type SignalTarget } from '../../messaging/controlKinds';
import { readOnlyReasonOf } from '../../messaging/conversationKind';
import { messagesOf, updateMessages } from '../../messaging/conversations';
import { canBeNamed, findMessage, type MessageName, sharedIdOf } from '../../messaging/messageReducers';
import { canForward, isAnswerToGroup, isEditInTime, isRecallInTime } from '../../messaging/messageRules';
import { quoteOf } from '../../messaging/quoteOf';
import { reactionSignal } from '../../messaging/reactionSignal';
import { selectNamed } from '../../messaging/selectNamed';
import { isConnected } from '../../messaging/session';
import { endEdit, keepComposer, setComposer } from '../../messaging/stored/drafts';
import { encodeEditControl, encodeRecallControl, type PeerControl } from '../../protocol/controlMessage';
import { messageContent } from '../../protocol/messageContent';

/** The reactions that a message's menu offers. A double tap on a message sends the first of them. */
export const QUICK_REACTIONS = ['👍', '❤️', '😂', '😮', '😢', '🙏'] as const;
const REACTION_ANIMATION_MS = 320;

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

/** The emoji with which the user has reacted to a message; empty if there is none. */
export const reactionOf = ({ reactions }: ChatMessage, me: Did): string =>
  reactions?.find(({ dids }) => includesDid(dids, me))?.emoji ?? '';

export function createMessageActions(deps: Deps) {
  const { store, services, now, nextFrame = (then) => requestAnimationFrame(then) } = deps;
  const toast = (key: TextKey) => services.toast(translate(key));

  /**
   * If the disk is full, a message that waits in the outbox cannot be changed there. The result false means that the message is sent as it
   * is, and a signal with the change follows it.
   */
  const notStored = () => false;

  /**
   * Returns the user and the contact with whom this conversation is. Returns null if the conversation is with the assistant, or with
   * somebody who is not in the list of contacts.
   */
  function conversation(did: Did): { me: Identity; thread: Contact } | null {
    const { myIdentity: me, contacts } = store.get();
    const thread = findContact(contacts, did);
    return me && thread && !thread.isAi ? { me, thread } : null;
  }

  /**
   * Finds the conversation in which the user wants to react to, edit or unsend a message. If nothing can be sent at the moment, tells the
   * user why and returns null.
   */
  function openFor(did: Did): ReturnType<typeof conversation> {
    const open = conversation(did);
    const why = open && whyActionsAreRefused();
    if (why) services.messageSender.refuse(did, translate(why));
    return why ? null : open;
  }

  /** Whether the user can no longer write in this conversation. Reactions and replies would then not reach anybody. */
  function isClosed(did: Did): boolean {
    const thread = findContact(store.get().contacts, did);
    return thread !== undefined && readOnlyReasonOf(store.get(), thread) !== null;
  }

  /** Applies a signal that the user sends, such as an edit, to the messages on this device. */
  const applyOwn = (threadDid: Did, actorDid: Did, control: PeerControl) =>
    applyControl(control, { threadDid, actorDid, isSelf: true, rowId: 0 }, { store, services });

  /**
   * Finds a message that the user changes. Another tab may have edited it a moment ago, so this reads what is stored: if the user's change
   * comes too late, the message has to return to the text that other people see.
   */
  async function findLatest(did: Did, msgId: MessageId): Promise<ChatMessage | undefined> {
    await services.stateSaver.reread([did]);
    return messagesOf(store.get().conversations, did).find(({ id }) => id === msgId);
  }

  const isUnsent = (did: Did, msgId: MessageId) =>
    messagesOf(store.get().conversations, did).some(({ id, recalled }) => id === msgId && recalled);

  /**
   * Removes the mark "edited" from a message that was edited before it was sent, because nobody has seen its former text. `editedAt` stays,
   * because tabs compare it to find the latest version.
   */
  const forgetEdits = (did: Did, msgId: MessageId) =>
    store.set('conversations', (all) =>
      updateMessages(all, did, (messages) =>
        messages.map((message) =>
          message.id === msgId ? { ...message, isEdited: undefined, editHistory: undefined } : message,
        ),
      ),
    );

  /** Shows an error in the conversation if it is open, and otherwise as a toast, so that the user sees the error in any case. */
  function showError(did: Did, key: TextKey) {
    if (sameDid(store.get().activeContactDid, did)) store.set('sendError', translate(key));
    else toast(key);
  }

  /**
   * Opens a conversation before the user edits or answers one of its messages. They may have chosen that in a sheet of this conversation,
   * and have left the conversation while the sheet was open.
   */
  function ensureThreadOpen(did: Did) {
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
    const chosenAt = laterThan(message.reactedAt?.[normalizeDid(open.me.did)]);
    applyOwn(did, open.me.did, { kind: 'react', msgId: sharedId, author: message.senderDid, emoji: mine, chosenAt });
    const signal = reactionSignal(open.thread.did, message, mine, open.me.did, chosenAt);
    if (signal) await services.sendControl(open.thread.did, signal);
  }

  /**
   * Forwards messages to another conversation, one after another, so that they keep their order. The conversation that is open stays open.
   */
  async function handleForwardTo(targetDid: Did, messages: readonly ChatMessage[]): Promise<void> {
    const { activeContactDid: from, myIdentity: me } = store.get();
    if (!me) return;
    if (!conversation(targetDid)) return showError(from, 'sendErr.forwardBad');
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
      // `messageSender` has refused this message and told the user why. It would refuse the remaining messages for the same reason, so stop
      // here.
      if (outcome === 'refused') return;
      hasFailed ||= outcome === 'failed';
    }
    if (hasFailed)
      showError(from, isConnected(store.get(), services.session) ? 'sendErr.forwardFail' : 'sendErr.forwardOffline');
    else if (late) services.toast(translate('multiSelect.stillUploading', { n: late }));
    else if (sendable.length) toast(sendable.length > 1 ? 'toast.batchForwardDone' : 'toast.forwarded');
  }

  return {
    /** Sets the user's reaction to a message. If the user has already reacted with this emoji, removes that reaction. */
    sendReaction,

    /** Called after a double tap on a message: sets or removes the user's reaction, with a short animation of the message's bubble. */
    quickReactOnBubble(message: ChatMessage, bubble?: HTMLElement): void {
      const { activeContactDid: did } = store.get();
      if (message.isSystem || message.recalled || isAgentDid(message.senderDid)) return;
      if (!conversation(did) || isClosed(did)) return;
      Haptics.light();
      if (!matchMedia('(prefers-reduced-motion: reduce)').matches)
        bubble?.animate({ transform: ['scale(1)', 'scale(1.04)', 'scale(0.98)', 'scale(1)'] }, REACTION_ANIMATION_MS);
      void sendReaction(did, message.id, QUICK_REACTIONS[0]);
    },

    openMessageMenu(message: ChatMessage, did: Did = store.get().activeContactDid): void {
      openSheet(store, 'messageMenu', { did, message });
    },

    beginReplyToMsg(message: ChatMessage, did: Did = store.get().activeContactDid): void {
      if (message.isSystem || message.recalled || !did || isClosed(did)) return;
      ensureThreadOpen(did);
      // A reply is a new message. So if the user was editing a message, that edit ends here.
      endEdit(store, 'keep');
      // The composer names the quoted message by its author and the id that the author gave it. If another message has the same ones, name
      // the message by its id on this device instead.
      const isNamed = canBeNamed(messagesOf(store.get().conversations, did), message);
      const name = { msgId: isNamed ? sharedIdOf(message) : message.id, author: message.senderDid };
      setComposer(store, { ...store.get().composer, replyTo: name });
    },

    /**
     * Puts the text of a sent message into the composer, so that the user can edit it. What the user was writing there is kept as a draft.
     */
    beginEdit(message: ChatMessage, did: Did = store.get().activeContactDid): void {
      ensureThreadOpen(did);
      if (store.get().composer.editing?.id === message.id) return;
      endEdit(store, 'keep');
      keepComposer(store);
      const { composer } = store.get();
      setComposer(store, { did: composer.did, text: messageContent(message).body, replyTo: null, editing: message });
    },

    /**
     * Unsends a message. If the message is still in the outbox, it is removed from there, and nobody ever receives it. Otherwise, a signal
     * tells other people's apps to remove it.
     */
    async sendRecall(did: Did, { id }: Pick<ChatMessage, 'id'>): Promise<void> {
      const open = openFor(did);
      const message = await findLatest(did, id);
      if (!open || !message || message.isSystem || message.recalled) return;
      const { me, thread } = open;
      if (!message.isSelf && !isAnswerToGroup(message, thread)) return;
      if (thread.groupClosed || thread.removedFromGroup) return toast('toast.recallGroupDenied');
      // If the upload of a file ends meanwhile, the message may get a new id.
      const sharedId = () =>
        sharedIdOf(messagesOf(store.get().conversations, did).find((one) => one.id === id) ?? message);

      // A message can only be unsent for a limited time. After that, other people's apps ignore the signal, so only a message that is still
      // in the outbox can be unsent.
      const isLate = !isRecallInTime(message, now());
      const madeAt = now();
      const signal = () => encodeRecallControl(sharedId(), madeAt);
      // On this device, the sender of an assistant's answer is the assistant. For the other members of the group, the sender is the user
      // who asked.
      const show = () =>
        applyOwn(did, message.isSelf ? me.did : message.senderDid, { kind: 'recall', msgId: sharedId() });
      const neverLeft = await services.messageOutbox.unsend(message.id, signal, show).catch(notStored);
      // The user may have unsent the message twice, and the first unsending has just removed it from the outbox. A second one would bring the
      // message back if it came too late.
      if (!neverLeft && isUnsent(did, message.id)) return;
      if (isLate && !neverLeft) return toast('toast.recallTooOld');
      if (!neverLeft) show();
      const outcome = neverLeft ? 'sent' : (await services.sendControl(thread.did, signal(), message)).outcome;
      // The outcome "failed" means that the time limit for unsending passed before the signal could be sent. The user has already been told
      // so.
      if (outcome !== 'failed') toast(outcome === 'sent' ? 'toast.recalled' : 'toast.recallWaits');
    },

    async sendEdit(did: Did, msgId: MessageId, text: string): Promise<void> {
      const open = openFor(did);
      const message = await findLatest(did, msgId);
      if (!open || !message) return;
      const { me, thread } = open;
      const sharedId = sharedIdOf(message);
      const newText = text.trim();
      if (!newText) return toast('toast.editEmpty');
      if (newText === messageContent(message).body) return;
      if (!isEditInTime(message, now())) return toast('toast.editTooOld');
      if (thread.groupClosed || thread.removedFromGroup) return toast('toast.recallGroupDenied');

      // Other people's apps keep the edit with the latest time. So this edit needs a later time than the previous one, even if the device's
      // clock was set back meanwhile.
      const editedAt = Math.max(now(), (message.editedAt ?? 0) + 1);
      const neverLeft = await services.messageOutbox.rewrite(message.id, newText, editedAt).catch(notStored);
      // The user may have unsent the message meanwhile. Nobody may get its new text then.
      if (isUnsent(did, message.id)) return;
      // Change the message here at the same moment in which the signal for the other people is created. If the page closed between the two,
      // only this device would have the edit.
      applyOwn(did, me.did, { kind: 'edit', msgId: sharedId, newText, editedAt });
      if (neverLeft) forgetEdits(did, message.id);
      const control = encodeEditControl(sharedId, newText, editedAt);
      const outcome = neverLeft ? 'sent' : (await services.sendControl(thread.did, control, message)).outcome;
      if (outcome !== 'failed') toast(outcome === 'sent' ? 'toast.edited' : 'toast.editWaits');
    },

    /** The part of a message that is sent as a quote with a reply. */
    quote: (did: Did, name: Required<MessageName>) => quoteOf(store.get(), did, name, 'told'),

    handleForwardTo,

    /** Deletes messages on this device only. If one of them still waits in the outbox, it is never sent. */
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

    /** Pins or unpins a message. Only one message of a conversation can be pinned. */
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

    /**
     * Scrolls the open conversation to a message. The message is given by its id on this device, or by its author and the id that the
     * author gave it.
     */
    async jumpToMessage(message: MessageId | MessageName): Promise<void> {
      const { activeContactDid: did } = store.get();
      const find = () => {
        const messages = messagesOf(store.get().conversations, did);
        return typeof message === 'number' ? messages.find(({ id }) => id === message) : findMessage(messages, message);
      };
      // If the message to jump to is missing, another tab may have stored it a moment ago. `save` also loads what other tabs have stored.
      if (!find()) await services.stateSaver.save();
      const found = find();
      if (!sameDid(store.get().activeContactDid, did)) return;
      if (!found) return toast('sendErr.originalMissing');
      Haptics.light();
      // Clear the target of the previous jump first. Otherwise a second jump to the same message would not highlight it again.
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
