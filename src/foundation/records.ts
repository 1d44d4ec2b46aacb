/**
 * The records that several subsystems share, with the field names under which they are stored and sent.
 * Types only; what reads and checks them lies beside their codecs.
 */

import type { TextKey } from './texts/catalogs';

/** "did:quor:" and 32 hex digits for a person; groups, channels and agents have their own middle part. Compare with `sameDid`. */
export type Did = Marked<string, 'did'>;
/**
 * A value that says what it is. What this app makes itself passes for it; what came from elsewhere does only by the reader for it. So a
 * field that means a time does not compile with just any number.
 */
export type Marked<T, Mark extends string> = T & { readonly isA?: Mark };
/** "did:quor:group:" and 16 hex digits. */
export type GroupId = Did;
/** "hv_p2p_", the size and 16 hex digits of its checksum. */
export type FileId = Marked<string, 'file id'>;
/** Names a key for a group: 16 bytes, base64url. */
export type ChainId = Marked<string, 'chain id'>;
/** Milliseconds since the epoch. */
export type Time = Marked<number, 'time'>;
/** When it was written, unique within a conversation; orders its messages. */
export type MessageId = Time;

export type Identity = { did: Did; nickname: string; createdAt: Time };

/** An encrypted attachment whose bytes lie at the gateway. */
export type MediaDescriptor = {
  type: 'media_v1';
  cid: string;
  mime: string;
  size: number;
  name: string;
  /** 64 hex digits. */
  key: string;
  /** 24 hex digits. */
  iv: string;
  /** One entry per chunk of a large file. */
  cids?: string[];
  ivs?: string[];
  /** The size of a picture, so that its place is kept until it is there. */
  w?: number;
  h?: number;
};

export type Contact = {
  did: Did;
  name: string;
  avatarEmoji?: string;
  avatarRef?: MediaDescriptor;
  isGroup?: boolean;
  memberDids?: Did[];
  /** The user's own label, shown instead of the name. */
  remark?: string;
  pinned?: boolean;
  pinnedAt?: Time;
  muted?: boolean;
  archived?: boolean;
  /** Marked as unread while there was no message that could carry the mark. */
  isUnread?: boolean;
  expireAfterSec?: number;
  /** When that was chosen, on either side. */
  expireSetAt?: Time;
  groupClosed?: boolean;
  removedFromGroup?: boolean;
  muteAll?: boolean;
  tags?: string[];
  starred?: boolean;
  blocked?: boolean;
  updatedAt?: Time;
  isDeleted?: boolean;
  /** Of a deleted one: the user had asked to be let into this group, and does not want that any more. */
  isWithdrawn?: boolean;
  /** Since when they are in the list, or gone from it, where the user has decided something about them after that. */
  since?: Time;
  /** When the user decided on a field of theirs, where that was later. */
  decidedAt?: Readonly<Partial<Record<string, Time>>>;
  /** The safety number that was compared before is no longer theirs. */
  unverifiedAt?: Time;
  /** What they wrote could not be read here, and comes once more as soon as their app is open. */
  owesTexts?: boolean;
  /** Somebody who wrote without being a friend yet; absent means confirmed. */
  unconfirmed?: boolean;
  /** The user wrote to them first, and they have yet to write back: until then their device does not know the user. */
  unanswered?: boolean;
  /** Known only while the app runs. */
  isAi?: boolean;
  isChannel?: boolean;
  channelCreatorDid?: Did;
  channelAdmins?: Did[];
  subscriberCount?: number;
};

export type MessageStatus = 'sending' | 'sent' | 'delivered' | 'read' | 'failed';
export type MessageReaction = { emoji: string; dids: Did[] };
/** A former text: since when, and until others could read the next one. */
export type EditRecord = { text: string; editedAt: Time; until: Time };
export type CausalEntry = { senderDid: Did; logicalCounter: number; wallTime: Time };

export type ChatMessage = {
  id: MessageId;
  /**
   * The id by which others know it, where that is not the row's: receipts, reactions, replies, recalls and edits name this one. In one
   * conversation a person's texts have higher and higher ones, whatever their clock does, because a receipt covers all lower ids.
   */
  claimedId?: MessageId;
  /** When the gateway first took it. */
  takenAt?: Time;
  /**
   * When an own message first left, if that was minutes before `takenAt`. The gateway may have forgotten that it took it before, so its
   * readers may have the earlier time.
   */
  leftAt?: Time;
  sender: string;
  senderDid: Did;
  /** As sent or received: plain, or one of the in-message forms. */
  text: string;
  time: string;
  isSelf: boolean;
  isSystem?: boolean;
  status?: MessageStatus;
  /** What its reader said of an own message that the gateway has yet to confirm. */
  reported?: 'delivered' | 'read';
  expireAt?: Time;
  recalled?: boolean;
  reactions?: MessageReaction[];
  /** When the gateway took each friend's last reaction. An older one may come later, when it could not be opened at first. */
  reactedAt?: Readonly<Record<Did, Time>>;
  /** The user has taken their reaction back, which others may still show. */
  isUnreacted?: boolean;
  pinned?: boolean;
  /** It stands above something that the user had written before it came. */
  cameLater?: boolean;
  /** Nobody has seen it on this device. */
  isUnread?: boolean;
  readByDids?: Did[];
  isEdited?: boolean;
  /** Others have yet to hear that it is unsent, or edited. */
  isChangeWaiting?: boolean;
  editedAt?: Time;
  editHistory?: EditRecord[];
  needsSafetyCheck?: boolean;
  canResetSession?: boolean;
  canSyncGroup?: boolean;
  groupId?: GroupId;
  causalEntry?: CausalEntry;
  /** Known only while the app runs. */
  recalledText?: string;
  /** How the assistant came to this answer. */
  thinkingTrace?: readonly string[];
};

/** Thread key (normalised DID of the peer or group) to messages in order. */
export type Conversations = Readonly<Record<Did, readonly ChatMessage[]>>;

/** A text that is sent at a chosen time. */
export type ScheduledMessageRecord = {
  id: MessageId;
  conversationId: Did;
  /** As it was typed. */
  text: string;
  /** The time by the device's own clock, on which its user read it. */
  scheduledForMs: Time;
  /** What it answers. The words of that are looked up when it leaves. */
  reply?: { msgId: MessageId; author: Did };
  /** Why it could not be sent. It then waits for the user's word. */
  refusedFor?: Refusal;
};

/** Why something may not be sent, to be said in the language and zone of whoever reads it. */
export type Refusal = { why: TextKey; until?: Time };

/** A safety number that the user compared and confirmed. */
export type VerifiedPeer = { digits: string; verifiedAt: Time };

export type GroupNotice = { text: string; updatedAt: Time; updatedBy: Did; updatedByName?: string };
export type InviteLink = { token: string; createdAt: Time; expiresAt: Time; createdBy: Did; revoked?: boolean };

/**
 * The gateway has shown another history than the one that was read up to `seq`: how many changes it lacked, and how many others stood
 * in it. Of what it lacked `held` still counts on this device alone, and `lost` could not be given back.
 */
export type GroupSplit = { at: Time; seq: number; missing: number; strange: number; lost: number; held?: number };
export type GroupTimer = { seconds: number; setAt: Time };

export type GroupRecord = {
  id: GroupId;
  /** Empty for a group without a name of its own. */
  name: string;
  /** Everybody, the user and the owner included; empty for somebody who was removed. */
  members: Did[];
  /** The owner. */
  createdBy: Did;
  createdAt: Time;
  bannedDids: Did[];
  notice?: GroupNotice;
  protocolVersion: number;
  epoch: number;
  muteAll: boolean;
  lastCommitSeq?: number;
  lastCommitTerm?: number;
  avatarRef?: MediaDescriptor;
  admins?: Did[];
  /** 0 = muted for good, else the end in milliseconds. */
  mutedMembers?: Record<Did, Time>;
  /** With its token, as this device made it or heard of it; the log knows its hash alone. */
  inviteLink?: InviteLink;
  /** The invite link that counts; none when it was revoked. Of a group that the user has asked to be let into, the one they showed. */
  link?: { hash: string; expiresAt: Time };
  isClosed?: true;
  /** A stranger has brought the user in, and the log is so long that they are asked before it is read. */
  isLong?: true;
  /** The user has asked to be let in, and there was no room for them. */
  isFull?: true;
  /** Its log has not been read yet: what stands here was only told, or is missing. */
  isProvisional?: true;
  /** It has been changed in a way for which this app is too old. */
  needsUpdate?: true;
  /** After how many seconds messages disappear, 0 for never, and when that was chosen. */
  timer?: GroupTimer;
  /** The user has asked to be let in, or was invited by somebody unknown and has not written there yet. */
  standing?: 'asked' | 'unconfirmed';
  /** Until the user has closed the notice about it. */
  split?: GroupSplit;
  /** Rows of the user's own changes that nobody else has seen yet. */
  waiting?: readonly MessageId[];
};

/** One open request, as stored and shown. */
export type FriendRequest = {
  did: Did;
  name: string;
  avatarEmoji: string;
  quorId?: string;
  direction: 'in' | 'out';
  status: 'pending';
  ts: Time;
  /** What the user asked or answered, while the gateway does not have it yet. */
  unsent?: true;
  updatedAt?: Time;
  isDeleted?: boolean;
};

export type BlockedPeer = { did: Did; name: string; updatedAt?: Time; isDeleted?: boolean };

/**
 * Everybody whom the user knows, as it goes wherever the account goes: through signing out, into the gateway's copy, into files
 * and backups. `isDeleted` marks who was deleted, unblocked or answered, and `updatedAt` when: of two records the later holds.
 */
export type People = {
  /** Friends and groups; nobody who has only written. */
  contacts: readonly Contact[];
  blocked: readonly BlockedPeer[];
  requests: readonly FriendRequest[];
  verified: Readonly<Record<Did, VerifiedPeer>>;
  /** One record at most: as these people know the user. */
  self: readonly OwnProfile[];
  /** What the user has deleted of their Moments, by name. */
  deletedMoments: readonly string[];
};

/** Name, picture and who may see the user, each with the time when the user chose it. */
export type OwnProfile = {
  nickname?: string;
  namedAt?: Time;
  avatarEmoji?: string;
  avatarRef?: MediaDescriptor;
  picturedAt?: Time;
  presence?: PresenceMode;
  presenceAt?: Time;
};

/** What hangs on an account beside its history, for when it moves to another device. Every part may be missing. */
export type MovingAccount = {
  /** The twelve words; none for an account that came in by a bare key. */
  mnemonic?: string;
  quorId?: string;
  avatarEmoji?: string;
  avatarRef?: MediaDescriptor;
  /** Read by whoever takes them in. */
  blocked?: unknown;
  requests?: unknown;
  self?: unknown;
  /** Texts for later, where the former device sends none any more. */
  scheduled?: unknown;
};

/** A history as it was read, from a backup or from another device. */
export type RestoredHistory = {
  /** Whose it is; empty where it does not say. */
  did: Did;
  nickname?: string;
  contacts: readonly Contact[];
  conversations: Conversations;
  groups: readonly Partial<GroupRecord>[];
  verified: Readonly<Record<Did, VerifiedPeer>>;
  drafts: Readonly<Record<Did, string>>;
  /** What each feature has packed, by its name. */
  features: Readonly<Record<string, unknown>>;
  account: MovingAccount;
};

/** Whatever the crypto core publishes; outside the core only `identity_key` (64 hex digits) is read. */
export type PrekeyBundle = { identity_key: string; [field: string]: unknown };

/** What the crypto core made for a group. Whose it is stands in the clear; all else the core alone reads. */
export type OfChain = { group_id: GroupId; sender_did: Did; chain_id: ChainId; [field: string]: unknown };
/** A text to a group. Its id is the same on every repeat. */
export type GroupCiphertext = OfChain & { id: string };

/** One encrypted message for one person. The gateway routes by `recipient_did`. */
export type CipherEnvelope = {
  type: 'MESSAGE' | 'PREKEY_MESSAGE' | 'SESSION_RESET';
  sender_did: Did;
  recipient_did: Did;
  /** 16 random bytes, base64url; the same on every repeat. */
  id: string;
  notify?: boolean;
  /** No message of its own, but others cannot be read without it: it outlasts other quiet mail, and waits without a word. */
  service?: true;
  /** Worth nothing in ten seconds: gateways keep it for nobody who is away. */
  fleeting?: true;
  /** When an invitation wakes its reader, this is the group that they are woken for. */
  group_id?: GroupId;
  [field: string]: unknown;
};

/** What proves a login to the gateway. */
export type AuthProof = { did: Did; identity_key: string; signature: string; ts: Time };

export type PresenceMode = 'mutual' | 'fuzzy' | 'hidden';
export type PresenceState = 'online' | '1h' | 'today' | '3d';
