/** What a new signal replaces in the outbox, in the same write. If the page ended in between, that would still be sent. */
import type { ChatMessage } from '../../foundation/records';
import { changesOf, envelopeIdOf, type MessageOutboxEntry } from './entryState';
import type { Jobs, NewJob } from './persistentQueue';
import { reactedTo, signalOf } from './waitingSignals';

type Entries = Jobs<MessageOutboxEntry>;

/**
 * Removes earlier edits of the same message that never left: nobody needs their words any more. Returns the message without them. The writer
 * gets that back if the new change comes too late, because it is what the readers have.
 */
function takeOutEdits(former: ChatMessage, entries: Entries): ChatMessage {
  const edits = Object.values(entries)
    .filter((entry) => changesOf(entry)?.former.id === former.id && signalOf(entry)?.kind === 'edit')
    .sort((a, b) => a.createdAt - b.createdAt);
  const firstUnsent = edits.findLastIndex(({ state }) => state.name !== 'written') + 1;
  const neverLeft = edits.slice(firstUnsent);
  for (const { id } of neverLeft) delete entries[id];
  return (neverLeft[0] && changesOf(neverLeft[0])?.former) ?? former;
}

export function takeOutWaiting(job: NewJob<MessageOutboxEntry>, entries: Entries): NewJob<MessageOutboxEntry> {
  const message = reactedTo(job);
  // Sent again after a failure, the user's former reaction would arrive last.
  if (message) for (const entry of Object.values(entries)) if (reactedTo(entry) === message) delete entries[entry.id];
  if (job.notify !== false || !job.changes) return job;
  const former = takeOutEdits(job.changes.former, entries);
  if (signalOf(job)?.kind !== 'recall') return { ...job, changes: { former } };
  const { [former.id]: unsent } = entries;
  delete entries[former.id];
  if (!unsent) return { ...job, changes: { former } };
  // What nobody has is never unsent too late.
  if (unsent.state.name === 'written') return { ...job, changes: undefined };
  // Should it stand again, its readers have it where it left.
  return { ...job, changes: { former: { ...former, leftAt: unsent.leftAt }, envelopeId: envelopeIdOf(unsent) } };
}
