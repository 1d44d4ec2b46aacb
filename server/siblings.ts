import type { Query, Store } from './store/store';

/**
 * How gateways with the same database talk to each other. For example, they say who has new envelopes. The envelopes themselves are only in
 * the database.
 */
export type Siblings = {
  /**
   * The name of this gateway process. It is different after each start. It ends with the names of the builds of the page that this gateway
   * has.
   */
  readonly own: string;
  /** Sends a message to the gateway `to`, or to all other gateways. Messages arrive in the order in which they were sent. */
  tell(topic: string, text: string, to?: string): void;
  /**
   * Sends a message to all gateways, including this one. It arrives when the data that `query` has written can be read by others. `query`
   * has to be the one that `Store.alone` passes to its callback. Its lock makes sure that all gateways get messages about the same data in
   * the same order.
   */
  announce(query: Query, topic: string, text: string): Promise<void>;
  hear(topic: string, run: (text: string, from: string) => void): void;
  /**
   * `run` is called when messages from other gateways may have been lost since the time `since`. Code that remembers what other gateways
   * have said then has to read it from the database again.
   */
  onGap(run: (since: number) => void): void;
  /**
   * `run` is called when another gateway has stopped or does not respond any more, and also when such a gateway turns out to be still
   * running.
   */
  onGone(run: (name: string) => void): void;
  /** Returns which builds of the page each running gateway has. This gateway is included. */
  builds(): Promise<string[]>;
};

/**
 * Replaces the connection between gateways if there is only one gateway. `tell` does nothing, and `announce` only calls this gateway's own
 * listeners.
 */
export function noSiblings({ committed }: Pick<Store, 'committed'>): Siblings {
  const heard = new Map<string, (text: string, from: string) => void>();
  return {
    own: '',
    tell() {},
    async announce(_, topic, text) {
      committed().then(
        () => heard.get(topic)?.(text, ''),
        // The data was not written, so there is no change to announce. The code that wanted to write it reports the error.
        () => {},
      );
    },
    hear: (topic, run) => void heard.set(topic, run),
    onGap() {},
    onGone() {},
    builds: async () => [],
  };
}
