import type { Query, Store } from './store/store';

/** The other gateways on the same database. What gateways tell each other is short: who has new messages, but not the messages. */
export type Siblings = {
  /**
   * The name of this process among the gateways. It changes with each start, and ends with the names of the builds of the page that this
   * gateway has.
   */
  readonly own: string;
  /**
   * Sends a message to one of the other gateways, or to all of them, but not to this one. Messages arrive in the order in which they were
   * sent.
   */
  tell(topic: string, text: string, to?: string): void;
  /**
   * Sends a message to all gateways, including this one, as soon as others can read what `query` writes. `query` has to be that of
   * `Store.alone`. Then all gateways receive the messages about the same thing in the same order.
   */
  announce(query: Query, topic: string, text: string): Promise<void>;
  hear(topic: string, run: (text: string, from: string) => void): void;
  /**
   * `run` is called when messages from other gateways may have been missed since a certain time. Code that remembers the state of other
   * gateways then has to read it again.
   */
  onGap(run: (since: number) => void): void;
  /** `run` is called on all remaining gateways when another gateway has stopped, does not answer, or is back after that. */
  onGone(run: (name: string) => void): void;
  /** The builds of the page that each running gateway has, including this one. */
  builds(): Promise<string[]>;
};

/** Used by a gateway that has no others. Its announcements only reach itself. */
export function noSiblings({ committed }: Pick<Store, 'committed'>): Siblings {
  const heard = new Map<string, (text: string, from: string) => void>();
  return {
    own: '',
    tell() {},
    async announce(_, topic, text) {
      committed().then(
        () => heard.get(topic)?.(text, ''),
        // The data could not be written. The code that writes it reports the error.
        () => {},
      );
    },
    hear: (topic, run) => void heard.set(topic, run),
    onGap() {},
    onGone() {},
    builds: async () => [],
  };
}
