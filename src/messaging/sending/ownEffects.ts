/**
 * What waits in the outbox holds on this side as well: the row of a text, and what a signal changes. The page in which it was written may
 * have ended before it stored that.
 */
import type { Store } from '../../foundation/app';
import type { ChatMessage, Did, MessageId } from '../../foundation/records';
import { applyControl, findTarget, type SignalTarget } from '../controlKinds';
import { messagesOf } from '../conversations';
import { MOST_AHEAD_MS } from '../messageClock';
import type { StateSaver } from '../stored/stateSaver';
import type { MessageOutboxEntry, NewEntry } from './entryState';
import { withWaiting } from './waitingRows';
import { reactedTo, signalOf } from './waitingSignals';

type Deps = {
  store: Store;
  services: SignalTarget['services'] & { stateSaver: Pick<StateSaver, 'reread'> };
  now(): number;
  getAll(): Promise<MessageOutboxEntry[]>;
};

export function createOwnEffects({ store, services, now, getAll }: Deps) {
  /** The reactions that were chosen last in this tab. None that waited takes their place, though they may not be in the queue yet. */
  const chosen = new Map<string, MessageId>();

  function isNewHere(entry: MessageOutboxEntry): boolean {
    const state = store.get();
    const [control, did, me] = [signalOf(entry), entry.conversationId, state.myIdentity?.did ?? ''];
    if (control && 'msgId' in control) return !findTarget(control, { senderDid: me, threadDid: did }, state);
    const isRow = ({ isSelf, id }: ChatMessage) => isSelf && id === entry.id;
    return entry.notify !== false && !messagesOf(state.conversations, did).some(isRow);
  }

  return {
    /** The user has just done this here. */
    noteChoice(job: NewEntry): void {
      const message = reactedTo(job);
      if (message) chosen.set(message, job.id);
    },

    /** Reads the rows of what leaves, or is spoken of: another tab may have stored them right before it was closed. */
    async readRows(did: Did, entries: readonly MessageOutboxEntry[]): Promise<void> {
      if (entries.some((entry) => entry.conversationId === did && isNewHere(entry)))
        await services.stateSaver.reread([did]);
    },

    async take(entry: MessageOutboxEntry): Promise<void> {
      const { myIdentity: me } = store.get();
      if (!me) return;
      store.set('conversations', (all) => withWaiting(all, [entry], me));
      const control = signalOf(entry);
      if (!control || control.kind === 'refused') return;
      // A later reaction has taken its place, or is about to.
      const isReplaced = !(await getAll()).some(({ id }) => id === entry.id);
      if (isReplaced || (chosen.get(reactedTo(entry) ?? '') ?? 0) > entry.id) return;
      // Not by a clock that was ahead: nothing that others choose later would hold here.
      const rowId = entry.id - now() > MOST_AHEAD_MS ? now() : entry.id;
      const source = { threadDid: entry.conversationId, actorDid: me.did, isSelf: true, rowId };
      applyControl(control, source, { store, services });
    },
  };
}
export type OwnEffects = ReturnType<typeof createOwnEffects>;
