/** Which sheets are open, and what each is about. Whoever brings a sheet declares its name here by declaration merging. */
import type { ComponentType } from 'react';
import type { AppState, Store } from './app';
import { normalizeDid } from './did';
import type { Did } from './records';

/** Name to what the sheet is about, which it gets as its properties. */
// biome-ignore lint/suspicious/noEmptyInterface: filled by declaration merging
export interface Sheets {}
export type SheetName = keyof Sheets;

/** Fetches a sheet when it is first opened. */
export type SheetLoaders = {
  readonly [N in SheetName]: () => Promise<ComponentType<Sheets[N] & { onClose(): void }>>;
};

/**
 * Whose a sheet is. One of a conversation is about that one, and goes with it. One of a tab is a task of its own. Both stay where they
 * were opened when the user is led elsewhere. What is the app's is there wherever the user goes.
 */
const OWNERS: { readonly [N in SheetName]: 'conversation' | 'tab' | 'app' } = {
  addMembers: 'conversation',
  attach: 'conversation',
  chatMenu: 'conversation',
  expireTimer: 'conversation',
  forward: 'conversation',
  gallery: 'conversation',
  groupInfo: 'conversation',
  groupLink: 'conversation',
  groupNotice: 'conversation',
  groupSecurity: 'conversation',
  maps: 'conversation',
  messageMenu: 'conversation',
  muteMember: 'conversation',
  removeMember: 'conversation',
  offerFiles: 'conversation',
  picture: 'conversation',
  readReceipts: 'conversation',
  remark: 'conversation',
  safety: 'conversation',
  scheduledQueue: 'conversation',
  scheduleSend: 'conversation',

  addFriend: 'tab',
  assistantKey: 'tab',
  auditLog: 'tab',
  backupNudge: 'tab',
  cloudBackup: 'tab',
  deviceList: 'tab',
  diagnostics: 'tab',
  friendRequests: 'tab',
  geekLab: 'tab',
  moments: 'tab',
  multiDeviceSync: 'tab',
  nearfield: 'tab',
  networkTopology: 'tab',
  newChannel: 'tab',
  newGroup: 'tab',
  outbox: 'tab',
  pushOffer: 'tab',
  quorBeam: 'tab',
  recoveryWords: 'tab',
  scanner: 'tab',
  vaultArchive: 'tab',

  call: 'app',
  faceToFace: 'app',
  invitation: 'app',
  meeting: 'app',
  onboarding: 'app',
  profileSetup: 'app',
  whiteboard: 'app',
};

export type OpenSheet = {
  readonly id: number;
  readonly name: SheetName;
  readonly about: object;
  /** Where it was opened: a conversation, or a tab. Without one it is the app's. */
  readonly place?: string;
  /** Somebody has begun something in it, which waits there until they come back. */
  readonly isBegun?: boolean;
};

declare module './app' {
  interface AppState {
    /** In the order in which they lie above one another. */
    openSheets: readonly OpenSheet[];
  }
}

const placeOf = ({ inThread, activeContactDid, activeTab }: Readonly<AppState>): string =>
  inThread ? normalizeDid(activeContactDid) : activeTab;

/** Whether it lies before the user, and not where they have left it. */
export const isHere = (state: Readonly<AppState>, { place }: OpenSheet): boolean =>
  place === undefined || place === placeOf(state);

/** One of each kind: while a menu still moves out, the next one may be open already. */
export function openSheet<N extends SheetName>(store: Store, name: N, about: Sheets[N]): void {
  const place = OWNERS[name] === 'app' ? undefined : placeOf(store.get());
  store.set('openSheets', (open) => {
    const id = 1 + Math.max(0, ...open.map((sheet) => sheet.id));
    return [...open.filter((sheet) => sheet.name !== name), { id, name, about, place }];
  });
}

/** Brings one back that the app needs, unless it is there. */
export function keepOpen<N extends SheetName>(store: Store, name: N, about: Sheets[N]): void {
  if (!store.get().openSheets.some((sheet) => sheet.name === name)) openSheet(store, name, about);
}

export const closeSheet = (store: Store, { id }: OpenSheet): void =>
  store.set('openSheets', (open) => open.filter((other) => other.id !== id));

/** What was chosen before it opened would have to be chosen again. */
const BEGUN_AT_ONCE: readonly SheetName[] = ['offerFiles'];

/** The user is led elsewhere. Nothing of the former place lies above the next one, and what was begun there waits for them. */
export const leaveSheets = (store: Store): void =>
  store.set('openSheets', (open) =>
    open.filter(({ place, isBegun, name }) => place === undefined || isBegun || BEGUN_AT_ONCE.includes(name)),
  );

/** What somebody had begun is nobody else's. */
export const forgetSheets = (store: Store): void =>
  store.set('openSheets', (open) => open.filter(({ place }) => place === undefined));

/** From now on it outlasts a visit to another place. */
export const markBegun = (store: Store, { id }: OpenSheet): void =>
  store.set('openSheets', (open) =>
    open.some((sheet) => sheet.id === id && !sheet.isBegun)
      ? open.map((sheet) => (sheet.id === id ? { ...sheet, isBegun: true } : sheet))
      : open,
  );

/** All that was open about a conversation goes with it. */
export const closeSheetsAbout = (store: Store, isGone: (did: Did) => boolean): void =>
  store.set('openSheets', (open) => {
    const left = open.filter((sheet) => OWNERS[sheet.name] !== 'conversation' || !isGone(subjectOf(sheet)));
    return left.length < open.length ? left : open;
  });

function subjectOf({ about }: OpenSheet): Did {
  const { groupId, did = '' } = about as { groupId?: Did; did?: Did };
  return groupId ?? did;
}
