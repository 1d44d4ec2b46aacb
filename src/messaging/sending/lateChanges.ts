/**
 * Readers take it for a while only that a message is unsent or says something else. Here it takes effect at once, and is undone if
 * the gateway had it too late or has no room for it: both sides show the same again.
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
import { applyMessageEdit, findOwn, sentAtOf, sharedIdOf } from '../messageReducers';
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

/** The user's message as it is now. */
const findNow = (messages: readonly ChatMessage[], former: ChatMessage) =>
  findOwn(messages, sharedIdOf(former), former.senderDid);

/** What else has become of the message since, such as that it was read, stays. */
const asBefore = (message: ChatMessage, former: ChatMessage): ChatMessage => {
  const { text, recalled, isEdited, editedAt, editHistory } = former;
  // Only an unsending takes this away.
  const { pinned } = message.recalled ? former : message;
  const words = { text, recalled, recalledText: undefined, isEdited, editedAt, editHistory };
  return { ...message, ...words, pinned };
};

/** Nobody else has heard of it. */
const isHere = ({ state: { name } }: MessageOutboxEntry) => name === 'written' || name === 'asking' || name === 'late';

export function createLateChanges({ store, services, now, update, resending }: Deps) {
  const messageOf = ({ conversationId }: MessageOutboxEntry, former: ChatMessage) =>
    findNow(messagesOf(store.get().conversations, conversationId), former);

  /** Whether the gateway has just taken it in the place of a text that it does not know. */
  const hasTakenPlace = ({ state }: MessageOutboxEntry, answeredAt: number): boolean =>
    state.name === 'asking' && answeredAt > state.takenLateAt;

  /** Whether nobody ever got that text. A gateway forgets after a day, or when it is restored: its reader may have said that they have it. */
  function isTextUnknown(entry: MessageOutboxEntry, answeredAt: number): boolean {
    const former = changesOf(entry)?.former;
    const row = former && messageOf(entry, former);
    const status = row?.reported ?? row?.status;
    return hasTakenPlace(entry, answeredAt) && status !== 'delivered' && status !== 'read';
  }

  /** Whether readers refuse it if the gateway names that time. */
  function isLate(entry: MessageOutboxEntry, answeredAt: number): boolean {
    const { text, state } = entry;
    const { former, takenAt: firstTakenAt = answeredAt } = changesOf(entry) ?? {};
    // It may leave once more when the gateway doubts its time, and then its readers take it after all.
    const takenAt = Math.min(firstTakenAt, answeredAt);
    if (!former || isTextUnknown(entry, answeredAt)) return false;
    const message = messageOf(entry, former) ?? former;
    // Without an answer the gateway may have the text since it first left, which can be long after it was written.
    const sentAt = message.takenAt ?? Math.max(sentAtOf(message), former.leftAt ?? 0);
    const isOpen = parsePeerControl(text)?.kind === 'edit' ? withinEditWindow : withinRecallWindow;
    // As readers count: the id may be a little ahead of the gateway's clock.
    return !isOpen(sentAt, Math.max(state.name === 'asking' ? state.takenLateAt : takenAt, sentAt));
  }

  /** Later changes of the same message. */
  const laterThan = ({ createdAt }: MessageOutboxEntry, former: ChatMessage, entries: Entries) =>
    Object.values(entries).flatMap((later) => {
      const changes = changesOf(later);
      const isLater = changes && later.createdAt > createdAt && sharedIdOf(changes.former) === sharedIdOf(former);
      return isLater ? [{ id: later.id, changes }] : [];
    });

  /** Whether another change waits behind this edit. Behind an unsending none has any effect. */
  async function isChangedAgain(entry: MessageOutboxEntry): Promise<boolean> {
    const former = changesOf(entry)?.former;
    if (!former || parsePeerControl(entry.text)?.kind !== 'edit') return false;
    return update((entries) => laterThan(entry, former, entries).length > 0);
  }

  /**
   * Its readers take it. After an edit, a later change that comes too late goes back to these words, though it was made in a tab that had
   * yet to hear them. After an unsending no later change is needed: undoing one that comes too late would show the message again.
   */
  function hold(entry: MessageOutboxEntry, entries: Entries): void {
    const control = parsePeerControl(entry.text);
    const former = changesOf(entry)?.former;
    if (!former || (control?.kind !== 'edit' && control?.kind !== 'recall')) return;
    for (const { id, changes } of laterThan(entry, former, entries)) {
      if (control.kind === 'recall') delete entries[id];
      else {
        const { newText, editedAt } = control;
        const { senderDid } = changes.former;
        const edited = applyMessageEdit([changes.former], sharedIdOf(former), newText, editedAt, senderDid, editedAt);
        changes.former = edited[0]!;
      }
    }
  }

  /** Notes that readers refuse it. Whatever was changed on top of it goes back to the same words. True when it is to be undone. */
  function refuse(entry: MessageOutboxEntry, entries: Entries, takenAt: number): boolean {
    const former = changesOf(entry)?.former;
    const refused = next(entry, { name: 'late', at: takenAt });
    if (!former || !refused) return false;
    entries[entry.id] = refused;
    if (refused.state.name !== 'late') return false;
    for (const { changes } of laterThan(entry, former, entries)) changes.former = former;
    return true;
  }

  function showUndone(entry: MessageOutboxEntry): void {
    const { conversationId, text } = entry;
    const control = parsePeerControl(text);
    const former = changesOf(entry)?.former;
    if (!former) return;
    const isLater = ({ recalled, editedAt = 0 }: ChatMessage) =>
      control?.kind === 'edit' && (recalled || editedAt > (control.editedAt ?? 0));
    // Also where the page ended before it stored this change: it had removed earlier edits from the outbox, which nobody has.
    const isStill = (message: ChatMessage) =>
      (message.recalled || message.editedAt !== former.editedAt) && !isLater(message);
    const { conversations } = store.get();
    // Others still have it where the user has left the group or deleted the chat.
    const isGone = !messageOf(entry, former);
    store.set('conversations', (all) =>
      updateMessages(all, conversationId, (messages) => {
        const message = findNow(messages, former);
        return message && isStill(message)
          ? withRow(messages, messages.indexOf(message), asBefore(message, former))
          : messages;
      }),
    );
    // Where something else has been said since, that counts.
    if (store.get().conversations !== conversations || (isGone && control?.kind === 'recall'))
      services.toast(translate(control?.kind === 'edit' ? 'toast.editTooLate' : 'toast.recallTooLate'));
  }

  /** Its entry goes last: if the page ends before that, the next one does it again. */
  async function undo(entry: MessageOutboxEntry): Promise<void> {
    // Another tab may have stored the change right before it was closed.
    await services.stateSaver.reread([entry.conversationId]);
    // The change on which this one was made may just have been refused as well.
    showUndone((await update((entries) => entries[entry.id])) ?? entry);
    // Other tabs may show that it is pending.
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

  /** Whether the gateway could be asked for the text that it unsends. Whoever has left a group can send nothing there. */
  function canAsk({ isGroup, conversationId }: MessageOutboxEntry): boolean {
    const { groups, myIdentity: me } = store.get();
    return !isGroup || isGroupMember(findGroup(groups, conversationId), me?.did);
  }

  /** True when it does not leave now: nobody has it, and nobody would take it any more. */
  async function drop(entry: MessageOutboxEntry): Promise<boolean> {
    const changes = changesOf(entry);
    if (!changes || !isHere(entry)) return false;
    if (entry.state.name !== 'late') {
      if (canAsk(entry) && (changes.envelopeId || entry.state.name === 'asking')) return false;
      if (!isLate({ ...entry, state: { name: 'written' } }, now())) return false;
    }
    const dropped = await update((entries) => {
      const stored = entries[entry.id];
      const former = stored && changesOf(stored)?.former;
      if (!former || !isHere(stored)) return undefined;
      if (stored.state.name === 'late') return stored;
      // Its text is on its way, too: the gateway gets them one after the other, however long the line was dead.
      if (entries[former.id]) return undefined;
      // There is nobody to ask.
      const given = { ...stored, changes: { former } } as MessageOutboxEntry;
      return refuse(given, entries, now()) && entries[entry.id];
    });
    if (dropped) await undo(dropped);
    return Boolean(dropped);
  }

  return { hasTakenPlace, isTextUnknown, isLate, isChangedAgain, hold, refuse, undo, drop };
}

export type LateChanges = ReturnType<typeof createLateChanges>;
