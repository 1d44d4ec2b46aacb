/** Signals that wait beside texts: for how long, and for what. */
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

/** Null for a text. */
export const signalOf = ({ notify, text }: Entry) => (notify === false ? parsePeerControl(text) : null);

/** Readers would otherwise see for ever what its writer no longer says. */
export function isForGood(entry: Entry): boolean {
  const control = signalOf(entry);
  return control !== null && control.kind !== 'refused' && kindOf(control).waits === 'for good';
}

/** Which message a reaction is for. Null for anything else. */
export function reactedTo(entry: Entry): string | null {
  const reaction = signalOf(entry);
  return reaction?.kind === 'react' ? `${entry.conversationId} ${reaction.author} ${reaction.msgId}` : null;
}

/** The row of the user's message that a signal speaks of. */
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
 * What waits in the outbox, and which signals are early: the gateway has yet to take the message that they speak of, and readers drop a
 * reaction to a message that they do not have. An edit that was made while its message was unsent in another tab waits for the gateway's answer
 * to the unsending, since nobody is to read its words unless that came too late. A text moves from the uploads to the outbox, so they are read in this order: otherwise it might
 * be found in neither.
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
