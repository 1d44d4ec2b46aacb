import type { Did } from '../../foundation/records';

/** Data of a feature that is part of backups and moves to another device with the chats. */
export type Carried = {
  pack(): unknown;
  /** Adds the backed-up data that this device lacks. `owner` is the account that it belongs to, which may not be open yet. */
  takeIn(packed: unknown, owner: Did): void;
};

declare module '../../foundation/features' {
  interface ExtensionPoints {
    backups: { readonly [feature: string]: Carried };
  }
}
