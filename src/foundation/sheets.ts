/** Which sheets (dialogs) are open, and what each one is about. Features declare their sheets here by declaration merging. */
import type { ComponentType } from 'react';
import type { AppState, Store } from './app';
import { normalizeDid } from './did';
import type { Did } from './records';

/** The name of each sheet, and the properties with which it opens. */
// biome-ignore lint/suspicious/noEmptyInterface: filled by declaration merging
export interface Sheets {}
export type SheetName = keyof Sheets;

/** Functions that load the component of each sheet when it is first opened. */
export type SheetLoaders = {
  readonly [N in SheetName]: () => Promise<ComponentType<Sheets[N] & { onClose(): void }>>;
};

/**
 * What each sheet belongs to: a conversation, a tab of the app's tab bar, or the whole app. A sheet of a conversation or tab is only
 * visible there, and closes when its conversation is deleted. Sheets of the app are visible everywhere.
 */
const SHEET_OWNERS: { readonly [N in SheetName]: 'conversation' | 'tab' | 'app' } = {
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
  /** The conversation, or the tab of the app's tab bar, in which the sheet was opened. Missing for sheets of the whole app. */
  readonly place?: string;
  /** The user has begun to fill in the sheet, so it stays open when they go elsewhere in the app. */
  readonly isBegun?: boolean;
};

declare module './app' {
  interface AppState {
    /** All open sheets, with the topmost one last. */
    openSheets: readonly OpenSheet[];
  }
}

const placeOf = ({ inThread, activeContactDid, activeTab }: Readonly<AppState>): string =>
  inThread ? normalizeDid(activeContactDid) : activeTab;

/**
 * Whether a sheet is visible. It is hidden while the user is not in the conversation, or the tab of the app's tab bar, to which the sheet
 * belongs.
 */
export const isSheetVisible = (state: Readonly<AppState>, { place }: OpenSheet): boolean =>
  place === undefined || place === placeOf(state);

/**
 * Opens a sheet, in place of an open one of the same name. Sheets of other names stay, because their closing animation may still be
 * running.
 */
export function openSheet<N extends SheetName>(store: Store, name: N, about: Sheets[N]): void {
  const place = SHEET_OWNERS[name] === 'app' ? undefined : placeOf(store.get());
  store.set('openSheets', (open) => {
    const id = 1 + Math.max(0, ...open.map((sheet) => sheet.id));
    return [...open.filter((sheet) => sheet.name !== name), { id, name, about, place }];
  });
}

/** Opens a sheet, unless it is open already. */
export function ensureSheetOpen<N extends SheetName>(store: Store, name: N, about: Sheets[N]): void {
  if (!store.get().openSheets.some((sheet) => sheet.name === name)) openSheet(store, name, about);
}

export const closeSheet = (store: Store, { id }: OpenSheet): void =>
  store.set('openSheets', (open) => open.filter((other) => other.id !== id));

/**
 * Sheets that stay open when the user goes elsewhere in the app, even if nothing was typed into them. They show files that the user has
 * chosen, and closing them would lose that choice.
 */
const SHEETS_KEPT_WHEN_LEAVING: readonly SheetName[] = ['offerFiles'];

/**
 * Called when the user leaves a conversation, or a tab of the app's tab bar. Closes the sheets that belong to it, except for those that the
 * user has begun to fill in.
 */
export const leaveSheets = (store: Store): void =>
  store.set('openSheets', (open) =>
    open.filter(
      ({ place, isBegun, name }) => place === undefined || isBegun || SHEETS_KEPT_WHEN_LEAVING.includes(name),
    ),
  );

/**
 * Closes all sheets that belong to a conversation, or to a tab of the app's tab bar, when the account is closed. The next user of this
 * device must not see what was typed into them.
 */
export const closeAccountSheets = (store: Store): void =>
  store.set('openSheets', (open) => open.filter(({ place }) => place === undefined));

/** Notes that the user has begun to fill in a sheet, so that it stays open when they go elsewhere in the app. */
export const markSheetBegun = (store: Store, { id }: OpenSheet): void =>
  store.set('openSheets', (open) =>
    open.some((sheet) => sheet.id === id && !sheet.isBegun)
      ? open.map((sheet) => (sheet.id === id ? { ...sheet, isBegun: true } : sheet))
      : open,
  );

/** Closes the sheets of conversations that were deleted. */
export const closeSheetsAbout = (store: Store, isGone: (did: Did) => boolean): void =>
  store.set('openSheets', (open) => {
    const left = open.filter((sheet) => SHEET_OWNERS[sheet.name] !== 'conversation' || !isGone(subjectOf(sheet)));
    return left.length < open.length ? left : open;
  });

function subjectOf({ about }: OpenSheet): Did {
  const { groupId, did = '' } = about as { groupId?: Did; did?: Did };
  return groupId ?? did;
}
