/**
 * Changes the outbox when the user unsends, edits or deletes a waiting message, clears or deletes its conversation, or blocks its reader.
 */

import type { Store } from '../../foundation/app';
import { sameDid } from '../../foundation/did';
import type { ChatMessage, Did, MessageId } from '../../foundation/records';
import { findContact } from '../contactList';
import { isBlocked } from '../contacts/blocklist';
import { messagesOf } from '../conversations';
import type { MediaOutbox } from '../media/mediaOutbox';
import { signalIdAfter } from '../messageClock';
import { sharedIdOf } from '../messageReducers';
import { withOverdue } from '../overdue';
import type { Session } from '../session';
import type { StateSaver } from '../stored/stateSaver';
import { emptyWaitingQuotes, type IsGone } from '../stored/withoutRemovedQuotes';
import { changesOf, envelopeIdOf, type MessageOutboxEntry, next } from './entryState';
import type { PersistentQueue, QueueJob } from './persistentQueue';
import { mustArrive } from './waitingSignals';

type Deps = {
  store: Store;
  services: {
    session: { gateway: Pick<Session['gateway'], 'withdraw'> } | null;
    stateSaver: Pick<StateSaver, 'saveOrFail'>;
    /** The queue of messages whose files are still being uploaded. */
    mediaOutbox: Pick<MediaOutbox, 'getAll' | 'takeBack' | 'emptyQuotes' | 'dropConversation'>;
  };
  queue: Pick<PersistentQueue<MessageOutboxEntry>, 'update' | 'getAll' | 'dequeue'>;
  scheduled: Pick<PersistentQueue<QueueJob>, 'dequeue'>;
  /**
   * Resolves once a message that was just written is in the outbox. Without waiting for that, an edit right after writing would find no
   * entry.
   */
  whenStored(id: MessageId): Promise<void>;
  /** The ids of outbox entries that this tab must not send right now, because it is already sending or unsending them. */
  inFlight: Pick<Set<MessageId>, 'add' | 'delete'>;
};

export function createUserChanges({ store, services, queue, scheduled, inFlight, whenStored }: Deps) {
  /** Tells the gateway client not to send these envelopes any more. Otherwise it would send them over the next connection. */
  function withdraw(ids: readonly (string | undefined)[]) {
    const known = ids.filter((id) => id !== undefined);
    if (known.length) services.session?.gateway.withdraw(known);
  }

  /**
   * Removes the waiting messages of a conversation that was cleared or deleted, or whose person was blocked. Unsendings and edits stay,
   * because readers have the messages that they change. A new timer for disappearing messages stays as long as the conversation is in the
   * list.
   */
  async function dropConversation(did: Did): Promise<void> {
    await services.mediaOutbox.dropConversation(did);
    const isListed = findContact(store.get().contacts, did) !== undefined;
    const dropped = await queue.update((entries) => {
      const going = Object.values(entries).filter(
        (entry) => sameDid(entry.conversationId, did) && !(mustArrive(entry) && (isListed || changesOf(entry))),
      );
      for (const { id } of going) delete entries[id];
      return going;
    });
    withdraw(dropped.map(envelopeIdOf));
  }

  /**
   * Removes messages to blocked people. There may be some if the person was blocked on another device, or if the page was closed before
   * it removed them.
   */
  async function dropBlocked(): Promise<void> {
    const { blockedPeers } = store.get();
    if (!blockedPeers.length) return;
    const texts = (await queue.getAll()).filter((entry) => !mustArrive(entry));
    const dids = [...texts, ...(await services.mediaOutbox.getAll())].map(({ conversationId }) => conversationId);
    for (const did of new Set(dids)) if (isBlocked(blockedPeers, did)) await dropConversation(did);
  }

  return {
    withdraw,
    dropConversation,
    dropBlocked,

    /** Removes a deleted message from the outbox. If its reader may already have it, it is at least not sent again. */
    async takeBack(id: MessageId): Promise<void> {
      // Search the queues in the order in which messages move through them, so that this message is found even if it moves meanwhile.
      if ((await services.mediaOutbox.takeBack(id)) || (await scheduled.dequeue(id))) return;
      const entry = await queue.dequeue(id);
      withdraw([entry && envelopeIdOf(entry)]);
    },

    /**
     * Called when messages were removed from their conversation. If such a message is still in the outbox, although the gateway has it,
     * because the disk was full, removes it there. Otherwise the app would show the message again after a reload.
     */
    async forget(gone: readonly ChatMessage[]): Promise<void> {
      const idsOf = (row: ChatMessage) => (row.isSelf ? [row.id, sharedIdOf(row)] : []);
      const ids = new Set(gone.flatMap(idsOf));
      const { conversations, overdue, storedStateLoaded } = store.get();
      if (!ids.size || !storedStateLoaded) return;
      const left = withOverdue(conversations, overdue);
      const entries = (await queue.getAll()).filter(
        ({ id, conversationId, state }) =>
          state.name === 'taken' &&
          ids.has(id) &&
          !messagesOf(left, conversationId).some((row) => idsOf(row).includes(id)),
      );
      if (!entries.length) return;
      await queue.update((stored) => {
        for (const { id } of entries) delete stored[id];
      });
    },

    /** Empties quotes in waiting messages, if the quoted message is gone from the conversation. */
    async emptyQuotes(did: Did, isGone: IsGone): Promise<void> {
      await services.mediaOutbox.emptyQuotes(did, isGone);
      await queue.update((entries) => emptyWaitingQuotes(entries, did, isGone));
    },

    /**
     * Unsends a message that is still in the outbox. Returns true if it was never sent, so that its readers do not have to be told. In that
     * case, calls `show`, which changes the message in its conversation. Until that is stored, `signal` takes the message's place in the
     * outbox: if the page is closed too early, the next page finds the signal there, and unsends the message in the conversation.
     */
    async unsend(id: MessageId, signal: () => string, show: () => void): Promise<boolean> {
      if (await services.mediaOutbox.takeBack(id)) {
        show();
        return true;
      }
      await whenStored(id);
      const signalId = signalIdAfter(id);
      inFlight.add(signalId);
      try {
        const isUnseen = await queue.update((entries) => {
          const entry = entries[id];
          if (entry?.state.name !== 'written') return false;
          const { conversationId, isGroup, createdAt, state } = entry;
          delete entries[id];
          const common = { id: signalId, conversationId, isGroup, createdAt, attempts: 0, state };
          entries[signalId] = { ...common, text: signal(), notify: false };
          return true;
        });
        if (!isUnseen) return false;
        show();
        const saved = services.stateSaver.saveOrFail();
        await saved.then(() => queue.dequeue(signalId)).catch(() => undefined);
        return true;
      } finally {
        inFlight.delete(signalId);
      }
    },

    /**
     * Edits a waiting message. Returns true if it was never sent and now has the new text. Otherwise its readers have to be told of the
     * edit.
     */
    async rewrite(id: MessageId, body: string, editedAt: number): Promise<boolean> {
      await whenStored(id);
      return queue.update((entries) => {
        const entry = entries[id];
        const edited = entry && next(entry, { name: 'edited', body, at: editedAt });
        if (!edited || edited === entry) return false;
        entries[id] = edited;
        return true;
      });
    },
  };
}
