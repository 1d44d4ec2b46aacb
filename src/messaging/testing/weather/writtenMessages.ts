/**
 * Records every message of a random simulation, and what its users may expect of it. A message is known by the beginning of its text,
 * because edits only add to the end.
 */
import type { ChatMessage } from '../../../foundation/records';
import { parsePeerControl } from '../../../protocol/controlMessage';
import { parseMediaDescriptor, parsePendingMedia } from '../../../protocol/media';
import { decodeEnvelope } from '../../../protocol/messageEnvelope';
import type { App } from './tab';

/**
 * A message or change that was made longer ago than this has certainly been sent, because no simulated phone is offline or has a full disk
 * for so long. Time in which all phones sleep does not count.
 */
const TEST_MESSAGE_CERTAINLY_SENT_AFTER_MS = 15_000;

type WrittenMessage = {
  by: string;
  /** True if the app has told the writer that this message is sent or will be sent. */
  isPromised?: true;
  isUnsent?: true;
  /** The users who deleted this message for themselves, or lost it with a phone. The others keep it. */
  isGoneFor: Set<string>;
  disappears?: true;
  seenBy: Set<string>;
  /** When each user last wrote, edited, unsent or reacted to this message. */
  changedAt: Map<string, number>;
  /** True if the writer's app showed this message as failed. Its writer may have sent it again. */
  hasFailed?: true;
  /**
   * True if the writer's app showed this message as delivered before any reader had it. Not noted for messages that have failed: when their
   * writer sends them again, a receipt for a later message can be on its way, and covers them, too.
   */
  isReportedEarly?: true;
  /** The envelopes of the message, and of its edits and unsendings. */
  envelopeIds: Set<string>;
};
export type Texts = ReturnType<typeof createTexts>;

/** The text of a message, or the name of its file. */
export function bodyOf({ text }: Pick<ChatMessage, 'text'>): string {
  const { body } = decodeEnvelope(text);
  return (parsePendingMedia(body) ?? parseMediaDescriptor(body))?.name ?? body;
}
export const nameOf = (body: string): string => /^[a-z]+\d+/.exec(body)?.[0] ?? body;

export function createTexts() {
  const all = new Map<string, WrittenMessage>();
  /** Every text that users have read in messages of others. */
  const wordsRead = new Set<string>();
  const unsentOffline: string[] = [];
  /** Finds a message by its writer and id. */
  const byId = new Map<string, WrittenMessage>();
  const of = (body: string): WrittenMessage => {
    const text = all.get(nameOf(body));
    if (!text) throw new Error(`Nobody wrote "${body}"`);
    return text;
  };
  return {
    all,
    of,
    next(by: string): string {
      const name = `${by}${all.size + 1}`;
      const changedAt = new Map([[by, Date.now()]]);
      all.set(name, { by, isGoneFor: new Set(), seenBy: new Set(), changedAt, envelopeIds: new Set() });
      return name;
    },
    /** Records which envelope contains a message, edit or unsending, when a user's device encrypts it. */
    encrypted(by: string, envelopeId: string, words: string): void {
      const control = parsePeerControl(words);
      const { id } = decodeEnvelope(words);
      const text = control ? undefined : all.get(nameOf(bodyOf({ text: words })));
      if (text) byId.set(`${by} ${id}`, text);
      const changed =
        control?.kind === 'recall' || control?.kind === 'edit' ? byId.get(`${by} ${control.msgId}`) : text;
      changed?.envelopeIds.add(envelopeId);
    },
    /**
     * Waits for the result of `sending`. If it did not fail, notes that the message has to arrive. If the page closes before, nothing is
     * noted.
     */
    async promised(body: string, sending: Promise<unknown>): Promise<void> {
      const outcome = await sending;
      if (outcome !== 'refused' && outcome !== 'failed') of(body).isPromised = true;
    },
    /**
     * Call this after all phones have slept for `ms`. Nothing could be sent in this time, so it does not count towards the age of messages
     * and changes.
     */
    slept(ms: number) {
      for (const { changedAt } of all.values()) for (const [by, at] of changedAt) changedAt.set(by, at + ms);
    },
    changed: (body: string, by: string) => void of(body).changedAt.set(by, Date.now()),
    unsent(body: string) {
      of(body).isUnsent = true;
    },
    /** Notes a text that nobody may ever read, because its writer was offline from before writing it until after unsending it. */
    unsentOffline: (body: string) => void unsentOffline.push(body),
    readThoughUnsentOffline: () => unsentOffline.filter((body) => wordsRead.has(body)),
    deleted: (body: string, by: string) => void of(body).isGoneFor.add(by),
    /**
     * The user has moved to a new phone, with or without their chats. Messages and changes that the former phone had yet to send are lost.
     * Without the chats, the new phone gets only messages that the user has never seen.
     */
    movedBy(by: string, withChats: boolean) {
      const isRecent = (at = 0) => Date.now() - at < TEST_MESSAGE_CERTAINLY_SENT_AFTER_MS;
      for (const { by: writer, seenBy, isGoneFor, changedAt } of all.values()) {
        const isLost = isRecent(changedAt.get(by)) || (writer === by && seenBy.size < 2);
        if (isLost || (!withChats && seenBy.has(by))) isGoneFor.add(by);
      }
    },
    /** From now on, records every message that this browser tab shows to the person. */
    watch(person: string, { store }: Pick<App, 'store'>) {
      let last: unknown;
      const look = () => {
        const { conversations } = store.get();
        if (conversations === last) return;
        last = conversations;
        for (const row of Object.values(conversations).flat()) {
          const text = row.isSystem || row.recalled ? undefined : all.get(nameOf(bodyOf(row)));
          if (!text) continue;
          if (row.expireAt) text.disappears = true;
          text.seenBy.add(person);
          if (text.by !== person) wordsRead.add(bodyOf(row));
          if (row.status === 'failed') text.hasFailed = true;
          const isDelivered = row.status === 'delivered' || row.status === 'read';
          if (isDelivered && text.seenBy.size < 2 && !text.hasFailed) text.isReportedEarly = true;
        }
      };
      look();
      store.subscribe(look);
    },
  };
}
