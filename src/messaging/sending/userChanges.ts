/** What the user does to messages that wait in the outbox: unsend, edit and delete them, clear a conversation, block its person. */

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
import { emptyWaitingQuotes, type IsGone } from '../stored/lastingQuotes';
import type { StateSaver } from '../stored/stateSaver';
import { changesOf, envelopeIdOf, type MessageOutboxEntry, next } from './entryState';
import type { PersistentQueue, QueueJob } from './persistentQueue';
import { isForGood } from './waitingSignals';

type Deps = {
  store: Store;
  services: {
    session: { gateway: Pick<Session['gateway'], 'withdraw'> } | null;
    stateSaver: Pick<StateSaver, 'saveOrFail'>;
    /** A message whose file is still being uploaded waits there. */
    mediaOutbox: Pick<MediaOutbox, 'getAll' | 'takeBack' | 'emptyQuotes' | 'dropConversation'>;
  };
  queue: Pick<PersistentQueue<MessageOutboxEntry>, 'update' | 'getAll' | 'dequeue'>;
  scheduled: Pick<PersistentQueue<QueueJob>, 'dequeue'>;
  /** Without this, an edit right after sending would find no entry yet. */
  whenStored(id: MessageId): Promise<void>;
  /** Entries in this set do not leave from this tab. */
  hold: Pick<Set<MessageId>, 'add' | 'delete'>;
};

export function createUserChanges({ store, services, queue, scheduled, hold, whenStored }: Deps) {
  /** Nobody is to get these any more, unless the gateway has them. A connection that broke would otherwise hand them to the next one. */
  function withdraw(ids: readonly (string | undefined)[]) {
    const known = ids.filter((id) => id !== undefined);
    if (known.length) services.session?.gateway.withdraw(known);
  }

  /**
   * When a conversation is cleared or deleted, or its person blocked. What unsends or edits a message still reaches those who have it,
   * and so does a timer while the conversation stands in the list.
   */
  async function dropConversation(did: Did): Promise<void> {
    await services.mediaOutbox.dropConversation(did);
    const isListed = findContact(store.get().contacts, did) !== undefined;
    const dropped = await queue.update((entries) => {
      const going = Object.values(entries).filter(
        (entry) => sameDid(entry.conversationId, did) && !(isForGood(entry) && (isListed || changesOf(entry))),
      );
      for (const { id } of going) delete entries[id];
      return going;
    });
    withdraw(dropped.map(envelopeIdOf));
  }

  /** On another device, or right before the page ended that would have dropped what waits for them. */
  async function dropBlocked(): Promise<void> {
    const { blockedPeers } = store.get();
    if (!blockedPeers.length) return;
    const texts = (await queue.getAll()).filter((entry) => !isForGood(entry));
    const dids = [...texts, ...(await services.mediaOutbox.getAll())].map(({ conversationId }) => conversationId);
    for (const did of new Set(dids)) if (isBlocked(blockedPeers, did)) await dropConversation(did);
  }

  return {
    withdraw,
    dropConversation,
    dropBlocked,

    /** Takes a deleted message out of the outbox. One that somebody may have is not sent again. */
    async takeBack(id: MessageId): Promise<void> {
      // In the order in which it would go: so it is found in one of them.
      if ((await services.mediaOutbox.takeBack(id)) || (await scheduled.dequeue(id))) return;
      const entry = await queue.dequeue(id);
      withdraw([entry && envelopeIdOf(entry)]);
    },

    /** What had left, and is gone from its conversation before that was ever stored, must not come back with the next page. */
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

    /** Of what is gone from the conversation. */
    async emptyQuotes(did: Did, isGone: IsGone): Promise<void> {
      await services.mediaOutbox.emptyQuotes(did, isGone);
      await queue.update((entries) => emptyWaitingQuotes(entries, did, isGone));
    },

    /**
     * Takes back a message that is unsent. True when it never left, so that nobody needs to hear of it: `show` has
     * changed its row by then. Until that is stored the word for the others waits in its place. If the page ends, it
     * takes effect here, and they do not know of what.
     */
    async unsend(id: MessageId, word: string, show: () => void): Promise<boolean> {
      if (await services.mediaOutbox.takeBack(id)) {
        show();
        return true;
      }
      await whenStored(id);
      const wordId = signalIdAfter(id);
      hold.add(wordId);
      try {
        const isUnseen = await queue.update((entries) => {
          const entry = entries[id];
          if (entry?.state.name !== 'written') return false;
          const { conversationId, isGroup, createdAt, state } = entry;
          delete entries[id];
          const common = { id: wordId, conversationId, isGroup, createdAt, attempts: 0, state };
          entries[wordId] = { ...common, text: word, notify: false };
          return true;
        });
        if (!isUnseen) return false;
        show();
        const saved = services.stateSaver.saveOrFail();
        await saved.then(() => queue.dequeue(wordId)).catch(() => undefined);
        return true;
      } finally {
        hold.delete(wordId);
      }
    },

    /**
     * Puts an edited message in its new words. True when it never left and now carries them; else the peer has to be
     * told.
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
