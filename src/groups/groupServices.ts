/** The interfaces of the three services of groups, and what they depend on. */
import type { Kv } from '../device/kv';
import type { App } from '../foundation/app';
import type { SharedClock } from '../foundation/clock';
import type { ErrorForUser } from '../foundation/ErrorForUser';
import type { Did, GroupId, GroupRecord, InviteLink, MessageId } from '../foundation/records';
import type { InboundPorts } from '../messaging/receiving/inboundPorts';
import type { GroupSending } from '../messaging/sending/sendingPorts';
import type { Group } from '../protocol/groups/bans';
import type { GroupChange } from '../protocol/groups/groupChange';

export type GroupDeps = App & {
  kv: Kv;
  now(): number;
  clock: Pick<SharedClock, 'isOver'>;
  nextMessageId(): MessageId;
  /** The browser's locks, which keep several tabs of one user from doing the same work at the same time. */
  locks?: LockManager;
};

/** The result of trying to change a group. "repeat": the group was already as the change would have made it. */
export type Judged = 'done' | 'repeat' | 'refused';

/**
 * The logs of all groups. The state `groups` shows what the logs say, with the user's own changes that are not in them yet. Works in every
 * tab, but only the leading tab talks to the gateway.
 */
export type GroupLogs = {
  /** Loads the stored groups before anything is shown. */
  load(me: Did): Promise<void>;
  /** Begins to receive changes of the groups' logs on this connection. Returns a function that ends this. */
  start(): () => void;
  /**
   * Requests the new commits of every group. If a group is in the contact list but not stored on this device yet, requests its whole log.
   */
  afterLogin(): void;
  /** Creates a group with the user as its owner. It is shown at once. */
  create(name: string, members: readonly Did[]): Promise<Group>;
  /**
   * Makes a change of a group on the user's behalf. The change is checked, stored and shown at once, and sent as soon as the gateway can
   * be reached.
   */
  change(groupId: GroupId, change: GroupChange): Promise<Judged>;
  /**
   * Adds a group that this device does not know, and requests its log. Until the log was read, the group is shown as `known` describes
   * it.
   */
  begin(groupId: GroupId, known?: Partial<GroupRecord>): void;
  /** Reads the log of a group that another person mentioned. The group stays hidden until `reveal` is called. */
  lookUp(groupId: GroupId, known: Partial<GroupRecord>): Promise<void>;
  /**
   * Shows a group that `lookUp` has loaded without showing it. The group stays hidden if the same stranger has already added the user to
   * too many groups in which the user has not written.
   */
  reveal(groupId: GroupId): Promise<void>;
  /**
   * Stores groups when the account was moved here from another device, before the account is opened here for the first time. This brings
   * their invite links, which the groups' logs do not contain.
   */
  storeFromOtherDevice(known: readonly Partial<GroupRecord>[]): Promise<void>;
  /**
   * Stores what members send outside the group's log: the timer for disappearing messages, and the invite link with its token. The link
   * is valid only if the log has the token's hash. `isAnswered`: the user has written in a group to which a stranger had added them.
   */
  learn(
    groupId: GroupId,
    told: Pick<Partial<GroupRecord>, 'inviteLink' | 'timer'> & { isAnswered?: true },
  ): Promise<void>;
  /** The user has read the notice that the gateway's log of this group had changed, so the notice is removed. */
  dismissSplitNotice(groupId: GroupId): Promise<void>;
  /** Whether the group's log was read to its end since the last login. Also true if the log is not read any more, as after leaving. */
  hasRead(groupId: GroupId): boolean;
  /**
   * Resolves when the group's log was read to its end, when the app turns out to be too old to read it, or when it is not read any more.
   */
  whenRead(groupId: GroupId): Promise<void>;
  /** Whether the group's log contains a change that this app is too old to read. Then the app does not know who is a member now. */
  needsUpdate(groupId: GroupId): boolean;
  /**
   * Requests the commits that this device does not have yet, up to the one with the number `seq`. Resolves when they were read or cannot
   * be read, and at once if the user has left the group.
   */
  readUpTo(groupId: GroupId, seq: number): Promise<void>;
  /**
   * The group as its log defines it, without changes of the user that the gateway has not accepted yet. Commits that the gateway has lost
   * still count if this device has read them.
   */
  logged(groupId: GroupId): Group | undefined;
  /** The number of the last commit in the group's log that this device has read. */
  seqOf(groupId: GroupId): number;
  /** When the gateway accepted the commit by which this person left or was removed. Undefined if the person came back. */
  departedAt(groupId: GroupId, did: Did): number | undefined;
  /** The people whom this member removed and who have not come back, the latest first. */
  removedBy(groupId: GroupId, did: Did): readonly Did[];
  /**
   * The people who are removed together with a member: everybody whom the member has added or let in by a link, and everybody whom these
   * people have added in turn. Admins and people in `known` are not removed.
   */
  addedBy(groupId: GroupId, did: Did, known?: readonly Did[]): readonly Did[];
  /** How many times this person has left the group since the given time. */
  leavesSince(groupId: GroupId, did: Did, since: number): number;
  /** Whether this token belongs to an invite link of the group, even to one that was replaced long ago. */
  knowsLinkToken(groupId: GroupId, token: string): boolean;
  /** The user's answer to the question whether to load the very long log of a stranger's group. */
  decideOnLongLog(groupId: GroupId, isWanted: boolean): Promise<void>;
  /**
   * Notes why the user's request to join has failed: the link is no longer valid, or the group is full. The user can ask again later by
   * opening a link.
   */
  failJoinRequest(groupId: GroupId, isFull?: boolean): Promise<void>;
  /** Whether this member was muted when the gateway accepted their message. */
  wasMuted(groupId: GroupId, did: Did, at: number): boolean;
  /** The member who added the user. Undefined if the user joined by a link. */
  broughtBy(groupId: GroupId): Did | undefined;
  /** Whether this person added the user to the group although the user had blocked them. */
  addedUserDespiteBlock(groupId: GroupId, did: Did): boolean;
  /**
   * Calls the listener in the leading tab for each new commit. A commit that was made on this device (`isOwn`) is reported again after a
   * restart, until all listeners have handled it without an error.
   */
  onCommitted(listener: (committed: Committed) => void | Promise<void>): () => void;
  /** Whether the user has asked to join the group, on any device, and no member has let the user in yet. */
  waitsToBeLetIn(groupId: GroupId): boolean;
  /**
   * Withdraws the user's request to join, on all devices of the account. The withdrawal counts until the user asks again or is added by
   * somebody. If the app is asking the user whether to load the group's very long log, this answers no instead. Returns false if there was
   * neither a request nor such a question.
   */
  withdraw(groupId: GroupId): Promise<boolean>;
  /** Removes a group that the user has left or deleted. It only comes back if the user is invited again. */
  forget(groupId: GroupId): Promise<void>;
  /**
   * The groups that the user has left or has withdrawn a request to join, and the groups from which the user was removed and whose chat the
   * user has deleted.
   */
  left(): GroupId[];
};
export type Committed = { groupId: GroupId; change: GroupChange; by: Did; isOwn: boolean; at: number; seq: number };

/** The service that handles the sender keys of groups, invitations, and messages that wait for their key. */
export type GroupKeys = GroupSending & {
  /**
   * `takeFanout` handles messages and signals that were sent to a whole group. `takePayload` handles signals about groups that one person
   * sent to the user alone.
   */
  takeFanout: NonNullable<InboundPorts['groupFanout']>;
  takePayload: NonNullable<InboundPorts['groupPayload']>;
  /** Begins to react to changes of the groups' logs, for example by inviting new members. Returns a function that ends this. */
  start(): () => void;
  /**
   * Called after a login. From then on, the app tries again to send keys to members who could not be reached, and requests missing keys
   * again.
   */
  afterLogin(): void;
  handleResendSenderKeys(groupId: GroupId, isQuiet?: boolean): Promise<void>;
  handleSyncGroupKey(groupId: GroupId): Promise<void>;
  /** Deletes the keys of a group that the user has left, so that this device can no longer decrypt what others wrote there. */
  forget(groupId: GroupId): Promise<void>;
  /** How many members still lack a key with which the user's group messages are encrypted. */
  pendingKeys(groupId: GroupId): Promise<number>;
  /** Sends a signal, such as an invitation, to single people. The signal is stored until the gateway has it. */
  tell(
    dids: Did | readonly Did[],
    payload: string,
    options?: { notify?: boolean; asksFor?: GroupId; delayMs?: number },
  ): Promise<void>;
  /** Sends a signal to a whole group, but only once, without a retry. For signals that are soon useless, such as those of a meeting. */
  sendGroupMeta(groupId: GroupId, text: string): Promise<boolean>;
};

/** An error whose text is shown to the user unchanged. */
export type GroupRefusal = ErrorForUser;

/** What the user can do in groups, such as creating one or removing a member. */
export type GroupActions = {
  handleCreateGroup(name: string, memberDids: readonly Did[]): Promise<void>;
  handleAddMembers(groupId: GroupId, dids: readonly Did[]): Promise<void>;
  handleRenameGroup(groupId: GroupId, name: string): Promise<void>;
  handleGroupAvatarFile(groupId: GroupId, file: File): Promise<void>;
  handleUpdateGroupNotice(groupId: GroupId, text: string): Promise<void>;
  handleTransferOwnership(groupId: GroupId, newOwnerDid: Did): Promise<void>;
  handleToggleGroupMuteAll(groupId: GroupId, muteAll: boolean): Promise<void>;
  /**
   * `withThem`: people whom the user has chosen to remove together with the member. Without it, the user is asked to confirm the removal.
   */
  handleKickMember(groupId: GroupId, kickedDid: Did, kickedName: string, withThem?: readonly Did[]): Promise<void>;
  handleSetGroupAdmins(groupId: GroupId, adminDids: readonly Did[]): Promise<void>;
  /** Mutes a member for `durationMs`. A negative duration ends the mute, and 0 mutes for good. */
  handleMuteGroupMember(groupId: GroupId, targetDid: Did, durationMs: number): Promise<void>;
  handleCreateGroupInviteLink(groupId: GroupId, expiresAt?: number): Promise<InviteLink>;
  handleRevokeGroupInviteLink(groupId: GroupId): Promise<void>;
  /** The URL of the invite link; null if no link is valid. */
  inviteUrl(group: GroupRecord): string | null;
  /**
   * Asks to join the group of an invite link or scanned code, or opens its chat if the user is a member. For a typed id, it can only open
   * the chat. Returns false if the input does not name a group.
   */
  joinGroupFromUrlOrInput(input: string): Promise<boolean>;
  leaveGroup(groupId: GroupId): Promise<void>;
  dissolveGroup(groupId: GroupId): Promise<void>;
};
export type ActionDeps = App & { now(): number };
/** Actions of the user in groups. Their code is only loaded when the user opens a sheet about groups or first uses one of the actions. */
export type LazyActions = Omit<GroupActions, 'inviteUrl'>;

declare module '../foundation/app' {
  interface Services {
    groupLogs: GroupLogs;
    groupKeys: GroupKeys;
    groupActions: GroupActions;
  }
}
