/** What becomes of a text and its row as it leaves. Its id stays the one that it was given when it was written. */
import type { Store } from '../../foundation/app';
import type { ChatMessage, Did, Time } from '../../foundation/records';
import type { Accepted } from '../../gateway/connectionRequest';
import { messageContent } from '../../protocol/messageContent';
import { decodeEnvelope, EDIT_WINDOW_MS, encodeRichMessage } from '../../protocol/messageEnvelope';
import { messagesOf } from '../conversations';
import { isWaiting, placeOf, placeTaken, shownAt, standingAt } from '../messageOrder';
import { findMessage, sharedIdOf } from '../messageReducers';
import { isFleeting } from '../messageRules';
import { type IsGone, withoutQuotesOf } from '../stored/lastingQuotes';
import type { StateSaver } from '../stored/stateSaver';
import { changesOf, type MessageOutboxEntry } from './entryState';
import type { Jobs } from './persistentQueue';
import { saidBy } from './waitingRows';

/** What leaves at once keeps the end that it was written with. */
const SAME_TIME_MS = 1_000;
/** An unsending or edit that the gateway takes within this time is never marked as pending. */
const MOMENT_MS = 2_000;

type Deps = {
  store: Store;
  services: { stateSaver: Pick<StateSaver, 'changeMessages'> };
  now(): number;
  update<T>(change: (entries: Jobs<MessageOutboxEntry>) => T): Promise<T>;
};

type Attempt = Pick<MessageOutboxEntry, 'id' | 'conversationId' | 'notify' | 'isAgain'>;
type Answer = { isDoubted?: boolean; leftAt?: Time; arrivedBefore?: Time };

export function createLeavingRows({ store, services, now, update }: Deps) {
  /** Signals have none. */
  function rowOf({ id, conversationId, notify }: Attempt): ChatMessage | undefined {
    if (notify === false) return undefined;
    return messagesOf(store.get().conversations, conversationId).find((row) => row.isSelf && row.id === id);
  }

  /** What its writer had sent before may stand lower than its readers have it: nobody knows whether they had it since an earlier attempt. */
  const behindFormer = (place: Time, former: ChatMessage, did: Did): Time =>
    Math.max(
      place,
      ...messagesOf(store.get().conversations, did).map((row) =>
        row.isSelf && sharedIdOf(row) < sharedIdOf(former) && row.takenAt ? shownAt(row) : 0,
      ),
    );

  /** Whether others have yet to hear of an unsending or edit. */
  function markChange(entry: MessageOutboxEntry, isWaiting: boolean): void {
    const { conversationId: did } = entry;
    const former = changesOf(entry)?.former;
    const row = former && rowOf({ id: former.id, conversationId: did, notify: undefined });
    // Another tab may show the mark, though this one has yet to hear of it.
    if (!row || (isWaiting && row.isChangeWaiting)) return;
    services.stateSaver.changeMessages([{ did, id: row.id, to: { isChangeWaiting: isWaiting || undefined } }]);
  }

  /** Marks an unsending or edit as pending, unless another tab has sent it by now. */
  async function showWaitingChange(entry: MessageOutboxEntry): Promise<void> {
    if (!changesOf(entry)) return;
    const mark = update((entries) => entries[entry.id] && markChange(entry, true));
    await mark.catch((error) => console.warn('[MessageOutbox] a change is not marked as pending', error));
  }

  const marked = () =>
    Object.entries(store.get().conversations).flatMap(([did, messages]) =>
      messages.flatMap(({ id, isChangeWaiting }) =>
        isChangeWaiting ? { did, id, to: { isChangeWaiting: undefined } } : [],
      ),
    );

  return {
    /**
     * The same text, or with the end that it gets by leaving now, and without the words of what was unsent a moment ago. What somebody may
     * have is never changed.
     */
    asItLeaves<E extends MessageOutboxEntry>(waiting: E): E {
      if (waiting.state.name !== 'written' || waiting.notify === false) return waiting;
      const thread = messagesOf(store.get().conversations, waiting.conversationId);
      const row = rowOf(waiting);
      // The page may have ended right after that of its row was emptied.
      const isEmptied = row && messageContent(row).reply?.text === '';
      const isGone: IsGone = (name) => isEmptied || isFleeting(findMessage(thread, name) ?? {});
      const [entry = waiting] = withoutQuotesOf(isGone, [waiting]);
      const { expireAt, ...message } = decodeEnvelope(entry.text);
      if (expireAt === undefined) return entry;
      // It lasts as long as lies between its id and its end.
      const end = now() + expireAt - entry.id;
      if (Math.abs(end - expireAt) < SAME_TIME_MS) return entry;
      return { ...entry, text: encodeRichMessage({ ...message, expireAt: end }) };
    },

    /**
     * Its row says what leaves, also where the page ended that had just edited it. Unless it says something else by now: that is on its
     * way, too.
     */
    showLeaving({ text: before }: MessageOutboxEntry, entry: MessageOutboxEntry): void {
      const row = rowOf(entry);
      if (!row || row.recalled || row.text === entry.text || (row.text !== before && row.isEdited)) return;
      services.stateSaver.changeMessages([{ did: entry.conversationId, id: entry.id, to: saidBy(entry) }]);
    },

    /** It stands where it failed, in all tabs, and not above what others have said since it was written. */
    showFailed({ id, conversationId: did, notify }: Pick<Attempt, 'id' | 'conversationId' | 'notify'>): void {
      const row = rowOf({ id, conversationId: did, notify });
      if (!row || !isWaiting(row)) return;
      services.stateSaver.changeMessages([
        { did, id, to: { causalEntry: standingAt(placeOf(id, now()), row.senderDid) } },
      ]);
    },

    showWaitingChange,

    /** Others have heard of an unsending or edit. */
    showChangeTaken: (entry: MessageOutboxEntry): void => markChange(entry, false),

    hasMarks: (): boolean => marked().length > 0,

    /** One tab may mark a change while another one is noting that the gateway has it, or end before its mark is removed. */
    removeOldMarks(entries: Jobs<MessageOutboxEntry>): void {
      const waiting = new Set(Object.values(entries).map((entry) => changesOf(entry)?.former.id));
      const old = marked().filter(({ id }) => !waiting.has(id));
      if (old.length) services.stateSaver.changeMessages(old);
    },

    /** Marks an unsending or edit as pending if the gateway takes longer than a moment, or does not take it now. */
    async showSlowChange(entry: MessageOutboxEntry, accepted: Promise<Accepted>): Promise<void> {
      if (!changesOf(entry)) return;
      const timer = setTimeout(() => void showWaitingChange(entry), MOMENT_MS);
      const isTaken = await accepted.catch(() => false);
      clearTimeout(timer);
      if (!isTaken) await showWaitingChange(entry);
    },

    /** The time of this attempt, if its reader has had it since an earlier one. */
    arrivedBefore(entry: MessageOutboxEntry): number | undefined {
      const row = rowOf(entry);
      const said = row?.reported ?? row?.status;
      return said === 'delivered' || said === 'read' ? now() : undefined;
    },

    /**
     * The row goes where its readers have it. `isDoubted`: the gateway doubts its clock. `arrivedBefore`: see `HandedOver`. A text that left
     * once more keeps its place.
     */
    noteTaken(
      { id, conversationId: did, notify, isAgain }: Attempt,
      answeredAt: Time,
      { isDoubted = false, leftAt = answeredAt, arrivedBefore = Number.POSITIVE_INFINITY }: Answer,
    ): void {
      const row = rowOf({ id, conversationId: did, notify });
      if (!row) return;
      if (row.takenAt !== undefined) {
        // Other tabs have heard that it leaves once more. What is stored says "sent" as it did before that, so they would not see any news there.
        const to = { status: row.reported ?? 'sent', reported: undefined } as const;
        if (row.status === 'sending') services.stateSaver.changeMessages([{ did, id, to }]);
        return;
      }
      // The gateway has forgotten since that it took this text, and names a later time than its reader has.
      const isForgotten = arrivedBefore <= answeredAt;
      const takenAt = isAgain || isForgotten ? Math.min(leftAt, answeredAt) : answeredAt;
      const left = isDoubted ? placeOf(id, leftAt) : placeTaken(placeOf(id, leftAt), takenAt);
      const place = isForgotten ? behindFormer(left, row, did) : left;
      const causalEntry = place === sharedIdOf(row) ? undefined : standingAt(place, row.senderDid);
      const isLong = takenAt - leftAt > EDIT_WINDOW_MS;
      services.stateSaver.changeMessages([
        { did, id, to: { takenAt, causalEntry, leftAt: isLong ? leftAt : undefined } },
      ]);
    },
  };
}

export type LeavingRows = ReturnType<typeof createLeavingRows>;
