/**
 * One entry of a group's log: what its sender changed, signed. It carries no copy of the group, because in a large group the copy alone
 * would exceed the size limit of a commit.
 */
import { fromHex, fromUtf8, toHex, utf8 } from '../../foundation/bytes';
import { sameDid } from '../../foundation/did';
import { MAX_TOLD_NAME_LENGTH } from '../../foundation/nickname';
import {
  type Fields,
  parseFields,
  readFields,
  readGroupId,
  readLine,
  readText,
  readWhole,
} from '../../foundation/readers';
import type { GroupId } from '../../foundation/records';
import { PROTOCOL_VERSION } from '../protocolVersion';
import { type GroupChange, VERSION_NEEDED } from './groupChange';
import { checkGroupProtocolVersion, GROUP_PROTOCOL_VERSION } from './groupProtocol';
import { readGroupChange } from './readGroupChange';

/** What makes a commit its sender's own, and new. */
export type CommitProof = {
  /** By this the sender knows their own commit again. */
  id: string;
  /** One more than that of the sender's last one in this log: an old commit counts for nothing when it comes again. */
  number: number;
  identityKey: string;
  signature: string;
};

/** What somebody changes, before they sign it. `byName`: what they call themselves. */
export type UnsignedCommit = {
  groupId: GroupId;
  byName?: string;
  change: GroupChange;
  proof: Omit<CommitProof, 'signature'>;
};

const KIND = 'sk_dist_v1';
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

/** `sign` answers with the signature in hex. */
export async function encodeCommit(commit: UnsignedCommit, sign: (text: string) => Promise<string>): Promise<string> {
  const needs = VERSION_NEEDED[commit.change.kind];
  const body = { kind: KIND, protocolVersion: GROUP_PROTOCOL_VERSION, needs, ...commit };
  const signature = await sign(signedText(body));
  return toHex(utf8(JSON.stringify({ ...body, proof: { ...body.proof, signature } })));
}

function readProof(value: unknown): CommitProof | undefined {
  const proof = readFields(value);
  const [id, number] = [readText(proof?.id, 64), readWhole(proof?.number)];
  const [identityKey, signature] = [readText(proof?.identityKey), readText(proof?.signature)];
  if (!id || number === undefined || !/^[0-9a-f]{64}$/.test(identityKey ?? '') || !SIGNATURE.test(signature ?? ''))
    return undefined;
  return { id, number, identityKey: identityKey!, signature: signature! };
}

/** What a commit is worth to whoever keeps a log. `signed` is the text under the signature. */
export type Claim = { change: GroupChange; byName: string; proof: CommitProof; signed: string };

function bodyOf(payloadHex: string): Fields | null {
  const bytes = fromHex(payloadHex);
  return parseFields((bytes && fromUtf8(bytes)) ?? '');
}

/**
 * The protocol version that a commit needs, where this app is older. The gateway has read it, so it is no member's invention; a gateway that
 * lies about it could as well keep the log to itself.
 */
export function newerVersionOf(payloadHex: string): number | undefined {
  const needs = readWhole(bodyOf(payloadHex)?.needs);
  return needs !== undefined && needs > PROTOCOL_VERSION ? needs : undefined;
}

/** Null when it says nothing about this group, or needs another version than it says. */
export function claimOf(groupId: GroupId, payloadHex: string): Claim | null {
  const fields = bodyOf(payloadHex);
  if (fields?.kind !== KIND || !sameDid(readGroupId(fields.groupId), groupId) || !isFlat(fields)) return null;
  const [change, proof] = [readGroupChange(fields.change), readProof(fields.proof)];
  if (!change || !proof || !checkGroupProtocolVersion(fields.protocolVersion).ok) return null;
  if (fields.needs !== VERSION_NEEDED[change.kind]) return null;
  return { change, proof, byName: readLine(fields.byName, MAX_TOLD_NAME_LENGTH) ?? '', signed: signedText(fields) };
}
