/** The other gateways on the same database. What they tell one another is short: who has mail, not what it says. */
export type Siblings = {
  /** How the others call this process: by another name after each start. */
  readonly own: string;
  /** To one of the others, or to all of them; never to this one. Words leave in their order. */
  tell(topic: string, text: string, to?: string): void;
  hear(topic: string, run: (text: string, from: string) => void): void;
  /** Words may have been missed: whoever keeps a picture of what the others do looks anew. */
  onGap(run: () => void): void;
  /** One of the others has ended or fallen silent. All that are left hear it. */
  onGone(run: (name: string) => void): void;
};

/** A gateway that stands alone. */
export const noSiblings: Siblings = { own: '', tell() {}, hear() {}, onGap() {}, onGone() {} };
