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
import type { MessageOutboxEntry } from './outboxEntry';
import type { Jobs } from './persistentQueue';

type Deps = {
  store: Store;
  services: { stateSaver: Pick<StateSaver, 'reread' | 'saveOrFail'>; toast(text: string): void };
  now(): number;
  update<T>(change: (entries: Jobs<MessageOutboxEntry>) => T): Promise<T>;
};

/** The user's message as it is now. */
const findNow = (messages: readonly ChatMessage[], former: ChatMessage) =>
  findOwn(messages, sharedIdOf(former), former.senderDid);

/** What else has become of the message since, such as that it was read, stays. */
const asBefore = (message: ChatMessage, former: ChatMessage): ChatMessage => {
  const { text, recalled, isEdited, editedAt, editHistory } = former;
  // Only an unsending takes this away.
  const { pinned } = message.recalled ? former : message;
  return { ...message, text, recalled, recalledText: undefined, pinned, isEdited, editedAt, editHistory };
};

export function createLateChanges({ store, services, now, update }: Deps) {
  /** Whether the gateway has just taken it in the place of a text that it does not know. */
  const hasTakenPlace = ({ inPlaceOf }: MessageOutboxEntry, answeredAt: number): boolean =>
    inPlaceOf !== undefined && answeredAt > inPlaceOf.takenAt;

  /** Whether nobody ever got that text. A gateway forgets after a day, or when it is restored: its reader may have said that they have it. */
  function isTextUnknown(entry: MessageOutboxEntry, answeredAt: number): boolean {
    const { conversationId, former } = entry;
    const row = former && findNow(messagesOf(store.get().conversations, conversationId), former);
    return hasTakenPlace(entry, answeredAt) && row?.status !== 'delivered' && row?.status !== 'read';
  }

  /** Whether readers refuse it if the gateway names that time. */
  function isLate(entry: MessageOutboxEntry, answeredAt: number): boolean {
    const { conversationId, text, former, inPlaceOf } = entry;
    if (!former || isTextUnknown(entry, answeredAt)) return false;
    const sentAt = sentAtOf(findNow(messagesOf(store.get().conversations, conversationId), former) ?? former);
    // As readers count: the id may be a little ahead of the gateway's clock.
    const isOpen = parsePeerControl(text)?.kind === 'edit' ? withinEditWindow : withinRecallWindow;
    return !isOpen(sentAt, Math.max(inPlaceOf?.takenAt ?? answeredAt, sentAt));
  }

  /**
   * Its readers take it. After an edit, a later change that comes too late goes back to these words, though it was made in a tab that had
   * yet to hear them. After an unsending no later change is needed: undoing one that comes too late would show the message again.
   */
  function hold({ text, former, createdAt }: MessageOutboxEntry, entries: Jobs<MessageOutboxEntry>): void {
    const control = parsePeerControl(text);
    if (!former || (control?.kind !== 'edit' && control?.kind !== 'recall')) return;
    for (const later of Object.values(entries)) {
      if (!later.former || later.createdAt < createdAt || sharedIdOf(later.former) !== sharedIdOf(former)) continue;
      if (control.kind === 'recall') delete entries[later.id];
      else {
        const { newText, editedAt } = control;
        const { senderDid } = later.former;
        [later.former] = applyMessageEdit([later.former], sharedIdOf(former), newText, editedAt, senderDid, editedAt);
      }
    }
  }

  /**
   * Notes that readers refuse it. Whatever was changed on top of it goes back to the same words. Where nobody knows whether the gateway
   * has the text, it has to be asked first.
   */
  function refuse(entry: MessageOutboxEntry, entries: Jobs<MessageOutboxEntry>, takenAt: number): void {
    const { former, createdAt, unanswered } = entry;
    if (unanswered) {
      for (const field of ['unanswered', 'encryptedEnvelope', 'fanout', 'lastAttemptAt', 'takenAt'] as const)
        delete entry[field];
      entry.inPlaceOf = { envelopeId: unanswered, takenAt };
      return;
    }
    entry.isTooLate = true;
    for (const later of Object.values(entries))
      if (former && later.former && later.createdAt > createdAt && sharedIdOf(later.former) === sharedIdOf(former))
        later.former = former;
  }

  function showUndone({ conversationId, text, former }: MessageOutboxEntry): void {
    const control = parsePeerControl(text);
    if (!former) return;
    const isStill = ({ recalled, editedAt }: ChatMessage) =>
      control?.kind === 'edit' ? !recalled && editedAt === control.editedAt : recalled;
    const { conversations } = store.get();
    // Others still have it where the user has left the group or deleted the chat.
    const isGone = !findNow(messagesOf(conversations, conversationId), former);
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
    const isStored = await services.stateSaver.saveOrFail().then(
      () => true,
      () => false,
    );
    if (isStored) await update((entries) => void delete entries[entry.id]);
  }

  /** True when it does not leave now: nobody has it, and nobody would take it any more. */
  async function drop(entry: MessageOutboxEntry): Promise<boolean> {
    const { conversationId, isGroup, isTooLate, unanswered, inPlaceOf } = entry;
    const { groups, myIdentity: me } = store.get();
    // Whoever has left a group can send nothing there, and so ask for nothing.
    const canAsk = !isGroup || isGroupMember(findGroup(groups, conversationId), me?.did);
    if (canAsk && !isTooLate && (unanswered || inPlaceOf)) return false;
    if (!isTooLate && !isLate({ ...entry, inPlaceOf: undefined }, now())) return false;
    const dropped = await update((entries) => {
      const stored = entries[entry.id];
      if (!stored || (stored.handedOver && !stored.isTooLate)) return undefined;
      if (!canAsk) delete stored.unanswered;
      refuse(stored, entries, now());
      return stored;
    });
    if (dropped?.isTooLate) await undo(dropped);
    return dropped !== undefined;
  }

  return { hasTakenPlace, isTextUnknown, isLate, hold, refuse, undo, drop };
}
