/** What the app knows about people and their messages while it runs. Everything here is filled from storage at start-up. */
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

/** "rest": nothing is wanted from the gateway, since the account goes on elsewhere. */
export type GatewayStatus = 'wait' | 'ok' | 'reconnect' | 'rest' | 'key_fail' | 'load_fail';

export type Composer = {
  did: Did;
  text: string;
  /** Its words are looked up: it may be changed, unsent or disappear meanwhile. */
  replyTo: Required<MessageName> | null;
  editing: ChatMessage | null;
};

export const emptyComposer: Composer = { did: '', text: '', replyTo: null, editing: null };

export interface MessagingState {
  /** Null until the keys are loaded. */
  myIdentity: Identity | null;
  /** The handle by which others find the user. */
  myQuorId: string;
  myAvatar: string;
  myAvatarPhoto: MediaDescriptor | null;
  /** A newer one, which has yet to reach the gateway: for the user's own eyes. */
  myWaitingPhoto: MediaDescriptor | null;
  contacts: readonly Contact[];
  conversations: Conversations;
  /** Disappearing messages that are over by this device's clock alone. They are stored with the others. */
  overdue: Conversations;
  groups: readonly GroupRecord[];
  /** What members of groups call themselves who may be in no contact list, by normalised DID. */
  nicknames: Readonly<Record<Did, string>>;
  /** Normalised DID to count. */
  unreadByDid: Readonly<Record<Did, number>>;
  /** In which groups texts are missing that their writer's app has yet to send again, and whose. */
  missedMembers: Readonly<Record<GroupId, Did>>;
  /** Normalised DID to the text that waits in its composer. */
  drafts: Readonly<Record<Did, string>>;
  verifiedPeers: Readonly<Record<Did, VerifiedPeer>>;
  friendReqs: readonly FriendRequest[];
  blockedPeers: readonly BlockedPeer[];
  gatewayStatus: GatewayStatus;
  /** On how many devices the account is connected right now. */
  devicesOnline: number;
  pendingOutboundCount: number;
  /** The earliest first. */
  scheduledMessages: readonly ScheduledMessageRecord[];
  /** How far the files are that this tab uploads, or will once there is a connection, by the id of their message. */
  uploadPercent: Readonly<Record<MessageId, number>>;
  /** Who is online or was lately, by normalised DID, as far as the gateway may say it. */
  presenceByDid: Readonly<Record<Did, PresenceState>>;
  /** This tab holds the keys' sessions and the connection. */
  isCryptoLeader: boolean;
  peerTyping: Readonly<Record<Did, true>>;
  /** The address of the gateway that has the connection, whichever tab holds it. */
  httpBase: string;
  /** The thread that is open, or was open last. */
  activeContactDid: Did;
  inThread: boolean;
  /** Tapped before it was read: it comes first, and opens then. */
  wantedThread: Did | null;
  /** The privacy shield covers the app: another window is in front. */
  isShielded: boolean;
  /** Something takes the whole window, such as a call, a picture or the feed. */
  isCovered: boolean;
  /** What is being written, and for which thread: it never shows in another. */
  composer: Composer;
  /** The user is speaking a voice note. */
  isRecording: boolean;
  /** Files that the user has sent, until they are stored: nobody has them anywhere else. */
  unstoredFiles: number;
  /** The message the thread scrolls to. */
  focusMsgId: MessageId | null;
  /** Nothing is saved before stored state has been read. */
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
