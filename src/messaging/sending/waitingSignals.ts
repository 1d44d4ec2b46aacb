/** Signals that wait beside texts: for how long, and for what. */
import type { Store } from '../../foundation/app';
import { sameDid } from '../../foundation/did';
import type { Did, MessageId } from '../../foundation/records';
import { parsePeerControl } from '../../protocol/controlMessage';
import { kindOf } from '../controlKinds';
import type { MediaOutbox } from '../media/mediaOutbox';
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

/** When there are several reactions to one message, the last one holds. */
export function isOutdone(entry: MessageOutboxEntry, entries: readonly MessageOutboxEntry[]): boolean {
  const message = reactedTo(entry);
  return message !== null && entries.some((other) => other.createdAt > entry.createdAt && reactedTo(other) === message);
}

/** The user's message that a signal speaks of. */
function subjectOf(entry: Entry, me: Did | undefined): MessageId | undefined {
  const control = signalOf(entry);
  if (!control || !('msgId' in control)) return undefined;
  const isOthers = 'author' in control && control.author && !sameDid(control.author, me);
  return isOthers ? undefined : control.msgId;
}

export type Waiting = { entries: MessageOutboxEntry[]; isEarly(entry: MessageOutboxEntry): boolean };

/**
 * What waits in the outbox, and which signals have to wait for what they speak of: nobody has that yet, since its file is still on
 * the way. A text moves from the uploads to the outbox: whoever reads these the other way round may find it in neither.
 */
export async function readWaiting(
  read: () => Promise<MessageOutboxEntry[]>,
  { store, services }: { store: Store; services: { mediaOutbox: Pick<MediaOutbox, 'getAll'> } },
): Promise<Waiting> {
  const me = store.get().myIdentity?.did;
  const uploads = new Set((await services.mediaOutbox.getAll()).map(({ id }) => id));
  const entries = await read();
  return {
    entries,
    isEarly(entry) {
      const subject = subjectOf(entry, me);
      if (subject === undefined) return false;
      return uploads.has(subject) || entries.some(({ id, createdAt }) => id === subject && createdAt > entry.createdAt);
    },
  };
}
