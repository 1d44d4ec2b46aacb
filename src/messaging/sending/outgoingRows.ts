/** How sending changes a message in its conversation: its place, status and expiry. The message id never changes. */
import type { Store } from '../../foundation/app';
import type { ChatMessage, Did, Time } from '../../foundation/records';
import type { Accepted } from '../../gateway/connectionRequest';
import { messageContent } from '../../protocol/messageContent';
import { decodeEnvelope, EDIT_WINDOW_MS, encodeRichMessage } from '../../protocol/messageEnvelope';
import { messagesOf } from '../conversations';
import { readSentIds } from '../messageGaps';
import { isWaiting, placeOf, placeTaken, shownAt, standingAt } from '../messageOrder';
import { findMessage, sharedIdOf } from '../messageReducers';
import { isTemporary } from '../messageRules';
import type { StateSaver } from '../stored/stateSaver';
import { type IsGone, withoutQuotesOf } from '../stored/withoutRemovedQuotes';
import { changesOf, type MessageOutboxEntry } from './entryState';
import type { Jobs } from './persistentQueue';
import { contentFromEntry } from './waitingMessages';

/**
 * A disappearing message lasts from the moment at which it is sent. But if it is sent less than this long after it was written, its expiry
 * does not change.
 */
const KEEP_MESSAGE_EXPIRY_IF_SENT_WITHIN_MS = 1_000;
/** An unsending or edit that the gateway accepts within this time is never marked as pending. */
const SHOW_EDIT_OR_UNSEND_AS_PENDING_AFTER_MS = 2_000;

type Deps = {
  store: Store;
  services: { stateSaver: Pick<StateSaver, 'changeMessages'> };
  now(): number;
  update<T>(change: (entries: Jobs<MessageOutboxEntry>) => T): Promise<T>;
};

type Attempt = Pick<MessageOutboxEntry, 'id' | 'conversationId' | 'notify' | 'isAgain'>;
type Answer = { isDoubted?: boolean; leftAt?: Time; arrivedBefore?: Time };

/**
 * Whether a receipt proves that a reader has this message of the user. A receipt covers all lower ids, also those of messages that were
 * sent after it, such as a failed message that the user has sent again. So it proves nothing about those.
 */
export function hasCertainlyArrived(messages: readonly ChatMessage[], did: Did, message: ChatMessage): boolean {
  const isDelivered = ({ status }: ChatMessage) => status === 'delivered' || status === 'read';
  // Until the gateway has confirmed a message, receipts for later ones are only noted in `reported`. So this receipt named the message.
  if (isDelivered(message) && message.takenAt === undefined) return true;
  const isCovered = (row: ChatMessage) => row.isSelf && (row.reported !== undefined || isDelivered(row));
  if (!isCovered(message)) return false;
  const newest = Math.max(...messages.filter(isCovered).map(sharedIdOf));
  const sent = readSentIds(did);
  return sent.indexOf(sharedIdOf(message)) <= sent.indexOf(newest);
}

export function createOutgoingRows({ store, services, now, update }: Deps) {
  /** Finds the message of an outbox entry in its conversation. Returns undefined for signals, which are not listed there. */
  function rowOf({ id, conversationId, notify }: Attempt): ChatMessage | undefined {
    if (notify === false) return undefined;
    return messagesOf(store.get().conversations, conversationId).find((row) => row.isSelf && row.id === id);
  }

  /** Returns the place of a message in the chat, but never one above messages that the user had written before it. */
  const belowEarlierMessages = (place: Time, { id }: ChatMessage, did: Did): Time =>
    Math.max(
      place,
      ...messagesOf(store.get().conversations, did).map((row) =>
        row.isSelf && row.id < id && row.takenAt ? shownAt(row) : 0,
      ),
    );

  /** Marks a message whose unsending or edit is pending, or removes that mark. */
  function markChange(entry: MessageOutboxEntry, isWaiting: boolean): void {
    const { conversationId: did } = entry;
    const former = changesOf(entry)?.former;
    const row = former && rowOf({ id: former.id, conversationId: did, notify: undefined });
    // Don't store again that an unsending or edit is pending if this tab already shows that. But always store when it is not pending any
    // more, because another tab may still show it as pending.
    if (!row || (isWaiting && row.isChangeWaiting)) return;
    services.stateSaver.changeMessages([{ did, id: row.id, to: { isChangeWaiting: isWaiting || undefined } }]);
  }

  /** Marks an unsending or edit as pending, unless another tab has sent it by now. */
  async function markPending(entry: MessageOutboxEntry): Promise<void> {
    if (!changesOf(entry)) return;
    const mark = update((entries) => entries[entry.id] && markChange(entry, true));
    await mark.catch((error) => console.warn('[MessageOutbox] a change is not marked as pending', error));
  }

  const pendingMarks = () =>
    Object.entries(store.get().conversations).flatMap(([did, messages]) =>
      messages.flatMap(({ id, isChangeWaiting }) =>
        isChangeWaiting ? { did, id, to: { isChangeWaiting: undefined } } : [],
      ),
    );

  return {
    /**
     * Prepares a message that is sent for the first time: the time of a disappearing message begins now, and the quote is emptied if the
     * quoted message was unsent. A message that its reader may already have is not changed.
     */
    prepareToSend<E extends MessageOutboxEntry>(waiting: E): E {
      if (waiting.state.name !== 'written' || waiting.notify === false) return waiting;
      const thread = messagesOf(store.get().conversations, waiting.conversationId);
      const row = rowOf(waiting);
      // If the quoted message was unsent, the quote is empty in the conversation. The outbox entry may still have its text, if the page was
      // closed too early.
      const isEmptied = row && messageContent(row).reply?.text === '';
      const isGone: IsGone = (name) => isEmptied || isTemporary(findMessage(thread, name) ?? {});
      const [entry = waiting] = withoutQuotesOf(isGone, [waiting]);
      const { expireAt, ...message } = decodeEnvelope(entry.text);
      if (expireAt === undefined) return entry;
      // The id is the time at which the message was written, so the message lasts from `entry.id` to `expireAt`.
      const end = now() + expireAt - entry.id;
      if (Math.abs(end - expireAt) < KEEP_MESSAGE_EXPIRY_IF_SENT_WITHIN_MS) return entry;
      return { ...entry, text: encodeRichMessage({ ...message, expireAt: end }) };
    },

    /**
     * Shows the message as it is sent. It can differ from the one in the conversation if the page was closed right after an edit. A newer
     * edit in the conversation stays, because it will be sent as well.
     */
    showSentVersion({ text: before }: MessageOutboxEntry, entry: MessageOutboxEntry): void {
      const row = rowOf(entry);
      if (!row || row.recalled || row.text === entry.text || (row.text !== before && row.isEdited)) return;
      services.stateSaver.changeMessages([{ did: entry.conversationId, id: entry.id, to: contentFromEntry(entry) }]);
    },

    /** Moves a failed message in the chat to the time at which it failed, so that it does not stand above what others wrote meanwhile. */
    showFailed({ id, conversationId: did, notify }: Pick<Attempt, 'id' | 'conversationId' | 'notify'>): void {
      const row = rowOf({ id, conversationId: did, notify });
      if (!row || !isWaiting(row)) return;
      services.stateSaver.changeMessages([
        { did, id, to: { causalEntry: standingAt(placeOf(id, now()), row.senderDid) } },
      ]);
    },

    markPending,

    /** Removes the "pending" mark of an unsending or edit, because the gateway has it. */
    unmarkPending: (entry: MessageOutboxEntry): void => markChange(entry, false),

    hasMarks: (): boolean => pendingMarks().length > 0,

    /**
     * Removes "pending" marks of unsendings and edits that no longer wait. Such marks can be left over if one tab sets the mark while
     * another tab notes that the gateway has accepted the change.
     */
    removeOldMarks(entries: Jobs<MessageOutboxEntry>): void {
      const waiting = new Set(Object.values(entries).map((entry) => changesOf(entry)?.former.id));
      const old = pendingMarks().filter(({ id }) => !waiting.has(id));
      if (old.length) services.stateSaver.changeMessages(old);
    },

    /** Marks an unsending or edit as pending if the gateway refuses it for now, or does not answer within two seconds. */
    async markIfSlow(entry: MessageOutboxEntry, accepted: Promise<Accepted>): Promise<void> {
      if (!changesOf(entry)) return;
      const timer = setTimeout(() => void markPending(entry), SHOW_EDIT_OR_UNSEND_AS_PENDING_AFTER_MS);
      const isTaken = await accepted.catch(() => false);
      clearTimeout(timer);
      if (!isTaken) await markPending(entry);
    },

    /**
     * To be called when an attempt to send a message begins. Returns the present time if the reader already has the message from an earlier
     * attempt, otherwise undefined.
     */
    arrivedBefore(entry: MessageOutboxEntry): number | undefined {
      const [row, did] = [rowOf(entry), entry.conversationId];
      return row && hasCertainlyArrived(messagesOf(store.get().conversations, did), did, row) ? now() : undefined;
    },

    /**
     * Called when the gateway has accepted a message. Moves the message to the place where its readers see it. A message that was sent
     * again keeps its place. `isDoubted`: the gateway doubts its own clock. `arrivedBefore`: when this attempt to send the message began,
     * if the reader already had it then.
     */
    noteTaken(
      { id, conversationId: did, notify, isAgain }: Attempt,
      answeredAt: Time,
      { isDoubted = false, leftAt = answeredAt, arrivedBefore = Number.POSITIVE_INFINITY }: Answer,
    ): void {
      const row = rowOf({ id, conversationId: did, notify });
      if (!row) return;
      if (row.takenAt !== undefined) {
        // The message was sent again. Tell the other tabs, which still show it as "sending". They may not find out from the disk, because
        // its status there can have been "sent" all the time.
        const to = { status: row.reported ?? 'sent', reported: undefined } as const;
        if (row.status === 'sending') services.stateSaver.changeMessages([{ did, id, to }]);
        return;
      }
      // If the reader had the message before this attempt, the gateway had accepted it earlier, but has forgotten that. It now names a
      // later time than the one that the reader knows.
      const isForgotten = arrivedBefore <= answeredAt;
      const takenAt = isAgain || isForgotten ? Math.min(leftAt, answeredAt) : answeredAt;
      const left = isDoubted ? placeOf(id, leftAt) : placeTaken(placeOf(id, leftAt), takenAt);
      const place = isForgotten ? belowEarlierMessages(left, row, did) : left;
      const causalEntry = place === sharedIdOf(row) ? undefined : standingAt(place, row.senderDid);
      const isLong = takenAt - leftAt > EDIT_WINDOW_MS;
      services.stateSaver.changeMessages([
        { did, id, to: { takenAt, causalEntry, leftAt: isLong ? leftAt : undefined } },
      ]);
    },
  };
}

export type OutgoingRows = ReturnType<typeof createOutgoingRows>;
