/** What the three services of groups are made from, and offer to one another and to the screens. */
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
  /** Keeps the tabs of one person from doing the same at once. */
  locks?: LockManager;
};

/** What the reducer made of a change. */
export type Judged = 'done' | 'repeat' | 'refused';

/**
 * The ordered logs. The group is what its log made; the state (`groups`) shows that with this user's own changes on top that are
 * still due. Works in every tab: the leading one speaks with the gateway.
 */
export type GroupLogs = {
  /** Reads what this device keeps, before anything is shown. */
  load(me: Did): Promise<void>;
  /** Takes what this connection brings of the logs. Returns the undo. */
  start(): () => void;
  /** Reads what is new in every log, and the whole of it where the contact list has a group without a record. */
  afterLogin(): void;
  /** Founds a group with the user as its owner; shown at once. */
  create(name: string, members: readonly Did[]): Promise<Group>;
  /** An own change: judged, stored as due, shown, and committed as soon as the gateway can be reached. */
  change(groupId: GroupId, change: GroupChange): Promise<Judged>;
  /** A group without a record: a provisional one, built from the log, which is asked for from the start. */
  begin(groupId: GroupId, known?: Partial<GroupRecord>): void;
  /** Reads the log of a group of which somebody speaks. It is shown once it is revealed. */
  lookUp(groupId: GroupId, known: Partial<GroupRecord>): Promise<void>;
  /** Not where a stranger has put the user into many others that they have never answered. */
  reveal(groupId: GroupId): Promise<void>;
  /** The same before the first session of an account that comes from another device, whose links no log brings back. */
  arrive(known: readonly Partial<GroupRecord>[]): Promise<void>;
  /**
   * What was told beside the log: the link with its token, which counts if the log has its hash, and the timer. `isAnswered`: the user has
   * written in a group into which a stranger had brought them.
   */
  learn(
    groupId: GroupId,
    told: Pick<Partial<GroupRecord>, 'inviteLink' | 'timer'> & { isAnswered?: true },
  ): Promise<void>;
  /** The user has read that the gateway showed another history. */
  closeSplit(groupId: GroupId): Promise<void>;
  /** Whether the log was read since the last login. */
  hasRead(groupId: GroupId): boolean;
  /** Resolves once it was, or once the app turns out to be too old for it. */
  whenRead(groupId: GroupId): Promise<void>;
  /** The log goes on with a change for which this app is too old: who belongs to the group by now, it cannot know. */
  needsUpdate(groupId: GroupId): boolean;
  /** Asks for what is missing up to this commit; resolves when it was read, or could not be: at once where the user has left. */
  readUpTo(groupId: GroupId, seq: number): Promise<void>;
  /** As the log has it, without what is still due here, and with what was read before and is missing there. */
  logged(groupId: GroupId): Group | undefined;
  /** The last commit that was read. */
  seqOf(groupId: GroupId): number;
  /** When the gateway took the commit that put them out, if they have not come back. */
  wentAt(groupId: GroupId, did: Did): number | undefined;
  /** Whom they have put out who is still out, the last ones first. */
  putOutBy(groupId: GroupId, did: Did): readonly Did[];
  /** The members whom they have added or let in by a link, and whom these have: all who go with them, unless the removal names them as `known`. */
  addedBy(groupId: GroupId, did: Did, known?: readonly Did[]): readonly Did[];
  /** How often they have left since then. */
  leavesSince(groupId: GroupId, did: Did, since: number): number;
  /** Whether a member gave it away, be it long ago. */
  knewLink(groupId: GroupId, token: string): boolean;
  /** A stranger's group has a long log (`isLong`): whether it is to be read to its end. */
  decideOnLong(groupId: GroupId, isWanted: boolean): Promise<void>;
  /** Nobody lets the user in by the link that they showed, or not while the group is full. They may open it, or another one, again. */
  endRequest(groupId: GroupId, isFull?: boolean): Promise<void>;
  /** Whether they were forbidden to write there when the gateway took what they wrote. */
  wasMuted(groupId: GroupId, did: Did, at: number): boolean;
  /** Who brought the user in, if they did not come by a link. */
  broughtBy(groupId: GroupId): Did | undefined;
  /** The same person, blocked before they did so and since. */
  isUnwelcome(groupId: GroupId, did: Did): boolean;
  /**
   * In the leading tab, after a commit was applied that is news here: who made it, what it did, and whether it was made on this
   * device. Then it is told again after the next start, unless what the listener returned had settled.
   */
  onCommitted(listener: (committed: Committed) => void | Promise<void>): () => void;
  /** Whether the user has asked, on whichever device, and nobody has let them in yet. */
  waitsToBeLetIn(groupId: GroupId): boolean;
  /**
   * The user no longer wants to be let in: that holds on all devices until they ask again, or somebody brings them in. False where they
   * do not wait for that.
   */
  withdraw(groupId: GroupId): Promise<boolean>;
  /** The user left, or deletes everything: nothing brings it back but a new invitation. */
  forget(groupId: GroupId): Promise<void>;
  /** Those that the user has left, and those that they were put out of and whose chat they have deleted. */
  left(): GroupId[];
};
export type Committed = { groupId: GroupId; change: GroupChange; by: Did; isOwn: boolean; at: number; seq: number };

/** Keys, invitations and the messages that wait for them. */
export type GroupKeys = GroupSending & {
  /** What arrives for a group, and from one member to this one. */
  takeFanout: NonNullable<InboundPorts['groupFanout']>;
  takePayload: NonNullable<InboundPorts['groupPayload']>;
  /** Follows what the logs say. Returns the undo. */
  start(): () => void;
  /** Everybody can be tried and asked once more. */
  afterLogin(): void;
  handleResendSenderKeys(groupId: GroupId, isQuiet?: boolean): Promise<void>;
  handleSyncGroupKey(groupId: GroupId): Promise<void>;
  /** Where the user has left: nothing here opens any more what others wrote there. */
  forget(groupId: GroupId): Promise<void>;
  /** Keys that still wait to be handed over. */
  pendingKeys(groupId: GroupId): Promise<number>;
  /** A payload for single members, stored until the gateway has it. */
  tell(
    dids: Did | readonly Did[],
    payload: string,
    options?: { notify?: boolean; asksFor?: GroupId; delayMs?: number },
  ): Promise<void>;
  /** True of what holds right now only, such as a meeting: sent once or never. */
  sendGroupMeta(groupId: GroupId, text: string): Promise<boolean>;
};

/** Refusals come as `ErrorForUser`, whose text is shown as it stands. */
export type GroupRefusal = ErrorForUser;

/** What the user does. */
export type GroupActions = {
  handleCreateGroup(name: string, memberDids: readonly Did[]): Promise<void>;
  handleAddMembers(groupId: GroupId, dids: readonly Did[]): Promise<void>;
  handleRenameGroup(groupId: GroupId, name: string): Promise<void>;
  handleGroupAvatarFile(groupId: GroupId, file: File): Promise<void>;
  handleUpdateGroupNotice(groupId: GroupId, text: string): Promise<void>;
  handleTransferOwnership(groupId: GroupId, newOwnerDid: Did): Promise<void>;
  handleToggleGroupMuteAll(groupId: GroupId, muteAll: boolean): Promise<void>;
  /** `withThem`: whom the user removes along with them, having seen who that is. Without it the user is asked first. */
  handleKickMember(groupId: GroupId, kickedDid: Did, kickedName: string, withThem?: readonly Did[]): Promise<void>;
  handleSetGroupAdmins(groupId: GroupId, adminDids: readonly Did[]): Promise<void>;
  /** Negative: no longer muted; 0: for good. */
  handleMuteGroupMember(groupId: GroupId, targetDid: Did, durationMs: number): Promise<void>;
  handleCreateGroupInviteLink(groupId: GroupId, expiresAt?: number): Promise<InviteLink>;
  handleRevokeGroupInviteLink(groupId: GroupId): Promise<void>;
  /** The address that lets somebody in; null while there is none that counts. */
  inviteUrl(group: GroupRecord): string | null;
  /** A link, code, typed id or scanned text. False: it names no group. */
  joinGroupFromUrlOrInput(input: string): Promise<boolean>;
  leaveGroup(groupId: GroupId): Promise<void>;
  dissolveGroup(groupId: GroupId): Promise<void>;
};
export type ActionDeps = App & { now(): number };
/** Fetched with the first tap. */
export type LateActions = Omit<GroupActions, 'inviteUrl'>;

declare module '../foundation/app' {
  interface Services {
    groupLogs: GroupLogs;
    groupKeys: GroupKeys;
    groupActions: GroupActions;
  }
}
