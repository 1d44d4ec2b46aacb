/**
 * Signed snapshots of the user's groups for a paired device, valid for a few minutes. This is only a simulation: the dialog makes a
 * snapshot, counts the groups in it, and sends it nowhere. The signature protects nothing, because its key is public. Real snapshots would
 * need a secret key.
 */
import type { Did, GroupId, GroupRecord } from '../../../foundation/records';
import { signRecord } from '../signRecord';
import type { CompanionDeps, PairedDevice } from './companionDeps';

/** How long a simulated snapshot of the user's groups is valid. */
export const SNAPSHOT_TTL_MS = 600_000;
/**
 * How long a simulated `MembershipTicket` is valid, by which another device of the user may join a group. Only a test issues such tickets.
 */
export const TICKET_TTL_MS = 900_000;

export type RosterSnapshotGroup = Pick<GroupRecord, 'name' | 'members' | 'createdBy' | 'createdAt'> & {
  groupId: GroupId;
  protocolVersion: number;
  epoch: number;
  noticeText?: string;
};
export type GroupRosterSnapshot = {
  snapshotId: string;
  primaryDeviceId: string;
  targetDeviceId: string;
  groups: RosterSnapshotGroup[];
  exportedAt: number;
  expiresAt: number;
  signature: string;
};
export type MembershipTicket = {
  ticketId: string;
  groupId: GroupId;
  accountDid: Did;
  targetDeviceId: string;
  epoch: number;
  issuedAt: number;
  expiresAt: number;
  authMac: string;
};
export type RosterImportResult = {
  importedCount: number;
  updatedCount: number;
  skippedCount: number;
  groups: readonly GroupRecord[];
};

/** Loads and stores the user's real groups, not simulated ones. */
export type GroupStore = { load(): readonly GroupRecord[]; upsert(group: GroupRecord): void };

type Target = Pick<PairedDevice, 'deviceId' | 'isAuthorized' | 'publicKey'>;

const inSnapshot = (group: GroupRecord): RosterSnapshotGroup => ({
  groupId: group.id,
  name: group.name,
  members: [...group.members],
  createdBy: group.createdBy,
  createdAt: group.createdAt,
  protocolVersion: group.protocolVersion || 1,
  epoch: group.epoch || 1,
  noticeText: group.notice?.text,
});

/** The groups as JSON with their fields in a fixed order, because the text is signed. */
const canonical = (groups: readonly RosterSnapshotGroup[]): string =>
  JSON.stringify(
    groups.map(({ groupId, name, members, createdBy, createdAt, protocolVersion, epoch, noticeText }) => ({
      ...{ groupId, name, members, createdBy, createdAt, protocolVersion, epoch, noticeText },
    })),
  );

function signatureOf(snapshot: Omit<GroupRosterSnapshot, 'signature' | 'expiresAt'>, key: string): string {
  const { snapshotId, primaryDeviceId, targetDeviceId, groups, exportedAt } = snapshot;
  const groupsMac = signRecord([canonical(groups)], key);
  return signRecord([snapshotId, primaryDeviceId, targetDeviceId, groupsMac, exportedAt], key);
}

function macOf(ticket: Omit<MembershipTicket, 'authMac' | 'expiresAt'>, key: string): string {
  const { ticketId, groupId, accountDid, targetDeviceId, epoch, issuedAt } = ticket;
  return signRecord([ticketId, groupId, accountDid, targetDeviceId, epoch, issuedAt], key);
}

export class GroupRosterSync {
  constructor(private readonly deps: CompanionDeps & { groups: GroupStore }) {}

  exportGroupRosterSnapshot(
    primaryDeviceId: string,
    target: Target,
    groups: readonly GroupRecord[] = this.deps.groups.load(),
  ): GroupRosterSnapshot {
    if (!target.isAuthorized)
      throw new Error(`Target device ${target.deviceId} is not authorized for group state sync`);
    const exportedAt = this.deps.now();
    const snapshot = {
      snapshotId: `grpsnap_${exportedAt}_${this.deps.randomHex(4)}`,
      primaryDeviceId,
      targetDeviceId: target.deviceId,
      groups: groups.map(inSnapshot),
      exportedAt,
    };
    const signature = signatureOf(snapshot, target.publicKey);
    return { ...snapshot, expiresAt: exportedAt + SNAPSHOT_TTL_MS, signature };
  }

  /** Adds the groups and members that another device's snapshot contains and this device lacks. Removes nothing. */
  importGroupRosterSnapshot(
    snapshot: GroupRosterSnapshot,
    key: string,
    now = this.deps.now(),
    localGroups: readonly GroupRecord[] = this.deps.groups.load(),
  ): RosterImportResult {
    if (now > snapshot.expiresAt) throw new Error('Group roster snapshot has expired');
    if (signatureOf(snapshot, key) !== snapshot.signature)
      throw new Error('Invalid snapshot signature: potential tamper or MITM');
    const groups = [...localGroups];
    const counts = { importedCount: 0, updatedCount: 0, skippedCount: 0 };
    for (const theirs of snapshot.groups) {
      const at = groups.findIndex(({ id }) => id === theirs.groupId);
      const own = groups[at];
      const next = own ? this.merge(own, theirs) : newRecord(theirs);
      if (!own) counts.importedCount++;
      else if (next === own) counts.skippedCount++;
      else counts.updatedCount++;
      if (next === own) continue;
      if (own) groups[at] = next;
      else groups.push(next);
      this.deps.groups.upsert(next);
    }
    return { ...counts, groups };
  }

  issueMlsMembershipTicket(groupId: GroupId, accountDid: Did, target: Target, epoch = 1): MembershipTicket {
    if (!target.isAuthorized) throw new Error('Cannot issue MLS ticket to unauthorized device');
    const issuedAt = this.deps.now();
    const ticketId = `mlsf_tkt_${issuedAt}_${this.deps.randomHex(4)}`;
    const ticket = { ticketId, groupId, accountDid, targetDeviceId: target.deviceId, epoch, issuedAt };
    return { ...ticket, expiresAt: issuedAt + TICKET_TTL_MS, authMac: macOf(ticket, target.publicKey) };
  }

  verifyMlsMembershipTicket = (ticket: MembershipTicket, key: string, now = this.deps.now()): boolean =>
    now <= ticket.expiresAt && macOf(ticket, key) === ticket.authMac;

  /** Adds the new members and the new notice of a group from another device's snapshot. Returns the same object if there is nothing new. */
  private merge(own: GroupRecord, { epoch = 1, members, noticeText, createdBy }: RosterSnapshotGroup): GroupRecord {
    const change: Partial<GroupRecord> = {};
    if (epoch > (own.epoch || 1)) change.epoch = epoch;
    if (members.length > own.members.length) change.members = [...new Set([...own.members, ...members])];
    if (noticeText && own.notice?.text !== noticeText)
      change.notice = { text: noticeText, updatedAt: this.deps.now(), updatedBy: createdBy };
    return Object.keys(change).length ? { ...own, ...change } : own;
  }
}

const newRecord = ({ groupId, noticeText, ...group }: RosterSnapshotGroup): GroupRecord => ({
  ...group,
  id: groupId,
  bannedDids: [],
  muteAll: false,
  ...(noticeText !== undefined && {
    notice: { text: noticeText, updatedAt: group.createdAt, updatedBy: group.createdBy },
  }),
});
