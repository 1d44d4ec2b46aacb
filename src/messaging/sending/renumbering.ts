/**
 * Readers file a message under the time that its id names, unless that is minutes away from the time at which the gateway took
 * it. So what was written by a wrong clock, or waited for long, gets another id here as well: all devices show it in one place.
 */
import type { Store } from '../../foundation/app';
import { sameDid } from '../../foundation/did';
import type { ChatMessage, CipherEnvelope, Did, MessageId } from '../../foundation/records';
import type { RelayEnvelope } from '../../gateway/wire';
import { encodeReactionControl, parsePeerControl } from '../../protocol/controlMessage';
import { messageContent } from '../../protocol/messageContent';
import { clampMessageId, decodeEnvelope, encodeRichMessage, envelopeExpiry } from '../../protocol/messageEnvelope';
import { messagesOf } from '../conversations';
import { causalEntryOf } from '../messageOrder';
import { findMessage, freeMessageId, sharedIdOf } from '../messageReducers';
import { isFleeting } from '../messageRules';
import type { Move } from '../moveRows';
import { moveDrafts } from '../stored/drafts';
import { type IsGone, withoutQuotesOf } from '../stored/lastingQuotes';
import type { StateSaver } from '../stored/stateSaver';
import type { Jobs, NewJob, QueueJob } from './persistentQueue';
import { moveOf, saidBy, writtenAt } from './waitingRows';

export type MessageOutboxEntry = QueueJob & {
  isGroup: boolean;
  /** As it travels: an envelope, or a control message. */
  text: string;
  /** Made once for a person; every further attempt sends the same. */
  encryptedEnvelope?: CipherEnvelope;
  /** The same of a text to a group. */
  fanout?: RelayEnvelope;
  /** How many sessions with its reader have begun since it waits: nobody can read what was encrypted before that. */
  sessions?: number;
  /** It had left before, and does so once more for a new session of its reader. */
  isAgain?: true;
  /** Written to the gateway at least once: somebody may have it. */
  handedOver?: true;
  /** When the gateway took it, where a full device has no room for the row that shows it. */
  takenAt?: number;
  /** How long a text stands that disappears. The time begins when it leaves. */
  lastsMs?: number;
  /** Under which its row stood before it was numbered anew. */
  formerId?: MessageId;
  /** Control traffic, which wakes nobody unless it is news, and has no status. */
  notify?: false;
  /** What it unsends or edits, as it was before. */
  former?: ChatMessage;
  /** The envelope of the text that it unsends, where nobody knows whether the gateway has that. */
  unanswered?: string;
  /** The gateway took it too late, unless it never got that text. So it goes once more, in the place of that envelope: the answer tells. */
  inPlaceOf?: { envelopeId: string; takenAt: number };
  /** Its readers refuse that, and it has yet to be undone here. */
  isTooLate?: true;
  /** Its writer has put it in other words, which nobody else needs to know. */
  editedAt?: number;
};

type NewEntry = NewJob<MessageOutboxEntry>;

/** Whether they are the same message, though one may get another time to disappear. */
const isSameText = (a: NewEntry, b: NewEntry): boolean =>
  sameDid(a.conversationId, b.conversationId) && decodeEnvelope(a.text).body === decodeEnvelope(b.text).body;

/** What leaves at once keeps the end that it was written with. */
const SAME_TIME_MS = 1_000;

type Deps = {
  store: Store;
  services: { stateSaver: Pick<StateSaver, 'moveMessages'> };
  now(): number;
  nextMessageId(): MessageId;
};

/** What speaks of a text that gets another id while it waits: nobody will know the former one. */
function withNewNames(text: string, newIds: ReadonlyMap<MessageId, MessageId>, me: Did): string {
  const newIdOf = (id: MessageId, author = me) => (sameDid(author, me) ? newIds.get(id) : undefined);
  const control = parsePeerControl(text);
  if (control?.kind === 'react') {
    const id = newIdOf(control.msgId, control.author);
    return id ? encodeReactionControl(id, control.emoji, control.author) : text;
  }
  const message = control ? undefined : decodeEnvelope(text);
  const id = message?.reply && newIdOf(message.reply.id, message.reply.senderDid);
  return message?.reply && id ? encodeRichMessage({ ...message, reply: { ...message.reply, id } }) : text;
}

export function createRenumbering({ store, services, now, nextMessageId }: Deps) {
  const placeOf = (id: MessageId, takenAt = id) => causalEntryOf(id, store.get().myIdentity?.did ?? '', takenAt);

  function move(moves: readonly Move[]) {
    store.together(() => {
      services.stateSaver.moveMessages(moves);
      store.set('composer', (composer) => {
        const { did, editing, replyTo } = composer;
        const toOf = (id?: MessageId) => moves.find((move) => move.did === did && move.from === id)?.to;
        const [edited, answered] = [toOf(editing?.id), toOf(replyTo?.msgId)];
        if (editing && edited) return { ...composer, editing: { ...editing, ...edited } };
        const isOwn = sameDid(replyTo?.author, store.get().myIdentity?.did);
        if (!replyTo || !answered || !isOwn) return composer;
        return { ...composer, replyTo: { ...replyTo, msgId: answered.claimedId ?? answered.id } };
      });
      store.set('drafts', (drafts) => moveDrafts(drafts, moves, store.get().myIdentity?.did));
    });
  }

  /** Behind texts that are filed by the time at which the gateway takes them: it would stand above these. */
  const outrun = new Set<MessageId>();
  const isFiledAnew = ({ id }: MessageOutboxEntry) => clampMessageId(id, now()) !== id;

  /** Whether the readers of a text that nobody has yet would file it elsewhere, or never see it. */
  const isStale = (entry: MessageOutboxEntry): boolean =>
    entry.notify !== false &&
    !entry.handedOver &&
    (outrun.has(entry.id) || isFiledAnew(entry) || (envelopeExpiry(entry.text) ?? Number.POSITIVE_INFINITY) <= now());

  return {
    isStale,

    /** Whether it has to wait until old texts in front of it are there, for a number that is later than their place. */
    mustWait(entry: MessageOutboxEntry, entries: readonly MessageOutboxEntry[]): boolean {
      const isOldInFront = (other: MessageOutboxEntry) =>
        other.conversationId === entry.conversationId &&
        other.createdAt < entry.createdAt &&
        other.handedOver === true &&
        !other.takenAt &&
        other.notify !== false &&
        isFiledAnew(other);
      const mustWait = entry.notify !== false && !entry.handedOver && entries.some(isOldInFront);
      if (mustWait) outrun.add(entry.id);
      return mustWait;
    },

    /** Tabs from the eighth on share their numbers, so another text may have this id. Then this one gets a new id. */
    besideOthers(entry: NewEntry, entries: Jobs<MessageOutboxEntry>): NewEntry {
      const other = entries[entry.id];
      if (!other || isSameText(other, entry)) return entry;
      if (entry.notify === false) return { ...entry, id: entry.id + Math.random() };
      let id = nextMessageId();
      while (entries[id]) id = nextMessageId();
      return writtenAt(entry, id);
    },

    /** It counts as written now that it leaves, and so does what waits behind it. Answers what has changed. */
    numberAnew(entries: Jobs<MessageOutboxEntry>): MessageOutboxEntry[] {
      const waiting = Object.values(entries).sort((a, b) => a.createdAt - b.createdAt);
      const dids = new Set(waiting.filter(isStale).map(({ conversationId }) => conversationId));
      const moving = waiting.filter(
        ({ conversationId, handedOver, notify }) => dids.has(conversationId) && !handedOver && notify !== false,
      );
      const { conversations } = store.get();
      const there = [...dids].flatMap((did) => messagesOf(conversations, did));
      // A friend may have written in the same moment.
      const taken = new Set([...waiting, ...there].map(({ id }) => id));
      for (const { id } of moving) {
        delete entries[id];
        outrun.delete(id);
      }
      const newIds = new Map<MessageId, MessageId>();
      const me = store.get().myIdentity?.did ?? '';
      const moved = moving.map((entry) => {
        const next = writtenAt(entry, freeMessageId(taken, nextMessageId()));
        taken.add(next.id);
        newIds.set(entry.id, next.id);
        return { ...next, text: withNewNames(next.text, newIds, me) };
      });
      for (const entry of Object.values(entries)) entry.text = withNewNames(entry.text, newIds, me);
      for (const entry of moved) entries[entry.id] = entry;
      return moved;
    },

    /**
     * The same text, or with the end that it gets by leaving now, and without the words of what was unsent a moment ago. What somebody may
     * have is never changed.
     */
    asItLeaves<E extends MessageOutboxEntry>(waiting: E): E {
      if (waiting.handedOver || waiting.notify === false) return waiting;
      const thread = messagesOf(store.get().conversations, waiting.conversationId);
      const row = thread.find((message) => message.isSelf && message.id === waiting.id);
      // The page may have ended right after that of its row was emptied.
      const isEmptied = row && messageContent(row).reply?.text === '';
      const isGone: IsGone = (name) => isEmptied || isFleeting(findMessage(thread, name) ?? {});
      const [entry = waiting] = withoutQuotesOf(isGone, [waiting]);
      const { text, lastsMs } = entry;
      if (lastsMs === undefined) return entry;
      const { expireAt = 0, ...message } = decodeEnvelope(text);
      const end = now() + lastsMs;
      if (Math.abs(end - expireAt) < SAME_TIME_MS) return entry;
      return { ...entry, text: encodeRichMessage({ ...message, expireAt: end }) };
    },

    /**
     * Its row says what leaves, also where the page ended that had just edited it. Unless it says something else by now: that is on its
     * way, too.
     */
    showLeaving({ text: before }: MessageOutboxEntry, entry: MessageOutboxEntry): void {
      const { conversationId: did, id, text, notify } = entry;
      const row = messagesOf(store.get().conversations, did).find((message) => message.isSelf && message.id === id);
      if (notify === false || !row || row.recalled || row.text === text) return;
      if (row.text !== before && row.isEdited) return;
      move([{ did, from: id, to: { id, ...saidBy(entry) } }]);
    },

    /** Once that is stored. */
    showAnew: (changed: readonly MessageOutboxEntry[]): void =>
      move(changed.map(moveOf).map((one) => ({ ...one, to: { ...one.to, causalEntry: placeOf(one.to.id) } }))),

    /** The time of this attempt, if its reader has had it since an earlier one, and filed it by that. */
    filedBefore({ id, conversationId: did }: MessageOutboxEntry): number | undefined {
      const row = messagesOf(store.get().conversations, did).find((message) => message.isSelf && message.id === id);
      const said = row?.reported ?? row?.status;
      return said === 'delivered' || said === 'read' ? now() : undefined;
    },

    /**
     * Files anew what the gateway has. If it was written into a dead line, it was taken long after it was numbered. Its
     * id stays the one that both sides know. What its reader has filed already stays where the gateway no longer knows
     * of that, unless an earlier text has just been moved behind it, or a clock that ran ahead has numbered it: nobody
     * files anything later than it was taken.
     */
    fileAnew({ id, conversationId: did, notify }: MessageOutboxEntry, takenAt: number, filedBefore = Infinity): void {
      if (notify === false) return;
      const messages = messagesOf(store.get().conversations, did);
      const row = messages.find((message) => message.isSelf && message.id === id);
      // It may have been moved before: then it was sent again.
      const claimedId = row ? sharedIdOf(row) : id;
      const filedId = clampMessageId(claimedId, takenAt);
      const causalEntry = placeOf(filedId, takenAt);
      if (!row) return;
      if (filedId === id) {
        // Its readers see it where it came, though they keep the number of a clock that was a little fast.
        if (causalEntry?.wallTime !== placeOf(id)?.wallTime) move([{ did, from: id, to: { id, causalEntry } }]);
        return;
      }
      const isBehind = (other: ChatMessage) => other.isSelf && other.id > id && sharedIdOf(other) < claimedId;
      if (filedBefore <= takenAt && id < takenAt && !messages.some(isBehind)) return;
      const free = freeMessageId(new Set(messages.map((message) => message.id)), filedId);
      move([{ did, from: id, to: { id: free, claimedId, causalEntry } }]);
    },
  };
}
