/**
 * A commit: one signed change in the log of a group. It contains no copy of the group, because that would exceed the
 * size limit of a commit in a large group.
 */
import { fromHex, fromUtf8, toHex, utf8 } from '../../foundation/bytes';
import { sameDid } from '../../foundation/did';
import { MAX_PERSON_NAME_LENGTH_IN_MESSAGES } from '../../foundation/nickname';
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

/** The part of a commit that proves who made it, and that it is not an old one that was sent again. */
export type CommitProof = {
  /** A random id, by which the sender recognises their own commit in the group's log. */
  id: string;
  /**
   * Counts the sender's commits in this group's log. An old commit that is sent to the gateway again has an old number, and the gateway and
   * all members ignore it.
   */
  number: number;
  identityKey: string;
  signature: string;
};

/** A commit before it is signed. `byName` is the name that the sender gave themselves. */
export type UnsignedCommit = {
  groupId: GroupId;
  byName?: string;
  change: GroupChange;
  proof: Omit<CommitProof, 'signature'>;
};

/** The value of the field `kind` in every group commit. The value looks like "sender key distribution", but commits contain no keys. */
const GROUP_COMMIT_FORMAT_NAME = 'sk_dist_v1';
const GROUP_COMMIT_SIGNATURE_PATTERN = /^[0-9a-f]{128}$/;
/**
 * The deepest nesting of objects that a commit may have; this app writes four levels. Without a limit, some devices could read a commit
 * with thousands of levels and others could not, and their groups would differ.
 */
const MAX_GROUP_COMMIT_JSON_DEPTH = 32;

const isWithinDepth = (value: unknown, levels = MAX_GROUP_COMMIT_JSON_DEPTH): boolean =>
  typeof value !== 'object' ||
  !value ||
  (levels > 0 && Object.values(value).every((one) => isWithinDepth(one, levels - 1)));

/** The text that is signed: the whole commit except its signature. The sender and the readers build this text in the same way. */
function signedText({ proof, ...body }: Fields): string {
  const { signature: _, ...claims } = readFields(proof) ?? {};
  return JSON.stringify({ ...body, proof: claims });
}

/** Signs a commit and encodes it. `sign` returns the signature in hex. */
export async function encodeCommit(commit: UnsignedCommit, sign: (text: string) => Promise<string>): Promise<string> {
  const needs = VERSION_NEEDED[commit.change.kind];
  const body = { kind: GROUP_COMMIT_FORMAT_NAME, protocolVersion: GROUP_PROTOCOL_VERSION, needs, ...commit };
  const signature = await sign(signedText(body));
  return toHex(utf8(JSON.stringify({ ...body, proof: { ...body.proof, signature } })));
}

function readProof(value: unknown): CommitProof | undefined {
  const proof = readFields(value);
  const [id, number] = [readText(proof?.id, 64), readWhole(proof?.number)];
  const [identityKey, signature] = [readText(proof?.identityKey), readText(proof?.signature)];
  if (
    !id ||
    number === undefined ||
    !/^[0-9a-f]{64}$/.test(identityKey ?? '') ||
    !GROUP_COMMIT_SIGNATURE_PATTERN.test(signature ?? '')
  )
    return undefined;
  return { id, number, identityKey: identityKey!, signature: signature! };
}

/** The content of a commit that was read. `signed` is the text that its signature has to fit. */
export type ParsedCommit = { change: GroupChange; byName: string; proof: CommitProof; signed: string };

function bodyOf(payloadHex: string): Fields | null {
  const bytes = fromHex(payloadHex);
  return parseFields((bytes && fromUtf8(bytes)) ?? '');
}

/**
 * If a commit needs a newer app, returns the protocol version that it needs; otherwise undefined. A member cannot claim a wrong version,
 * because the gateway refuses such a commit. A dishonest gateway could, but it could just as well withhold the group's log.
 */
export function newerVersionOf(payloadHex: string): number | undefined {
  const needs = readWhole(bodyOf(payloadHex)?.needs);
  return needs !== undefined && needs > PROTOCOL_VERSION ? needs : undefined;
}

/** Reads a commit. Null if it is invalid, belongs to another group, or names a wrong protocol version. */
export function parseCommit(groupId: GroupId, payloadHex: string): ParsedCommit | null {
  const fields = bodyOf(payloadHex);
  if (
    fields?.kind !== GROUP_COMMIT_FORMAT_NAME ||
    !sameDid(readGroupId(fields.groupId), groupId) ||
    !isWithinDepth(fields)
  )
    return null;
  const [change, proof] = [readGroupChange(fields.change), readProof(fields.proof)];
  if (!change || !proof || !checkGroupProtocolVersion(fields.protocolVersion).ok) return null;
  if (fields.needs !== VERSION_NEEDED[change.kind]) return null;
  return {
    change,
    proof,
    byName: readLine(fields.byName, MAX_PERSON_NAME_LENGTH_IN_MESSAGES) ?? '',
    signed: signedText(fields),
  };
}
