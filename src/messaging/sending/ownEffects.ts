/**
 * Applies waiting outbox entries on this device: adds a message to its conversation, or makes the change that a signal describes. This is
 * necessary because the page in which the user wrote them may have been closed before it stored their effect.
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
   * The user's latest reaction to each message, if it was chosen in this tab. An older reaction from the outbox must not replace it, even
   * if the latest one is not in the outbox yet.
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
    /** To be called when the user has just chosen a reaction, before it is in the outbox. */
    noteReaction(job: NewEntry): void {
      const message = reactionTarget(job);
      if (message) latestReactions.set(message, job.id);
    },

    /**
     * Reads the stored conversation again if it lacks a message that is about to be sent, or to which a signal refers. Another tab may
     * have stored that message just before it was closed.
     */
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
      // Skip a reaction that a later one has replaced in the outbox, or is about to replace.
      const isReplaced = !(await getAll()).some(({ id }) => id === entry.id);
      if (isReplaced || (latestReactions.get(reactionTarget(entry) ?? '') ?? 0) > entry.id) return;
      // If a fast clock has made the signal's id, date its effect by the present time. With an id far in the future, later choices by other
      // people, for example of a timer, would seem older and be ignored.
      const rowId = entry.id - now() > MAX_ID_LEAD_OVER_CLOCK_MS ? now() : entry.id;
      const source = { threadDid: entry.conversationId, actorDid: me.did, isSelf: true, rowId };
      applyControl(control, source, { store, services });
    },
  };
}
export type OwnEffects = ReturnType<typeof createOwnEffects>;
