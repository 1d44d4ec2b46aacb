/**
 * When a new signal is added to the outbox, removes the older signals that it replaces, or the message that it unsends, in the same
 * transaction. Otherwise both would be sent if the page was closed in between.
 */
import type { ChatMessage } from '../../foundation/records';
import { changesOf, envelopeIdOf, type MessageOutboxEntry } from './entryState';
import type { Jobs, NewJob } from './persistentQueue';
import { signalOf } from './waitingSignals';

type Entries = Jobs<MessageOutboxEntry>;

/** If the outbox entry is a reaction, returns a key that identifies the message to which it belongs. Otherwise returns null. */
function reactionTarget(entry: NewJob<MessageOutboxEntry>): string | null {
  const reaction = signalOf(entry);
  return reaction?.kind === 'react' ? `${entry.conversationId} ${reaction.author} ${reaction.msgId}` : null;
}

/**
 * When the user changes a message again, removes its last edits from the outbox if they were never sent. Returns the message as it was
 * before these edits, because that is what its readers see. If the new change comes too late, the app shows the message like that again.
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
  // Readers need only the user's latest reaction to a message.
  if (message)
    for (const entry of Object.values(entries)) if (reactionTarget(entry) === message) delete entries[entry.id];
  if (job.notify !== false || !job.changes) return job;
  const former = removeWaitingEdits(job.changes.former, entries);
  if (signalOf(job)?.kind !== 'recall') return { ...job, changes: { former } };
  const { [former.id]: waiting } = entries;
  delete entries[former.id];
  if (!waiting) return { ...job, changes: { former } };
  // The message was never sent, so its unsending cannot come too late.
  if (waiting.state.name === 'written') return { ...job, changes: undefined };
  // Keep the time at which the message was first sent. If the unsending comes too late, the message returns to the place where its readers
  // see it.
  return { ...job, changes: { former: { ...former, leftAt: waiting.leftAt }, envelopeId: envelopeIdOf(waiting) } };
}
