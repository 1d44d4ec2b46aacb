/** What is open and shown right now. Nothing here is stored: every sheet is closed after a reload. */
import type { Did, MessageId } from '../../foundation/records';
import type { ToastAction } from '../actions/toast';
import type { OpeningLink } from '../session/openingLink';

export type Tab = 'chats' | 'contacts' | 'discover' | 'profile';

/** The rows of the Me tab that open a body under them. */
export type SettingsSectionId =
  | 'account'
  | 'notify'
  | 'theme'
  | 'font'
  | 'presence'
  | 'language'
  | 'backup'
  | 'applock'
  | 'security'
  | 'private-gateway'
  | 'blocked'
  | 'storage'
  | 'danger';

export interface ViewState {
  bootError: string | null;
  vaultUnlocked: boolean;
  /** The account is leaving this device, or has left remnants. "held open": a page that does not answer keeps some of them. */
  leaving: 'clearing' | 'held open' | null;
  splashEntered: boolean;
  /** The disk has refused something, and has no room yet. */
  isDiskFull: boolean;
  /** From an address or a notification, until the session has begun. */
  openingLink: OpeningLink | null;
  activeTab: Tab;
  /** What is open in the Me tab. Whoever leads there sets it together with the tab. */
  settingsSection: SettingsSectionId | null;
  /** The list of chats shows the archived ones. */
  showArchived: boolean;
  appToast: { text: string; action?: ToastAction } | null;
  /** The error line of the open thread. */
  sendError: string | null;
  /** The unread messages of the open thread begin here. */
  unreadDividerId: MessageId | null;
  appLocked: boolean;
  /** While messages of the open thread are being selected. */
  selection: { did: Did; msgIds: ReadonlySet<MessageId> } | null;
  /** Normalised DID of a group to the notice that the user closed. */
  dismissedNoticeKeys: Readonly<Record<Did, string>>;
}

declare module '../../foundation/app' {
  interface AppState extends ViewState {}
}

export const emptyViewState: ViewState = {
  bootError: null,
  vaultUnlocked: false,
  leaving: null,
  splashEntered: false,
  isDiskFull: false,
  openingLink: null,
  activeTab: 'chats',
  settingsSection: null,
  showArchived: false,
  appToast: null,
  sendError: null,
  unreadDividerId: null,
  appLocked: false,
  selection: null,
  dismissedNoticeKeys: {},
};
