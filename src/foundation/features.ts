/**
 * The type of a feature: a folder whose `index.ts` exports one object with everything that it adds to the app. `shell/features.ts` lists
 * all features. For parts that the first screen does not need, it has functions that load them.
 */
import type { ComponentType } from 'react';
import type { App, AppState, Services } from './app';
import type { Did } from './records';
import type { SheetLoaders } from './sheets';
import type { Namespaces } from './texts/catalogs';

/**
 * The places where features can add something, such as menu entries. The owner of a place declares it here by declaration merging, and
 * finds in `services.features` what was added.
 */
// biome-ignore lint/suspicious/noEmptyInterface: filled by declaration merging
export interface ExtensionPoints {}

/**
 * The sections of the Me tab to which features can add rows. `account` is below the user's name and handle. Only developers see `developer`.
 */
export type MePlace = 'account' | 'notify' | 'security' | 'advanced' | 'developer';
export type MeRows = { readonly [P in MePlace]?: { readonly [name: string]: ComponentType } };

/** A function that starts something and returns the functions that stop it. */
type LifeStep = () => readonly (() => void)[] | undefined;

/**
 * What a feature does while an account is open. Each step runs for all features in the order of their list, and is undone in reverse order.
 */
export type Life = {
  /**
   * Runs first when an account is opened, and reads the stored data of the feature. Nothing may be written yet, and there is no connection.
   */
  load?(me: Did): Promise<void>;
  /** Runs when all features have loaded their data, before the connection opens. What it starts is stopped when the account is closed. */
  start?: LifeStep;
  /** Runs when this tab becomes the leading tab, which holds the connection. What it starts is stopped when another tab takes the lead. */
  lead?: LifeStep;
  /** Runs after each login to the gateway. What it starts is stopped before the next login, or when this tab no longer leads. */
  login?: LifeStep;
  /** Runs when the user signs out, while the app is still connected and can send messages. */
  leave?(): Promise<void>;
};

export type Feature = {
  /** The feature's part of the app's state, before anything was loaded. */
  state?(): Partial<AppState>;
  services?(app: App): Partial<Services>;
  /** Services that are only needed with an open account. They are loaded only then, and created once. */
  sessionServices?(): Promise<(app: App) => Partial<Services>>;
  /** What the feature does while an account is open. Loaded only then, and created again each time an account is opened. */
  life?(): Promise<(app: App) => Life>;
  /**
   * Texts that only this feature uses. They are loaded with its first sheet. If the feature adds something outside of its sheets, they are
   * loaded when an account is opened.
   */
  texts?(): Promise<Namespaces>;
  sheets?: Partial<SheetLoaders>;
  /**
   * Cards that the feature shows above the tab bar or, in an open conversation, at the bottom of the conversation. They never cover
   * anything. Their code is loaded after that of the screens.
   */
  cards?(): Promise<ComponentType<{ isInThread: boolean }>>;
  /** The rows that the feature adds to the Me tab. */
  meRows?(): Promise<MeRows>;
} & { readonly [R in keyof ExtensionPoints]?: (app: App) => Partial<ExtensionPoints[R]> };

/** Collects what all features add to one extension point, such as the menu of a conversation. */
export const collectExtensions = <R extends keyof ExtensionPoints>(
  room: R,
  features: readonly Feature[],
  app: App,
): ExtensionPoints[R] => Object.assign({}, ...features.map((feature) => feature[room]?.(app)));

declare module './app' {
  interface Services {
    features: ExtensionPoints;
  }
}
