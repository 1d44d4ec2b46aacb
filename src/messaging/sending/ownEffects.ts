/**
 * Applies waiting outbox entries on this device: adds the message to its conversation, or makes the change that a signal describes. The
 * page in which they were written may have closed before it stored that.
 */
import type { Store } from '../../foundation/app';
import type { ChatMessage, Did, MessageId } from '../../foundation/records';
import { applyControl, findTarget, type SignalTarget } from '../controlKinds';
import { messagesOf } from '../conversations';
import { MAX_ID_LEAD_OVER_CLOCK_MS } from '../messageClock';
import type { StateSaver } from '../stored/stateSaver';
import type { MessageOutboxEntry, NewEntry } from './entryState';
import { withWaitingMessages } from './waitingMessages';
import { reactionTarget, signalOf } from './waitingSignals';

type Deps = {
  store: Store;
  services: SignalTarget['services'] & { stateSaver: Pick<StateSaver, 'reread'> };
  now(): number;
  getAll(): Promise<MessageOutboxEntry[]>;
};

export function createOwnEffects({ store, services, now, getAll }: Deps) {
  /**
   * The user's latest reactions in this tab. An older reaction that waited must not replace them, even if they are not in the outbox yet.
   */
  const latestReactions = new Map<string, MessageId>();

  function isMissingHere(entry: MessageOutboxEntry): boolean {
    const state = store.get();
    const [control, did, me] = [signalOf(entry), entry.conversationId, state.myIdentity?.did ?? ''];
    if (control && 'msgId' in control) return !findTarget(control, { senderDid: me, threadDid: did }, state);
    const isRow = ({ isSelf, id }: ChatMessage) => isSelf && id === entry.id;
    return entry.notify !== false && !messagesOf(state.conversations, did).some(isRow);
  }

  return {
    /** Remembers a reaction that the user has just chosen. */
    noteReaction(job: NewEntry): void {
      const message = reactionTarget(job);
      if (message) latestReactions.set(message, job.id);
    },

    /** Loads messages that are about to be sent or that a signal refers to: another tab may have stored them just before it was closed. */
    async loadMessages(did: Did, entries: readonly MessageOutboxEntry[]): Promise<void> {
      if (entries.some((entry) => entry.conversationId === did && isMissingHere(entry)))
        await services.stateSaver.reread([did]);
    },

    async take(entry: MessageOutboxEntry): Promise<void> {
      const { myIdentity: me } = store.get();
      if (!me) return;
      store.set('conversations', (all) => withWaitingMessages(all, [entry], me));
      const control = signalOf(entry);
      if (!control || control.kind === 'refused') return;
      // A later reaction has replaced this one, or is about to.
      const isReplaced = !(await getAll()).some(({ id }) => id === entry.id);
      if (isReplaced || (latestReactions.get(reactionTarget(entry) ?? '') ?? 0) > entry.id) return;
      // Don't use an id that a fast clock made: later choices of others would be ignored.
      const rowId = entry.id - now() > MAX_ID_LEAD_OVER_CLOCK_MS ? now() : entry.id;
      const source = { threadDid: entry.conversationId, actorDid: me.did, isSelf: true, rowId };
      applyControl(control, source, { store, services });
    },
  };
}
export type OwnEffects = ReturnType<typeof createOwnEffects>;
