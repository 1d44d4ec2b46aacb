/**
 * One entry of a group's log: what its sender changed, signed. Older apps take the group from the copy that goes with it; for all
 * others the change alone counts.
 */
import { fromHex, fromUtf8, toHex, utf8 } from '../../foundation/bytes';
import { normalizeDid, sameDid } from '../../foundation/did';
import { MAX_TOLD_NAME_LENGTH } from '../../foundation/nickname';
import {
  type Fields,
  parseFields,
  readDid,
  readFields,
  readGroupId,
  readLine,
  readList,
  readNumber,
  readText,
  readTime,
  readWhole,
} from '../../foundation/readers';
import type { Did, GroupId, GroupNotice, GroupRecord, MediaDescriptor, Time } from '../../foundation/records';
import { readMediaDescriptor } from '../media';
import type { GroupChange } from './groupChange';
import { checkGroupProtocolVersion, GROUP_PROTOCOL_VERSION } from './protocolVersion';
import { readGroupChange } from './readGroupChange';
import { readNotice } from './readNotice';

/** What makes a commit its sender's own, and new. */
export type CommitProof = {
  /** By this the sender knows their own commit again. */
  id: string;
  /** One more than that of the sender's last one in this log: an old commit counts for nothing when it comes again. */
  number: number;
  identityKey: string;
  signature: string;
};

export type GroupCommitBody = {
  kind: 'sk_dist_v1';
  protocolVersion: number;
  groupId: GroupId;
  groupName: string;
  members: Did[];
  createdBy: Did;
  createdAt: Time;
  avatarRef?: MediaDescriptor;
  notice?: GroupNotice;
  bannedDids?: Did[];
  epoch?: number;
  admins?: Did[];
  /** What the sender calls themselves. */
  byName?: string;
  change?: GroupChange;
  proof?: CommitProof;
};

/** `signed` is the text under the signature. */
export type DecodedCommit =
  | { status: 'ok'; body: GroupCommitBody; signed: string }
  | { status: 'unsupported'; protocolVersion: number }
  | { status: 'invalid' };

const SIGNATURE = /^[0-9a-f]{128}$/;
/** Ours have four. Thousands can be written on some devices alone, and everybody has to read the same. */
const MOST_LEVELS = 32;

const isFlat = (value: unknown, levels = MOST_LEVELS): boolean =>
  typeof value !== 'object' || !value || (levels > 0 && Object.values(value).every((one) => isFlat(one, levels - 1)));

/** The body without its signature, as both sides write it. */
function signedText({ proof, ...body }: Fields): string {
  const { signature: _, ...claims } = readFields(proof) ?? {};
  return JSON.stringify({ ...body, proof: claims });
}

type Unsigned = Omit<GroupCommitBody, 'proof'> & { proof: Omit<CommitProof, 'signature'> };

/** `sign` answers with the signature in hex. */
export async function encodeCommitBody(body: Unsigned, sign: (text: string) => Promise<string>): Promise<string> {
  const signature = await sign(signedText(body));
  return toHex(utf8(JSON.stringify({ ...body, proof: { ...body.proof, signature } })));
}

/** The copy of a group that goes with a change of it. */
export const commitCopy = (group: GroupRecord): Omit<GroupCommitBody, 'proof' | 'change'> => ({
  kind: 'sk_dist_v1',
  protocolVersion: GROUP_PROTOCOL_VERSION,
  groupId: group.id,
  groupName: group.name,
  members: group.members,
  createdBy: group.createdBy,
  createdAt: group.createdAt,
  avatarRef: group.avatarRef,
  notice: group.notice,
  bannedDids: group.bannedDids,
  epoch: group.epoch,
  admins: group.admins,
});

const dids = (value: unknown) => readList(value, 5_000, readDid);

function readProof(value: unknown): CommitProof | undefined {
  const proof = readFields(value);
  const [id, number] = [readText(proof?.id, 64), readWhole(proof?.number)];
  const [identityKey, signature] = [readText(proof?.identityKey), readText(proof?.signature)];
  if (!id || number === undefined || !/^[0-9a-f]{64}$/.test(identityKey ?? '') || !SIGNATURE.test(signature ?? ''))
    return undefined;
  return { id, number, identityKey: identityKey!, signature: signature! };
}

export function decodeCommitBody(payloadHex: string): DecodedCommit {
  const bytes = fromHex(payloadHex);
  const fields = parseFields((bytes && fromUtf8(bytes)) ?? '');
  const groupId = readGroupId(fields?.groupId);
  if (fields?.kind !== 'sk_dist_v1' || !groupId || !isFlat(fields)) return { status: 'invalid' };
  const version = checkGroupProtocolVersion(fields.protocolVersion);
  if (!version.ok) return { status: 'unsupported', protocolVersion: version.version };
  const createdAt = readTime(fields.createdAt) ?? Date.now();
  const createdBy = normalizeDid(readDid(fields.createdBy) ?? '');
  const body: GroupCommitBody = {
    kind: 'sk_dist_v1',
    protocolVersion: version.version,
    groupId,
    groupName: readText(fields.groupName)?.trim() ?? '',
    members: dids(fields.members) ?? [],
    createdBy,
    createdAt,
    avatarRef: readMediaDescriptor(fields.avatarRef) ?? undefined,
    notice: readNotice(fields.notice, { createdAt, createdBy }),
    bannedDids: dids(fields.bannedDids),
    epoch: readNumber(fields.epoch),
    admins: dids(fields.admins),
    byName: readLine(fields.byName, MAX_TOLD_NAME_LENGTH),
    change: readGroupChange(fields.change) ?? undefined,
    proof: readProof(fields.proof),
  };
  return { status: 'ok', body, signed: signedText(fields) };
}

/** What a commit is worth to whoever keeps a log; null when it says nothing about this group. */
export type Claim = { change: GroupChange; byName: string; proof: CommitProof; signed: string };

export function claimOf(groupId: GroupId, payloadHex: string): Claim | null {
  const decoded = decodeCommitBody(payloadHex);
  if (decoded.status !== 'ok' || !sameDid(decoded.body.groupId, groupId)) return null;
  const { change, proof, byName = '' } = decoded.body;
  return change && proof ? { change, proof, byName, signed: decoded.signed } : null;
}
