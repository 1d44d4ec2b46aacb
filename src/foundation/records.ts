/** The types of records that several subsystems share. Their fields are stored and sent under these names. */

import type { TextKey } from './texts/catalogs';

/** The permanent id of a person, group, channel or assistant. That of a person is "did:quor:" and 32 hex digits. Compare with `sameDid`. */
export type Did = Marked<string, 'did'>;
/**
 * A text or number whose type says what it means, such as a time. Values that this app makes are accepted as they are. Values from outside
 * have to be checked by the right function of `readers.ts`. Otherwise the code does not compile.
 */
export type Marked<T, Mark extends string> = T & { readonly isA?: Mark };
/** The DID of a group: "did:quor:group:" and 16 hex digits. */
export type GroupId = Did;
/** The id of a file that is sent directly between devices: "hv_p2p_", its size, and 16 hex digits of its checksum. */
export type FileId = Marked<string, 'file id'>;
/** The id of an encryption key for a group: 16 bytes, base64url. */
export type ChainId = Marked<string, 'chain id'>;
/** A time in milliseconds since 1970. */
export type Time = Marked<number, 'time'>;
/** The id of a message, unique within a conversation: the time when it was written. `messageOrder` says how messages are sorted. */
export type MessageId = Time;

export type Identity = { did: Did; nickname: string; createdAt: Time };

/** An encrypted attachment, whose bytes are stored at the gateway. */
export type MediaDescriptor = {
  type: 'media_v1';
  cid: string;
  mime: string;
  size: number;
  name: string;
  /** The encryption key of the attachment: 64 hex digits. */
  key: string;
  /** The initialisation vector of the encryption: 24 hex digits. */
  iv: string;
  /** The ids of the chunks of a large file. `ivs` has an initialisation vector for each. */
  cids?: string[];
  ivs?: string[];
  /** The size of a picture in pixels. It is used to reserve space on the screen until the picture has loaded. */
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
  /** The user's own name for the contact, shown instead of `name`. */
  remark?: string;
  pinned?: boolean;
  pinnedAt?: Time;
  muted?: boolean;
  archived?: boolean;
  /** Whether the user has marked the chat as unread. Only set if the chat has no message that could be marked instead. */
  isUnread?: boolean;
  expireAfterSec?: number;
  /** When the timer for disappearing messages was chosen, by either side. */
  expireSetAt?: Time;
  groupClosed?: boolean;
  removedFromGroup?: boolean;
  muteAll?: boolean;
  tags?: string[];
  starred?: boolean;
  blocked?: boolean;
  updatedAt?: Time;
  isDeleted?: boolean;
  /** The user had asked to join this group, and has withdrawn the request. Only set if the group was deleted from the contacts. */
  isWithdrawn?: boolean;
  /** When the contact was added to the list of contacts, or deleted from it. Missing if that is the same as `updatedAt`. */
  since?: Time;
  /**
   * When the user chose the values of certain fields of the contact, by field name. Only has fields that the user has changed since adding the
   * contact.
   */
  decidedAt?: Readonly<Partial<Record<string, Time>>>;
  /** When the contact's safety number last stopped counting as verified: the user took this back, or the number changed. */
  unverifiedAt?: Time;
  /** True if this device could not decrypt messages of the contact. The contact's app sends them again as soon as it is open. */
  owesTexts?: boolean;
  /** The person has written to the user, but is not a friend yet. Missing for friends. */
  unconfirmed?: boolean;
  /** The user has written to this person first. Until this person answers, their device does not know the user. */
  unanswered?: boolean;
  /** Whether the contact is an assistant. This field and the following ones are not stored. */
  isAi?: boolean;
  isChannel?: boolean;
  channelCreatorDid?: Did;
  channelAdmins?: Did[];
  subscriberCount?: number;
};

export type MessageStatus = 'sending' | 'sent' | 'delivered' | 'read' | 'failed';
export type MessageReaction = { emoji: string; dids: Did[] };
/** An earlier text of an edited message. Other people could read it from `editedAt` until `until`. */
export type EditRecord = { text: string; editedAt: Time; until: Time };
export type CausalEntry = { senderDid: Did; logicalCounter: number; wallTime: Time };

export type ChatMessage = {
  id: MessageId;
  /**
   * The id by which other people know the message, if it differs from `id`. Receipts, reactions, replies, unsendings and edits refer to
   * this id. Within a conversation, each new message of a person has a higher id than the one before, even if their clock is set back,
   * because a receipt covers all lower ids.
   */
  claimedId?: MessageId;
  /** True for a failed message of the user that another device of the account may have sent. */
  mayHaveLeft?: boolean;
  /** When the gateway first accepted the message. */
  takenAt?: Time;
  /**
   * When the user's message was first sent, if that was minutes before `takenAt`. The gateway may have accepted the message then and lost it
   * since, so its recipients may have this earlier time.
   */
  leftAt?: Time;
  sender: string;
  senderDid: Did;
  /** The text as it was sent: plain text, or JSON for special messages such as photos. */
  text: string;
  time: string;
  isSelf: boolean;
  isSystem?: boolean;
  status?: MessageStatus;
  /** What the recipient's receipt says, if it has arrived before the gateway confirmed this message of the user. */
  reported?: 'delivered' | 'read';
  expireAt?: Time;
  recalled?: boolean;
  reactions?: MessageReaction[];
  /**
   * When each person chose their latest reaction, by that person's clock. Reactions that they chose earlier are ignored. These can arrive
   * later if they could not be decrypted at first.
   */
  reactedAt?: Readonly<Record<Did, Time>>;
  /** The user has removed their reaction to this message, but other people may still see it. */
  isUnreacted?: boolean;
  pinned?: boolean;
  /** The message arrived late, so it is shown above a message that the user had already written. */
  cameLater?: boolean;
  /** The user has not seen the message on this device. */
  isUnread?: boolean;
  readByDids?: Did[];
  isEdited?: boolean;
  /** The user has edited or unsent the message, and other people have not been told yet. */
  isChangeWaiting?: boolean;
  editedAt?: Time;
  editHistory?: EditRecord[];
  needsSafetyCheck?: boolean;
  canResetSession?: boolean;
  canSyncGroup?: boolean;
  groupId?: GroupId;
  causalEntry?: CausalEntry;
  /** The text that a message had before its sender unsent it. It is not stored. */
  recalledText?: string;
  /** The steps by which the assistant found this answer. */
  thinkingTrace?: readonly string[];
};

/** All conversations: the messages of each one in their order, by the normalised DID of the person or group. */
export type Conversations = Readonly<Record<Did, readonly ChatMessage[]>>;

/** A message that will be sent at a chosen time. */
export type ScheduledMessageRecord = {
  id: MessageId;
  conversationId: Did;
  /** The text of the scheduled message, as the user typed it. */
  text: string;
  /** When the message will be sent, by the device's own clock, because the user chose the time by that clock. */
  scheduledForMs: Time;
  /** The message to which the scheduled message replies. Its text is looked up when the scheduled message is sent. */
  reply?: { msgId: MessageId; author: Did };
  /** Why the scheduled message could not be sent. It then waits until the user decides what to do. */
  refusedFor?: Refusal;
};

/** Why something may not be sent. It is turned into text only when it is shown, in the reader's language and time zone. */
export type Refusal = { why: TextKey; until?: Time };

/** A contact's safety number that the user has compared and confirmed. */
export type VerifiedPeer = { digits: string; verifiedAt: Time };

export type GroupNotice = { text: string; updatedAt: Time; updatedBy: Did; updatedByName?: string };
export type InviteLink = { token: string; createdAt: Time; expiresAt: Time; createdBy: Did; revoked?: boolean };

/**
 * The gateway's log of a group differs from the one that this device has read. `seq`: the number of the last change that this device had
 * read. The other fields count changes. `missing`: those that are only in this device's log. `strange`: those that are only in the
 * gateway's log. Of the missing ones, `held` are still valid on this device, and `lost` could not be restored.
 */
export type GroupSplit = { at: Time; seq: number; missing: number; strange: number; lost: number; held?: number };
export type GroupTimer = { seconds: number; setAt: Time };

export type GroupRecord = {
  id: GroupId;
  /** The name of the group. Empty if nobody has named it. */
  name: string;
  /** All members, including the user and the owner. Empty if the user was removed. */
  members: Did[];
  /** The DID of the group's owner. */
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
  /** Until when members are muted, by DID. 0 means for good. */
  mutedMembers?: Record<Did, Time>;
  /** The invite link with its token, if this device has made it or was told about it. The group's log has only the hash of the token. */
  inviteLink?: InviteLink;
  /**
   * The hash of the invite link that is valid now. Missing if the link was revoked. While the user is asking to join, it is that of the
   * link that they used.
   */
  link?: { hash: string; expiresAt: Time };
  isClosed?: true;
  /** A stranger has added the user to the group, and its log is so long that the user is asked before it is read. */
  isLong?: true;
  /** The user has asked to join, but the group is full. */
  isFull?: true;
  /** The group's log has not been read yet, so this record has only what other people have said about the group. */
  isProvisional?: true;
  /** The group has a change that needs a newer version of the app. */
  needsUpdate?: true;
  /** After how many seconds messages of the group disappear, and when that was chosen. 0 means never. */
  timer?: GroupTimer;
  /** "asked": the user has asked to join the group. "unconfirmed": a stranger has added the user, who has not written there yet. */
  standing?: 'asked' | 'unconfirmed';
  /** What the gateway had lost of the group's log. Kept until the user closes the notice about it. */
  split?: GroupSplit;
  /** The ids of the notices about changes that the user has made to the group, and that the gateway does not have yet. */
  waiting?: readonly MessageId[];
};

/** An open friend request, as it is stored and shown. */
export type FriendRequest = {
  did: Did;
  name: string;
  avatarEmoji: string;
  quorId?: string;
  direction: 'in' | 'out';
  status: 'pending';
  ts: Time;
  /** The user's friend request, or their answer to one, has not reached the gateway yet. */
  unsent?: true;
  updatedAt?: Time;
  isDeleted?: boolean;
};

export type BlockedPeer = { did: Did; name: string; updatedAt?: Time; isDeleted?: boolean };

/**
 * Everybody whom the user knows. This list stays with the account: it is kept when the user signs out, and is part of the gateway's copy,
 * of exported files and of backups. `isDeleted` marks deleted contacts, unblocked people and answered friend requests, and `updatedAt` says
 * when that happened. If there are two records about one person, the later one counts.
 */
export type People = {
  /** Friends and groups, but not people who have only written to the user. */
  contacts: readonly Contact[];
  blocked: readonly BlockedPeer[];
  requests: readonly FriendRequest[];
  verified: Readonly<Record<Did, VerifiedPeer>>;
  /** The user's own profile. This array has at most one record. */
  self: readonly OwnProfile[];
  /**
   * Moments is a feed of posts for friends. These are the ids of the user's deleted posts, and of deleted comments and likes under the
   * user's posts.
   */
  deletedMoments: readonly string[];
};

/** The user's own name, picture and presence setting, each with the time when the user chose it. */
export type OwnProfile = {
  nickname?: string;
  namedAt?: Time;
  avatarEmoji?: string;
  avatarRef?: MediaDescriptor;
  picturedAt?: Time;
  presence?: PresenceMode;
  presenceAt?: Time;
};

/** The data of an account, apart from its chats, that moves with it to another device. Every part may be missing. */
export type MovingAccount = {
  /** The twelve recovery words. Missing for an account that was restored from its private key. */
  mnemonic?: string;
  quorId?: string;
  avatarEmoji?: string;
  avatarRef?: MediaDescriptor;
  /** The following fields come from another device, and were not checked yet. The code that imports them checks them. */
  blocked?: unknown;
  requests?: unknown;
  self?: unknown;
  /** Scheduled messages. Missing if the device from which the account has moved still sends them itself. */
  scheduled?: unknown;
};

/** Chats, contacts and groups that were read from a backup or another device. */
export type RestoredHistory = {
  /** The DID of the person to whom these chats and contacts belong. Empty if the backup does not say. */
  did: Did;
  nickname?: string;
  contacts: readonly Contact[];
  conversations: Conversations;
  groups: readonly Partial<GroupRecord>[];
  verified: Readonly<Record<Did, VerifiedPeer>>;
  drafts: Readonly<Record<Did, string>>;
  /** The data that each feature has added to the backup, by the name of the feature. */
  features: Readonly<Record<string, unknown>>;
  account: MovingAccount;
};

/**
 * The public keys of a person, as the crypto core publishes them. Outside of the core, only `identity_key` is read, which has 64 hex
 * digits.
 */
export type PrekeyBundle = { identity_key: string; [field: string]: unknown };

/**
 * Data about the encryption of a group, such as a key or an encrypted message. Only the crypto core reads the fields that are not listed
 * here.
 */
export type OfChain = { group_id: GroupId; sender_did: Did; chain_id: ChainId; [field: string]: unknown };
/** An encrypted message to a group. It has the same id when it is sent again. */
export type GroupCiphertext = OfChain & { id: string };

/** An envelope: an encrypted message or signal for one person. The gateway delivers it to `recipient_did`. */
export type CipherEnvelope = {
  type: 'MESSAGE' | 'PREKEY_MESSAGE' | 'SESSION_RESET';
  sender_did: Did;
  recipient_did: Did;
  /** The id of the envelope: 16 random bytes, base64url. It stays the same when the envelope is sent again. */
  id: string;
  notify?: boolean;
  /**
   * The envelope contains an important signal, such as a key or an unsending. The gateway stores it even if the mailbox is full for messages,
   * and does not tell its sender if the recipient is away.
   */
  service?: true;
  /** The envelope is useless after ten seconds, so gateways do not keep it for people who are offline. */
  fleeting?: true;
  /** The group to which the envelope invites its recipient, who gets a notification about it. */
  group_id?: GroupId;
  [field: string]: unknown;
};

/** The signed proof by which a device logs in to the gateway. */
export type AuthProof = { did: Did; identity_key: string; signature: string; ts: Time };

export type PresenceMode = 'mutual' | 'fuzzy' | 'hidden';
export type PresenceState = 'online' | '1h' | 'today' | '3d';
