import type { Query, Store } from './store/store';

/** The other gateways on the same database. What they tell one another is short: who has mail, not what it says. */
export type Siblings = {
  /** How the others call this process: by another name after each start, at whose end stand the builds that it has. */
  readonly own: string;
  /** Tells one of the others, or all of them; never this one. Words leave in their order. */
  tell(topic: string, text: string, to?: string): void;
  /**
   * Tells all of them and this one, once what `query` writes can be read. It is the one of `Store.alone`: whoever names
   * the same thing there is heard in the same order everywhere.
   */
  announce(query: Query, topic: string, text: string): Promise<void>;
  hear(topic: string, run: (text: string, from: string) => void): void;
  /** Words may have been missed since then: whoever keeps a picture of what the others do looks anew. */
  onGap(run: (since: number) => void): void;
  /** One of the others has ended or fallen silent, or is back after that. All that are left hear it. */
  onGone(run: (name: string) => void): void;
  /** Which builds of the page each one has that runs now, this one included. */
  builds(): Promise<string[]>;
};

/** A gateway that stands alone hears only itself. */
export function noSiblings({ committed }: Pick<Store, 'committed'>): Siblings {
  const heard = new Map<string, (text: string, from: string) => void>();
  return {
    own: '',
    tell() {},
    async announce(_, topic, text) {
      committed().then(
        () => heard.get(topic)?.(text, ''),
        // It was not written, which others report.
        () => {},
      );
    },
    hear: (topic, run) => void heard.set(topic, run),
    onGap() {},
    onGone() {},
    builds: async () => [],
  };
}
