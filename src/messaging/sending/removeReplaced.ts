/** Removes what a new signal replaces in the outbox, in the same transaction. If the page closed in between, both would be sent. */
import type { ChatMessage } from '../../foundation/records';
import { changesOf, envelopeIdOf, type MessageOutboxEntry } from './entryState';
import type { Jobs, NewJob } from './persistentQueue';
import { reactionTarget, signalOf } from './waitingSignals';

type Entries = Jobs<MessageOutboxEntry>;

/**
 * Removes earlier edits of the message that were never sent, and returns the message without them. If the new change comes too late, the
 * message goes back to that version, because its readers have it.
 */
function removeWaitingEdits(former: ChatMessage, entries: Entries): ChatMessage {
  const edits = Object.values(entries)
    .filter((entry) => changesOf(entry)?.former.id === former.id && signalOf(entry)?.kind === 'edit')
    .sort((a, b) => a.createdAt - b.createdAt);
  const firstUnsent = edits.findLastIndex(({ state }) => state.name !== 'written') + 1;
  const neverLeft = edits.slice(firstUnsent);
  for (const { id } of neverLeft) delete entries[id];
  return (neverLeft[0] && changesOf(neverLeft[0])?.former) ?? former;
}

export function removeReplaced(job: NewJob<MessageOutboxEntry>, entries: Entries): NewJob<MessageOutboxEntry> {
  const message = reactionTarget(job);
  // Remove the user's earlier reaction to the message: if it were retried after a failure, it would arrive last and win.
  if (message)
    for (const entry of Object.values(entries)) if (reactionTarget(entry) === message) delete entries[entry.id];
  if (job.notify !== false || !job.changes) return job;
  const former = removeWaitingEdits(job.changes.former, entries);
  if (signalOf(job)?.kind !== 'recall') return { ...job, changes: { former } };
  const { [former.id]: waiting } = entries;
  delete entries[former.id];
  if (!waiting) return { ...job, changes: { former } };
  // Nobody has the message, so its unsending cannot come too late.
  if (waiting.state.name === 'written') return { ...job, changes: undefined };
  // If the unsending comes too late, the message returns to the place where its readers have it.
  return { ...job, changes: { former: { ...former, leftAt: waiting.leftAt }, envelopeId: envelopeIdOf(waiting) } };
}
