/**
 * Applies waiting outbox entries on this device: adds a message to its conversation, or makes the change that a signal describes. This is
 * necessary because the page in which the user wrote them may have been closed before it stored their effect.
 */
import type { Store } from '../../foundation/app';
import type { ChatMessage, Did } from '../../foundation/records';
import { applyControl, findTarget, type SignalTarget } from '../controlKinds';
import { messagesOf } from '../conversations';
import { MIN_CLOCK_CORRECTION_THAT_LOWERS_MESSAGE_IDS_MS } from '../messageClock';
import type { StateSaver } from '../stored/stateSaver';
import type { MessageOutboxEntry } from './entryState';
import { withWaitingMessages } from './waitingMessages';
import { signalOf } from './waitingSignals';

type Deps = {
  store: Store;
  services: SignalTarget['services'] & { stateSaver: Pick<StateSaver, 'reread'> };
  now(): number;
};

export function createOwnEffects({ store, services, now }: Deps) {
  function isMissingHere(entry: MessageOutboxEntry): boolean {
    const state = store.get();
    const [control, did, me] = [signalOf(entry), entry.conversationId, state.myIdentity?.did ?? ''];
    if (control && 'msgId' in control) return !findTarget(control, { senderDid: me, threadDid: did }, state);
    const isRow = ({ isSelf, id }: ChatMessage) => isSelf && id === entry.id;
    return entry.notify !== false && !messagesOf(state.conversations, did).some(isRow);
  }

  return {
    /**
     * Reads the stored conversation again if this tab lacks a message that is about to be sent, or to which a signal refers. Another tab
     * may have stored that message just before it was closed.
     */
    async loadMessages(did: Did, entries: readonly MessageOutboxEntry[]): Promise<void> {
      if (entries.some((entry) => entry.conversationId === did && isMissingHere(entry)))
        await services.stateSaver.reread([did]);
    },

    async apply(entry: MessageOutboxEntry): Promise<void> {
      const { myIdentity: me } = store.get();
      if (!me) return;
      store.set('conversations', (all) => withWaitingMessages(all, [entry], me));
      const control = signalOf(entry);
      if (!control || control.kind === 'refused') return;
      // If the signal's id comes from a clock that was ahead, date its effect by the present time. With an id far in the future, later
      // choices by other people, for example of a timer, would seem older and be ignored.
      const rowId = entry.id - now() > MIN_CLOCK_CORRECTION_THAT_LOWERS_MESSAGE_IDS_MS ? now() : entry.id;
      const source = { threadDid: entry.conversationId, actorDid: me.did, isSelf: true, rowId };
      applyControl(control, source, { store, services });
    },
  };
}
export type OwnEffects = ReturnType<typeof createOwnEffects>;
