/** Tells which message a signal in the outbox refers to, and whether it may be sent yet. */
import type { AppState, Store } from '../../foundation/app';
import { sameDid } from '../../foundation/did';
import type { MessageId } from '../../foundation/records';
import { parsePeerControl } from '../../protocol/controlMessage';
import { kindOf } from '../controlKinds';
import { messagesOf } from '../conversations';
import type { MediaOutbox } from '../media/mediaOutbox';
import { findOwn } from '../messageReducers';
import type { MessageOutboxEntry, NewEntry } from './entryState';

type Entry = Pick<NewEntry, 'conversationId' | 'text' | 'notify'>;

/** Returns the signal in an outbox entry, or null if the entry is a message. */
export const signalOf = ({ notify, text }: Entry) => (notify === false ? parsePeerControl(text) : null);

/**
 * Whether the outbox entry is a signal that is retried until it arrives, such as an unsending, without which readers would see the message
 * for ever.
 */
export function mustArrive(entry: Entry): boolean {
  const control = signalOf(entry);
  return control !== null && control.kind !== 'refused' && kindOf(control).waits === 'for good';
}

/**
 * If this entry of the outbox is a signal about one of the user's own messages, such as an edit, returns the id of that message in its
 * conversation.
 */
export function subjectOf(entry: Entry, { myIdentity, conversations }: AppState): MessageId | undefined {
  const me = myIdentity?.did;
  const control = signalOf(entry);
  if (!control || !('msgId' in control)) return undefined;
  const isOthers = 'author' in control && control.author && !sameDid(control.author, me);
  if (isOthers || !me) return undefined;
  return findOwn(messagesOf(conversations, entry.conversationId), control.msgId, me)?.id ?? control.msgId;
}

export type Waiting = { entries: MessageOutboxEntry[]; isEarly(entry: MessageOutboxEntry): boolean };

/**
 * Reads the outbox and tells which signals must not be sent yet. Readers drop signals about messages that they do not have, so these wait
 * until the gateway has the message. If the same message was first unsent and then edited, in a tab that did not know of the unsending
 * yet, the edit waits until it is clear whether the unsending came in time. The queue of uploads is read before the outbox: messages move
 * in this direction, and could otherwise be missed in both.
 */
export async function readWaiting(
  read: () => Promise<MessageOutboxEntry[]>,
  { store, services }: { store: Store; services: { mediaOutbox: Pick<MediaOutbox, 'getAll'> } },
): Promise<Waiting> {
  const uploads = new Set((await services.mediaOutbox.getAll()).map(({ id }) => id));
  const entries = await read();
  return {
    entries,
    isEarly(entry) {
      const subject = subjectOf(entry, store.get());
      if (subject === undefined) return false;
      const isEdit = signalOf(entry)?.kind === 'edit';
      const isUnsending = (other: MessageOutboxEntry) =>
        other.createdAt < entry.createdAt &&
        signalOf(other)?.kind === 'recall' &&
        subjectOf(other, store.get()) === subject;
      return uploads.has(subject) || entries.some((other) => other.id === subject || (isEdit && isUnsending(other)));
    },
  };
}
