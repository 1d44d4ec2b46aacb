import type { Did } from '../../foundation/records';

/** What a feature keeps for the user that has to go wherever the chats go: into backups, and onto another device. */
export type Carried = {
  pack(): unknown;
  /** Adds what this device lacks. `owner` is whose account it is, which may not run yet. */
  takeIn(packed: unknown, owner: Did): void;
};

declare module '../../foundation/features' {
  interface Rooms {
    backups: { readonly [feature: string]: Carried };
  }
}
