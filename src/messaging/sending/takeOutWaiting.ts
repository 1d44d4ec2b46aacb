/** What a new signal replaces in the outbox, in the same write. If the page ended in between, that would still be sent. */
import type { ChatMessage } from '../../foundation/records';
import { changesOf, envelopeIdOf, type MessageOutboxEntry } from './entryState';
import type { Jobs, NewJob } from './persistentQueue';
import { reactedTo, signalOf } from './waitingSignals';

type Entries = Jobs<MessageOutboxEntry>;

/**
 * Removes earlier edits of the same message that never left, because nobody needs their words any more. Returns the message as others have
 * it: if this change comes too late, its writer sees the same again.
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
  // What nobody has is never unsent too late.
  if (unsent?.state.name === 'written') return { ...job, changes: undefined };
  return { ...job, changes: { former, envelopeId: unsent && envelopeIdOf(unsent) } };
}
