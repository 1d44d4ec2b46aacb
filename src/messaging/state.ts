/** People, messages and the open conversation, while the app runs. Filled from storage at start-up. */
import type {
  BlockedPeer,
  ChatMessage,
  Contact,
  Conversations,
  Did,
  FriendRequest,
  GroupId,
  GroupRecord,
  Identity,
  MediaDescriptor,
  MessageId,
  PresenceState,
  ScheduledMessageRecord,
  VerifiedPeer,
} from '../foundation/records';
import type { MessageName } from './messageReducers';

/** 'rest': this device stays disconnected on purpose, because the account is used elsewhere. */
export type GatewayStatus = 'wait' | 'ok' | 'reconnect' | 'rest' | 'key_fail' | 'load_fail';

export type Composer = {
  did: Did;
  text: string;
  /**
   * The message to which the user is writing a reply. Its text is looked up when it is needed, because it may be edited, unsent or expire
   * meanwhile.
   */
  replyTo: Required<MessageName> | null;
  editing: ChatMessage | null;
};

export const emptyComposer: Composer = { did: '', text: '', replyTo: null, editing: null };

export interface MessagingState {
  /** The user's account; null until the keys are loaded. */
  myIdentity: Identity | null;
  /** The handle by which others find the user. */
  myQuorId: string;
  myAvatar: string;
  myAvatarPhoto: MediaDescriptor | null;
  /** A new profile photo that is not uploaded yet, so only the user sees it. */
  myWaitingPhoto: MediaDescriptor | null;
  contacts: readonly Contact[];
  conversations: Conversations;
  /** Disappearing messages that have expired only by this device's clock. They are hidden but still stored. */
  overdue: Conversations;
  groups: readonly GroupRecord[];
  /** Names that members of groups gave themselves, by normalised DID. Members need not be contacts. */
  nicknames: Readonly<Record<Did, string>>;
  /** The number of unread messages by normalised DID. */
  unreadByDid: Readonly<Record<Did, number>>;
  /** For each group that waits for missing messages, the member whose app has to send them again. */
  missedMembers: Readonly<Record<GroupId, Did>>;
  /** The text in the composer of each conversation, by normalised DID. */
  drafts: Readonly<Record<Did, string>>;
  verifiedPeers: Readonly<Record<Did, VerifiedPeer>>;
  friendReqs: readonly FriendRequest[];
  blockedPeers: readonly BlockedPeer[];
  gatewayStatus: GatewayStatus;
  /** The number of devices on which the account is connected right now. */
  devicesOnline: number;
  pendingOutboundCount: number;
  scheduledMessages: readonly ScheduledMessageRecord[];
  /** The progress of this tab's uploads in percent, by the id of their message. */
  uploadPercent: Readonly<Record<MessageId, number>>;
  /** Who is online or was recently, by normalised DID, as far as the gateway may tell. */
  presenceByDid: Readonly<Record<Did, PresenceState>>;
  /** True in the leading tab, which holds the connection and the encryption sessions. */
  isCryptoLeader: boolean;
  peerTyping: Readonly<Record<Did, true>>;
  /** The address of the gateway to which the leading tab is connected. */
  httpBase: string;
  /** The conversation that is open, or was open last. */
  activeContactDid: Did;
  inThread: boolean;
  /** A chat that the user tapped before its messages were loaded. It is loaded first and then opened. */
  wantedThread: Did | null;
  /** True while the privacy shield covers the app because another window is in front. */
  isShielded: boolean;
  /** True while a full-screen layer, such as a picture or a call, hides the conversation. */
  isCovered: boolean;
  /** The text in the composer, with its conversation, so that it never shows in another one. */
  composer: Composer;
  /** True while the user records a voice note. */
  isRecording: boolean;
  /** How many files the user has chosen to send, but this device has not stored yet. They would be lost if the page closes. */
  unstoredFiles: number;
  /** The message to which the conversation scrolls. */
  focusMsgId: MessageId | null;
  /** False until everything has loaded from storage. Nothing may be saved before that. */
  storedStateLoaded: boolean;
}

declare module '../foundation/app' {
  interface AppState extends MessagingState {}
}

export const emptyMessagingState: MessagingState = {
  myIdentity: null,
  myQuorId: '',
  myAvatar: '',
  myAvatarPhoto: null,
  myWaitingPhoto: null,
  contacts: [],
  conversations: {},
  overdue: {},
  groups: [],
  nicknames: {},
  unreadByDid: {},
  missedMembers: {},
  drafts: {},
  verifiedPeers: {},
  friendReqs: [],
  blockedPeers: [],
  gatewayStatus: 'wait',
  devicesOnline: 1,
  pendingOutboundCount: 0,
  scheduledMessages: [],
  uploadPercent: {},
  presenceByDid: {},
  isCryptoLeader: true,
  peerTyping: {},
  httpBase: '',
  activeContactDid: '',
  inThread: false,
  wantedThread: null,
  isShielded: false,
  isCovered: false,
  composer: emptyComposer,
  isRecording: false,
  unstoredFiles: 0,
  focusMsgId: null,
  storedStateLoaded: false,
};
