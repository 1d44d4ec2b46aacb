/** What was written in a schedule, and what its people may expect of it. Each text is known by its first words, which edits leave alone. */
import type { ChatMessage } from '../../../foundation/records';
import { decodeEnvelope } from '../../../protocol/messageEnvelope';
import type { App } from './tab';

type Text = {
  by: string;
  /** Its writer was told that it has left, or will. */
  isPromised?: true;
  isUnsent?: true;
  /** On this device alone, or with a phone that is gone: the others keep it. */
  isGoneFor: Set<string>;
  /** It has a timer. */
  disappears?: true;
  seenBy: Set<string>;
  /** Its writer read that it had arrived before anybody had it. */
  isReportedEarly?: true;
};
export type Texts = ReturnType<typeof createTexts>;

export const bodyOf = ({ text }: ChatMessage): string => decodeEnvelope(text).body;
export const nameOf = (body: string): string => /^[a-z]+\d+/.exec(body)?.[0] ?? body;

export function createTexts() {
  const all = new Map<string, Text>();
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
      all.set(name, { by, isGoneFor: new Set(), seenBy: new Set() });
      return name;
    },
    /** Unless the page ended before it answered. */
    async promised(body: string, sending: Promise<unknown>): Promise<void> {
      const outcome = await sending;
      if (outcome !== 'refused' && outcome !== 'failed') of(body).isPromised = true;
    },
    unsent(body: string) {
      of(body).isUnsent = true;
    },
    deleted: (body: string, by: string) => void of(body).isGoneFor.add(by),
    /** To a new phone. What nobody had from the old one may be lost with it; what its user had not seen there still comes. */
    movedBy(by: string, withChats: boolean) {
      for (const { by: writer, seenBy, isGoneFor } of all.values())
        if (writer === by ? !withChats || seenBy.size < 2 : !withChats && seenBy.has(by)) isGoneFor.add(by);
    },
    /** Follows what one page shows. */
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
          if ((row.status === 'delivered' || row.status === 'read') && text.seenBy.size < 2)
            text.isReportedEarly = true;
        }
      };
      look();
      store.subscribe(look);
    },
  };
}
