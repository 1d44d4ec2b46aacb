/**
 * Readers accept an unsending or edit only if the gateway got it within two minutes after the message. This device shows the change
 * immediately. If the change reaches the gateway too late, this device undoes it, so that the writer and the readers see the same.
 */
import type { Store } from '../../foundation/app';
import type { ChatMessage } from '../../foundation/records';
import { translate } from '../../foundation/translate';
import { parsePeerControl } from '../../protocol/controlMessage';
import { isGroupMember } from '../../protocol/groups/roles';
import { withinEditWindow, withinRecallWindow } from '../../protocol/messageEnvelope';
import { findGroup } from '../contactList';
import { messagesOf, updateMessages } from '../conversations';
import { withRow } from '../messageOrder';
import { acceptedAtOf, applyMessageEdit, findOwn, sharedIdOf } from '../messageReducers';
import type { StateSaver } from '../stored/stateSaver';
import { changesOf, type MessageOutboxEntry, next } from './entryState';
import { hasCertainlyArrived } from './outgoingRows';
import type { Jobs } from './persistentQueue';
import type { Resending } from './resending';
import { signalOf } from './waitingSignals';

type Entries = Jobs<MessageOutboxEntry>;
type Deps = {
  store: Store;
  services: { stateSaver: Pick<StateSaver, 'reread' | 'saveOrFail' | 'changeMessages'>; toast(text: string): void };
  now(): number;
  update<T>(change: (entries: Entries) => T): Promise<T>;
  resending: Pick<Resending, 'sendRestored'>;
};

/** Finds a message of the user as it is now. `former`: an earlier version of it. */
const findCurrent = (messages: readonly ChatMessage[], former: ChatMessage) =>
  findOwn(messages, sharedIdOf(former), former.senderDid);

/** The fields of a message that an unsending or edit changes. */
function wordsOf({ text, recalled, isEdited, editedAt, editHistory }: ChatMessage): Partial<ChatMessage> {
  return { text, recalled, recalledText: undefined, isEdited, editedAt, editHistory };
}

/** Undoes an unsending or edit of a message. Other changes of the message stay, for example that it was read. */
const withChangeUndone = (message: ChatMessage, former: ChatMessage): ChatMessage => ({
  ...message,
  ...wordsOf(former),
  // Unsending a message also unpins it. If the unsending is undone, the pin comes back.
  pinned: (message.recalled ? former : message).pinned,
});

/** Whether it is certain that no reader has received this unsending or edit. */
const isUnseen = ({ state: { name } }: MessageOutboxEntry) =>
  name === 'written' || name === 'asking' || name === 'late';

export function createLateChanges({ store, services, now, update, resending }: Deps) {
  const messageOf = ({ conversationId }: MessageOutboxEntry, former: ChatMessage) =>
    findCurrent(messagesOf(store.get().conversations, conversationId), former);

  /**
   * Whether the gateway never got the message, and has accepted the unsending in its place. This can only happen in the state "asking", in
   * which the unsending is sent under the envelope id of its message.
   */
  const hasReplacedMessage = ({ state }: MessageOutboxEntry, answeredAt: number): boolean =>
    state.name === 'asking' && answeredAt > state.takenLateAt;

  /** Whether a receipt says that a reader has the message that was edited or unsent. */
  function hasReceipt(entry: MessageOutboxEntry): boolean {
    const former = changesOf(entry)?.former;
    const row = former && messageOf(entry, former);
    const { conversationId: did } = entry;
    return row !== undefined && hasCertainlyArrived(messagesOf(store.get().conversations, did), did, row);
  }

  /**
   * Whether no reader ever got the message that the user has unsent. If there is a receipt, a reader has it, even if the gateway does not
   * know it: gateways forget messages after a day, or when they are restored from a copy.
   */
  const isMessageUnknown = (entry: MessageOutboxEntry, answeredAt: number): boolean =>
    hasReplacedMessage(entry, answeredAt) && !hasReceipt(entry);

  /** Whether this unsending or edit is too late for its readers, if the gateway accepted it at `answeredAt`. */
  function isLate(entry: MessageOutboxEntry, answeredAt: number): boolean {
    const { text, state } = entry;
    const { former, takenAt: firstTakenAt = answeredAt } = changesOf(entry) ?? {};
    // An unsending or edit may have been sent twice, for an old and a new session. Readers accept it if one of the two reached the gateway
    // early enough, so the earlier time counts.
    const takenAt = Math.min(firstTakenAt, answeredAt);
    if (!former || isMessageUnknown(entry, answeredAt)) return false;
    const message = messageOf(entry, former) ?? former;
    // If it is not known when the gateway accepted the message, use the time at which it was first sent. That can be long after it was
    // written.
    const sentAt = message.takenAt ?? Math.max(acceptedAtOf(message), former.leftAt ?? 0);
    const isOpen = parsePeerControl(text)?.kind === 'edit' ? withinEditWindow : withinRecallWindow;
    // If the device's clock was ahead, the message seems to be newer than its unsending or edit. Then both count as equally old. Readers do
    // the same.
    return !isOpen(sentAt, Math.max(state.name === 'asking' ? state.takenLateAt : takenAt, sentAt));
  }

  /** Finds the edits and unsendings in the outbox that change the same message as this one, but were made later. */
  const changesAfter = ({ createdAt }: MessageOutboxEntry, former: ChatMessage, entries: Entries) =>
    Object.values(entries).flatMap((later) => {
      const changes = changesOf(later);
      const isLater = changes && later.createdAt > createdAt && sharedIdOf(changes.former) === sharedIdOf(former);
      return isLater ? [{ id: later.id, changes }] : [];
    });

  /**
   * Whether the message that is edited here was edited or unsent again later, and that change is still in the outbox. Always false for an
   * unsending, because changes after it have no effect.
   */
  async function isChangedAgain(entry: MessageOutboxEntry): Promise<boolean> {
    const former = changesOf(entry)?.former;
    if (!former || parsePeerControl(entry.text)?.kind !== 'edit') return false;
    return update((entries) => changesAfter(entry, former, entries).length > 0);
  }

  /**
   * Called when an edit or unsending reached the gateway early enough for readers to accept it. After an edit: if a later change of the
   * message comes too late, the message returns to the text of this edit. After an unsending: later changes are removed from the outbox,
   * because undoing one of them would show the message again.
   */
  function confirmChange(entry: MessageOutboxEntry, entries: Entries): void {
    const control = parsePeerControl(entry.text);
    const former = changesOf(entry)?.former;
    if (!former || (control?.kind !== 'edit' && control?.kind !== 'recall')) return;
    for (const { id, changes } of changesAfter(entry, former, entries)) {
      if (control.kind === 'recall') delete entries[id];
      else {
        const { newText, editedAt } = control;
        const { senderDid } = changes.former;
        const edited = applyMessageEdit([changes.former], sharedIdOf(former), newText, editedAt, senderDid, editedAt);
        changes.former = edited[0]!;
      }
    }
  }

  /**
   * Notes that this unsending or edit came too late. If later changes of the message are undone too, they restore the version from before
   * this one. Returns true if this change must be undone now, and false if the gateway has to be asked first whether it has the message.
   */
  function markTooLate(entry: MessageOutboxEntry, entries: Entries, takenAt: number, mayAsk = true): boolean {
    const former = changesOf(entry)?.former;
    if (!former) return false;
    // If a reader is known to have the message, don't ask the gateway whether it ever got it. To ask, this device sends the unsending a
    // second time. Readers would accept that one, although it is late, if the gateway doubts its own clock at that moment.
    const isKnown = former.takenAt !== undefined && hasReceipt(entry);
    // Leave out the envelope id of the unsent message. Then the gateway is not asked about the message, and the unsending is undone
    // immediately.
    const late = mayAsk && !isKnown ? entry : ({ ...entry, changes: { former } } as MessageOutboxEntry);
    const marked = next(late, { name: 'too late', at: takenAt });
    if (!marked) return false;
    entries[entry.id] = marked;
    if (marked.state.name !== 'late') return false;
    for (const { changes } of changesAfter(entry, former, entries)) changes.former = former;
    return true;
  }

  function showUndone(entry: MessageOutboxEntry): void {
    const { conversationId, text } = entry;
    const control = parsePeerControl(text);
    const former = changesOf(entry)?.former;
    if (!former) return;
    const isLater = ({ recalled, editedAt = 0 }: ChatMessage) =>
      control?.kind === 'edit' && (recalled || editedAt > (control.editedAt ?? 0));
    // Whether the message still shows the change that has to be undone, and not a newer one.
    const isStillChanged = (message: ChatMessage) =>
      (message.recalled || message.editedAt !== former.editedAt) && !isLater(message);
    const { conversations } = store.get();
    // Whether the message is gone from this device, because the user has left the group or deleted the chat. Its readers still have it.
    const isGone = !messageOf(entry, former);
    store.set('conversations', (all) =>
      updateMessages(all, conversationId, (messages) => {
        const message = findCurrent(messages, former);
        return message && isStillChanged(message)
          ? withRow(messages, messages.indexOf(message), withChangeUndone(message, former))
          : messages;
      }),
    );
    // Tell the user that the change was undone, unless a newer edit or unsending had already replaced it.
    if (store.get().conversations !== conversations || (isGone && control?.kind === 'recall'))
      services.toast(translate(control?.kind === 'edit' ? 'toast.editTooLate' : 'toast.recallTooLate'));
  }

  /**
   * Undoes an unsending or edit that came too late. Removes its outbox entry last. If the page is closed before that, the next page finds
   * the entry and undoes the change.
   */
  async function undo(entry: MessageOutboxEntry): Promise<void> {
    // Read the conversation again, because another tab may have stored the unsending or edit just before it was closed.
    await services.stateSaver.reread([entry.conversationId]);
    // Read the outbox entry again: an earlier edit of the message may also have come too late, which changes the version that has to be
    // restored.
    const latest = (await update((entries) => entries[entry.id])) ?? entry;
    showUndone(latest);
    // Undo the change in the other tabs, too, and remove the mark that says that it is pending. The tab in which the user made the change
    // may not have stored it yet, and would otherwise store it afterwards.
    const former = changesOf(latest)?.former;
    const row = former && messageOf(entry, former);
    if (row) {
      const isUndone = !row.recalled && row.editedAt === former.editedAt;
      const to = { isChangeWaiting: undefined, ...(isUndone && { ...wordsOf(former), pinned: row.pinned }) };
      services.stateSaver.changeMessages([{ did: entry.conversationId, id: row.id, to }]);
    }
    const isStored = await services.stateSaver.saveOrFail().then(
      () => true,
      () => false,
    );
    if (!isStored) return;
    await update((entries) => void delete entries[entry.id]);
    const isRestored = former && signalOf(entry)?.kind === 'recall';
    if (isRestored && entry.sessions && !entry.isGroup) await resending.sendRestored(former, entry.conversationId);
  }

  /**
   * Whether this device can ask the gateway if it has the message that was unsent. It asks by sending the unsending again, and only members
   * can send something to a group.
   */
  function canAskGateway({ isGroup, conversationId }: MessageOutboxEntry): boolean {
    const { groups, myIdentity: me } = store.get();
    return !isGroup || isGroupMember(findGroup(groups, conversationId), me?.did);
  }

  /**
   * Undoes an unsending or edit before it is sent, if it is too late by now and readers would ignore it. Returns true if it was undone
   * and must not be sent.
   */
  async function undoOverdue(entry: MessageOutboxEntry): Promise<boolean> {
    const changes = changesOf(entry);
    if (!changes || !isUnseen(entry)) return false;
    if (entry.state.name !== 'late') {
      if (canAskGateway(entry) && (changes.envelopeId || entry.state.name === 'asking')) return false;
      if (!isLate({ ...entry, state: { name: 'written' } }, now())) return false;
    }
    const overdue = await update((entries) => {
      const stored = entries[entry.id];
      const former = stored && changesOf(stored)?.former;
      if (!former || !isUnseen(stored)) return undefined;
      if (stored.state.name === 'late') return stored;
      // The message itself was not sent yet, so its unsending or edit cannot be too late: the gateway will get it right after the message.
      if (entries[former.id]) return undefined;
      return markTooLate(stored, entries, now(), false) && entries[entry.id];
    });
    if (overdue) await undo(overdue);
    return Boolean(overdue);
  }

  return {
    hasReplacedMessage,
    isMessageUnknown,
    isLate,
    isChangedAgain,
    confirmChange,
    markTooLate,
    undo,
    undoOverdue,
  };
}

export type LateChanges = ReturnType<typeof createLateChanges>;
