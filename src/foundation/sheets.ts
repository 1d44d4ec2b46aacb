/** Which sheets are open, and what each is about. Whoever brings a sheet declares its name here by declaration merging. */
import type { ComponentType } from 'react';
import type { Store } from './app';

/** Name to what the sheet is about, which it gets as its properties. */
// biome-ignore lint/suspicious/noEmptyInterface: filled by declaration merging
export interface Sheets {}
export type SheetName = keyof Sheets;

/** Fetches a sheet when it is first opened. */
export type SheetLoaders = {
  readonly [N in SheetName]: () => Promise<ComponentType<Sheets[N] & { onClose(): void }>>;
};

export type OpenSheet = { readonly id: number; readonly name: SheetName; readonly about: object };

declare module './app' {
  interface AppState {
    /** In the order in which they lie above one another. */
    openSheets: readonly OpenSheet[];
  }
}

/** One of each kind: while a menu still moves out, the next one may be open already. */
export function openSheet<N extends SheetName>(store: Store, name: N, about: Sheets[N]): void {
  store.set('openSheets', (open) => {
    const id = 1 + Math.max(0, ...open.map((sheet) => sheet.id));
    return [...open.filter((sheet) => sheet.name !== name), { id, name, about }];
  });
}

export const closeSheet = (store: Store, sheet: OpenSheet): void =>
  store.set('openSheets', (open) => open.filter((other) => other !== sheet));
