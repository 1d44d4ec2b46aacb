/**
 * Readers accept an unsending or edit only for two minutes after the message. This device shows the change at once, and undoes it if the
 * gateway got it too late or has no room for it, so that both sides show the same.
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

/** The present version of the user's message. */
const findCurrent = (messages: readonly ChatMessage[], former: ChatMessage) =>
  findOwn(messages, sharedIdOf(former), former.senderDid);

/** Undoes an unsending or edit. Other news of the message stays, such as that it was read. */
const withChangeUndone = (message: ChatMessage, former: ChatMessage): ChatMessage => {
  const { text, recalled, isEdited, editedAt, editHistory } = former;
  // Unsending a message also unpins it. If the unsending is undone, the pin comes back.
  const { pinned } = message.recalled ? former : message;
  const words = { text, recalled, recalledText: undefined, isEdited, editedAt, editHistory };
  return { ...message, ...words, pinned };
};

/** Whether no reader knows of this unsending or edit yet. */
const isUnseen = ({ state: { name } }: MessageOutboxEntry) =>
  name === 'written' || name === 'asking' || name === 'late';

export function createLateChanges({ store, services, now, update, resending }: Deps) {
  const messageOf = ({ conversationId }: MessageOutboxEntry, former: ChatMessage) =>
    findCurrent(messagesOf(store.get().conversations, conversationId), former);

  /** Whether the gateway did not know the unsent message, and accepted its unsending under the same envelope id. */
  const hasReplacedMessage = ({ state }: MessageOutboxEntry, answeredAt: number): boolean =>
    state.name === 'asking' && answeredAt > state.takenLateAt;

  /**
   * Whether no reader ever got the unsent message. A receipt proves that one did, even if the gateway has forgotten the message after a day
   * or a restore.
   */
  function isMessageUnknown(entry: MessageOutboxEntry, answeredAt: number): boolean {
    const former = changesOf(entry)?.former;
    const row = former && messageOf(entry, former);
    const status = row?.reported ?? row?.status;
    return hasReplacedMessage(entry, answeredAt) && status !== 'delivered' && status !== 'read';
  }

  /** Whether readers ignore this unsending or edit as too late, if the gateway accepted it at `answeredAt`. */
  function isLate(entry: MessageOutboxEntry, answeredAt: number): boolean {
    const { text, state } = entry;
    const { former, takenAt: firstTakenAt = answeredAt } = changesOf(entry) ?? {};
    // Readers accept the change if any copy of it came in time, or while the gateway doubted its clock.
    const takenAt = Math.min(firstTakenAt, answeredAt);
    if (!former || isMessageUnknown(entry, answeredAt)) return false;
    const message = messageOf(entry, former) ?? former;
    // Without an answer, the gateway may have the message since it was first sent, which can be long after it was written.
    const sentAt = message.takenAt ?? Math.max(acceptedAtOf(message), former.leftAt ?? 0);
    const isOpen = parsePeerControl(text)?.kind === 'edit' ? withinEditWindow : withinRecallWindow;
    // Readers compare in the same way, because a message id may be a little ahead of the gateway's clock.
    return !isOpen(sentAt, Math.max(state.name === 'asking' ? state.takenLateAt : takenAt, sentAt));
  }

  /** Later edits and unsendings of the same message. */
  const changesAfter = ({ createdAt }: MessageOutboxEntry, former: ChatMessage, entries: Entries) =>
    Object.values(entries).flatMap((later) => {
      const changes = changesOf(later);
      const isLater = changes && later.createdAt > createdAt && sharedIdOf(changes.former) === sharedIdOf(former);
      return isLater ? [{ id: later.id, changes }] : [];
    });

  /** Whether another change of the message waits behind this edit. After an unsending, other changes have no effect. */
  async function isChangedAgain(entry: MessageOutboxEntry): Promise<boolean> {
    const former = changesOf(entry)?.former;
    if (!former || parsePeerControl(entry.text)?.kind !== 'edit') return false;
    return update((entries) => changesAfter(entry, former, entries).length > 0);
  }

  /**
   * Readers accept this change. If a later edit comes too late, the message goes back to this one, even if the later edit was made in a tab
   * that did not know it yet. Changes after an unsending are removed, because undoing one of them would show the message again.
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
   * Notes that this change came too late. Later changes of the message then go back to the same version. Returns true if the change must be
   * undone now.
   */
  function markTooLate(entry: MessageOutboxEntry, entries: Entries, takenAt: number): boolean {
    const former = changesOf(entry)?.former;
    const marked = next(entry, { name: 'too late', at: takenAt });
    if (!former || !marked) return false;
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
    // Whether the message still shows the change that came too late, or earlier edits: the change removed these from the outbox, so nobody
    // has them.
    const isStillChanged = (message: ChatMessage) =>
      (message.recalled || message.editedAt !== former.editedAt) && !isLater(message);
    const { conversations } = store.get();
    // Readers still have a message if the user has left the group or deleted the chat.
    const isGone = !messageOf(entry, former);
    store.set('conversations', (all) =>
      updateMessages(all, conversationId, (messages) => {
        const message = findCurrent(messages, former);
        return message && isStillChanged(message)
          ? withRow(messages, messages.indexOf(message), withChangeUndone(message, former))
          : messages;
      }),
    );
    // If a newer edit or unsending has replaced this change, nothing is undone, so there is nothing to report.
    if (store.get().conversations !== conversations || (isGone && control?.kind === 'recall'))
      services.toast(translate(control?.kind === 'edit' ? 'toast.editTooLate' : 'toast.recallTooLate'));
  }

  /**
   * Undoes an unsending or edit that came too late. Removes its outbox entry last, so that the next page repeats this if the page closes.
   */
  async function undo(entry: MessageOutboxEntry): Promise<void> {
    // Another tab may have stored the unsending or edit just before it was closed.
    await services.stateSaver.reread([entry.conversationId]);
    // Read the entry again: an earlier edit of the message may have just been refused, and changed the version to go back to.
    showUndone((await update((entries) => entries[entry.id])) ?? entry);
    // Other tabs may show the unsending or edit as pending.
    const former = changesOf(entry)?.former;
    if (former)
      services.stateSaver.changeMessages([
        { did: entry.conversationId, id: former.id, to: { isChangeWaiting: undefined } },
      ]);
    const isStored = await services.stateSaver.saveOrFail().then(
      () => true,
      () => false,
    );
    if (!isStored) return;
    await update((entries) => void delete entries[entry.id]);
    const isRestored = former && signalOf(entry)?.kind === 'recall';
    if (isRestored && entry.sessions && !entry.isGroup) await resending.sendRestored(former, entry.conversationId);
  }

  /** Whether the gateway can be asked for the message that this change unsends. Former members cannot send to a group. */
  function canAskGateway({ isGroup, conversationId }: MessageOutboxEntry): boolean {
    const { groups, myIdentity: me } = store.get();
    return !isGroup || isGroupMember(findGroup(groups, conversationId), me?.did);
  }

  /**
   * Undoes a change that no reader has and that all of them would ignore by now. Returns true if it was undone: then it must not be sent.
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
      // The message itself still waits. The gateway will get its unsending or edit right after it, and so in time.
      if (entries[former.id]) return undefined;
      // Without an envelope id, the unsending is undone at once, instead of asking the gateway for the message.
      const withoutEnvelope = { ...stored, changes: { former } } as MessageOutboxEntry;
      return markTooLate(withoutEnvelope, entries, now()) && entries[entry.id];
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
