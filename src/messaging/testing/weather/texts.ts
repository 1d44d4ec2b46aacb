/** Every message of a schedule and what its users may expect of it. Edits only add to its words, so that the first of them name it. */
import type { ChatMessage } from '../../../foundation/records';
import { parsePeerControl } from '../../../protocol/controlMessage';
import { decodeEnvelope } from '../../../protocol/messageEnvelope';
import type { App } from './tab';

/** Longer than a phone is offline or has a full disk, while its user is awake. */
const LEAVES_WITHIN_MS = 15_000;

type Text = {
  by: string;
  /** Its writer was told that it is sent, or will be. */
  isPromised?: true;
  isUnsent?: true;
  /** Who deleted it for themselves, or lost it with a phone. The others keep it. */
  isGoneFor: Set<string>;
  /** It has a timer. */
  disappears?: true;
  seenBy: Set<string>;
  /** When each user last did something to it. */
  changedAt: Map<string, number>;
  /** Its writer read that it had arrived before anybody had it. */
  isReportedEarly?: true;
  /** In which it left, and what unsends or edits it. */
  envelopeIds: Set<string>;
};
export type Texts = ReturnType<typeof createTexts>;

export const bodyOf = ({ text }: ChatMessage): string => decodeEnvelope(text).body;
export const nameOf = (body: string): string => /^[a-z]+\d+/.exec(body)?.[0] ?? body;

export function createTexts() {
  const all = new Map<string, Text>();
  /** All that anybody has read of others. */
  const wordsRead = new Set<string>();
  const keptBack: string[] = [];
  /** By writer and id. */
  const byId = new Map<string, Text>();
  const of = (body: string): Text => {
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
    /** Their device has encrypted this. */
    encrypted(by: string, envelopeId: string, words: string): void {
      const control = parsePeerControl(words);
      const { id, body } = decodeEnvelope(words);
      const text = control ? undefined : all.get(nameOf(body));
      if (text) byId.set(`${by} ${id}`, text);
      const changed =
        control?.kind === 'recall' || control?.kind === 'edit' ? byId.get(`${by} ${control.msgId}`) : text;
      changed?.envelopeIds.add(envelopeId);
    },
    /** Does nothing if the page closes before sending answers. */
    async promised(body: string, sending: Promise<unknown>): Promise<void> {
      const outcome = await sending;
      if (outcome !== 'refused' && outcome !== 'failed') of(body).isPromised = true;
    },
    /** All phones were off for so long, and nothing left meanwhile. */
    slept(ms: number) {
      for (const { changedAt } of all.values()) for (const [by, at] of changedAt) changedAt.set(by, at + ms);
    },
    changed: (body: string, by: string) => void of(body).changedAt.set(by, Date.now()),
    unsent(body: string) {
      of(body).isUnsent = true;
    },
    /** Its writer had no connection from before these words were written until they were unsent. */
    keptBack: (body: string) => void keptBack.push(body),
    readThoughKeptBack: () => keptBack.filter((body) => wordsRead.has(body)),
    deleted: (body: string, by: string) => void of(body).isGoneFor.add(by),
    /** To a new phone. Messages and changes that had yet to leave the old one are lost. Without chats, only what the user had not seen comes again. */
    movedBy(by: string, withChats: boolean) {
      const isRecent = (at = 0) => Date.now() - at < LEAVES_WITHIN_MS;
      for (const { by: writer, seenBy, isGoneFor, changedAt } of all.values()) {
        const isLost = isRecent(changedAt.get(by)) || (writer === by && seenBy.size < 2);
        if (isLost || (!withChats && seenBy.has(by))) isGoneFor.add(by);
      }
    },
    /** Notes what a page shows from now on. */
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
          if ((row.status === 'delivered' || row.status === 'read') && text.seenBy.size < 2)
            text.isReportedEarly = true;
        }
      };
      look();
      store.subscribe(look);
    },
  };
}
