/**
 * The one door for features. A feature is a folder whose `index.ts` says all that it adds to the app, as one object of this
 * type; `shell/features.ts` lists them. What the first screen does not need is a function that fetches it.
 */
import type { ComponentType } from 'react';
import type { App, AppState, Services } from './app';
import type { Did } from './records';
import type { SheetLoaders } from './sheets';
import type { Namespaces } from './texts/catalogs';

/**
 * What can be added, room by room. Each room says by declaration merging what it takes, and reads what there is in
 * `services.features`.
 */
// biome-ignore lint/suspicious/noEmptyInterface: filled by declaration merging
export interface Rooms {}

/**
 * Where a row of the Me tab stands: below the user's name and handle; inside the notifications; with what keeps the account safe;
 * inside the advanced options; or where only developers see it.
 */
export type MePlace = 'account' | 'notify' | 'security' | 'advanced' | 'developer';
export type MeRows = { readonly [P in MePlace]?: { readonly [name: string]: ComponentType } };

/** Returns what ends it again. */
type Moment = () => readonly (() => void)[] | undefined;

/**
 * What a feature does while an account is open, moment by moment. Each moment comes to all features in the order of their list, and
 * is undone in reverse when it is over.
 */
export type Life = {
  /** Reads what this device keeps for this account. Nothing may be written yet, and nothing is connected. */
  load?(me: Did): Promise<void>;
  /** All of it is there, and the connection opens next. Over when the session ends. */
  start?: Moment;
  /** This tab has the connection for all tabs. Over when another one takes it. */
  lead?: Moment;
  /** The gateway has let this tab in. Over when it does so again, or this tab no longer leads. */
  login?: Moment;
  /** The user leaves, and others can still be told: the session ends once that is done. */
  leave?(): Promise<void>;
};

export type Feature = {
  /** Its part of the state, as it is before anything was loaded. */
  state?(): Partial<AppState>;
  services?(app: App): Partial<Services>;
  /** Those that nobody asks for before an account is open. They are fetched with the session's script, and made once. */
  sessionServices?(): Promise<(app: App) => Partial<Services>>;
  /** Fetched with the session's script, and made anew for each session. */
  life?(): Promise<(app: App) => Life>;
  /** Used in its own folder only. They come with its first sheet, or with the session where the feature adds to a room. */
  texts?(): Promise<Namespaces>;
  sheets?: Partial<SheetLoaders>;
  /** Above the tab bar, or above an open conversation that has none. Nothing waits for them, and nothing lies under them. */
  cards?(): Promise<ComponentType<{ isInThread: boolean }>>;
  /** Rows of the Me tab. */
  meRows?(): Promise<MeRows>;
} & { readonly [R in keyof Rooms]?: (app: App) => Partial<Rooms[R]> };

/** What all features together add to one room. */
export const addedTo = <R extends keyof Rooms>(room: R, features: readonly Feature[], app: App): Rooms[R] =>
  Object.assign({}, ...features.map((feature) => feature[room]?.(app)));

declare module './app' {
  interface Services {
    features: Rooms;
  }
}
