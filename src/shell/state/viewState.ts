/** What the screens show right now. None of this is stored, so all sheets are closed after a reload. */
import type { Did, MessageId } from '../../foundation/records';
import type { ToastAction } from '../actions/toast';
import type { OpeningLink } from '../session/openingLink';

export type Tab = 'chats' | 'contacts' | 'discover' | 'profile';

/** The sections of the Me tab. Each one opens below its row. */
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
  /**
   * Only set while the account's data is being deleted from this device. "held open": the deletion waits, because another page still uses
   * the data and does not answer.
   */
  leaving: 'clearing' | 'held open' | null;
  splashEntered: boolean;
  /** Something could not be stored because the disk is full, and there is still no space. */
  isDiskFull: boolean;
  /** The link or notification that opened the app, until it is followed. */
  openingLink: OpeningLink | null;
  activeTab: Tab;
  /** The open section of the Me tab. Code that opens a section sets this together with `activeTab`. */
  settingsSection: SettingsSectionId | null;
  /** Whether the chat list shows the archived chats. */
  showArchived: boolean;
  appToast: { text: string; action?: ToastAction } | null;
  /** The error that the open conversation shows, for example when a message could not be forwarded. */
  sendError: string | null;
  /** The first unread message of the open conversation. A divider is drawn above it. */
  unreadDividerId: MessageId | null;
  appLocked: boolean;
  /** The messages that the user has selected in the open conversation. Null unless the user is selecting. */
  selection: { did: Did; msgIds: ReadonlySet<MessageId> } | null;
  /** The announcement that the user has closed in each group, by the group's normalised DID. */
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
