/** Builds invite links, and reads contacts that people type, paste, scan or open as a link. */
import { fromBase64Url, fromHex, toBase64Url, toHex } from './bytes';
import { didShortCode, handleToDid, normalizeDid, PERSON_DID_PATTERN } from './did';
import { readHandle } from './handle';
import { parseUrl } from './parseUrl';
import { readLine, readTime } from './readers';
import type { Did, GroupId, Time } from './records';

export type ContactTarget = {
  /** The DID of the contact. Empty if only a handle was entered: then the directory has to be asked for the DID. */
  did: Did;
  name?: string;
  /** The contact's handle, lower-case and without "@". */
  quorId?: string;
  isGroup?: boolean;
  /** For links to groups: the owner of the group, other members who can let people in, and the token that proves the invitation. */
  owner?: Did;
  others?: Did[];
  token?: string;
  /** When the invite link expires. Undefined means never. */
  expiresAt?: Time;
  /** The link that the user has entered. Missing if they entered something else. */
  rawUrl?: string;
};

/** Names in invite links are cut to this length. The names of groups may be this long, those of people are shorter. */
const MAX_PERSON_OR_GROUP_NAME_LENGTH_IN_LINK = 32;

const withoutAt = (handle: string) => handle.replace(/^@+/, '');

export function buildInviteUrl(base: string, did: Did, name: string, quorId?: string | null): string {
  const url = new URL(base.endsWith('/') ? base : `${base}/`);
  url.searchParams.set('chatWith', did);
  url.searchParams.set('name', name);
  if (quorId) url.searchParams.set('quorId', withoutAt(quorId));
  url.searchParams.set('code', didShortCode(did));
  return url.href;
}

export type GroupInvitation = {
  groupId: GroupId;
  name: string;
  owner?: Did;
  others?: readonly Did[];
  token: string;
  /** When the invite link to the group expires. 0 means never. */
  expiresAt?: Time;
};

/**
 * Besides the owner, an invite link names at most this many members who can let people in. More would not fit into a QR code that a camera
 * can read.
 */
export const MAX_MEMBERS_BESIDES_OWNER_IN_INVITE_LINK = 4;

/**
 * Builds an invite link to a group. The token and the members besides the owner are in the fragment of the URL, which browsers do not send
 * to servers.
 */
export function buildGroupInviteUrl(base: string, invitation: GroupInvitation): string {
  const { groupId, name, owner, others = [], token, expiresAt } = invitation;
  const url = new URL(base.endsWith('/') ? base : `${base}/`);
  url.searchParams.set('chatWith', groupId);
  url.searchParams.set('name', name);
  url.searchParams.set('type', 'group');
  if (owner) url.searchParams.set('owner', owner);
  const asked = toBase64Url(
    fromHex(others.slice(0, MAX_MEMBERS_BESIDES_OWNER_IN_INVITE_LINK).map(didShortCode).join('')) ?? new Uint8Array(),
  );
  const until = expiresAt ? String(Math.ceil(expiresAt / 1_000)) : '';
  url.hash = new URLSearchParams({ token, ...(asked && { ask: asked }), ...(until && { until }) }).toString();
  return url.href;
}

const inFragment = (hash: string, name: string) => new URLSearchParams(hash.replace(/^#/, '')).get(name) || undefined;

/** The invite token in the fragment of a link to a group. Undefined if there is none. */
export const readLinkToken = (hash: string): string | undefined => inFragment(hash, 'token');

function readOthers(hash: string): Did[] | undefined {
  const bytes = fromBase64Url(inFragment(hash, 'ask') ?? '');
  const codes = bytes && toHex(bytes).match(/.{32}/g);
  return codes?.slice(0, MAX_MEMBERS_BESIDES_OWNER_IN_INVITE_LINK).map(handleToDid);
}

function parseInviteLink(text: string): ContactTarget | null {
  if (!/^https?:\/\//i.test(text) && !/(chatWith|groupId|code|quorId)=/.test(text)) return null;
  // Some invite links have no origin. Parse them with any origin, because only the rest of the link is read.
  const url = parseUrl(text, 'https://halvex.invalid');
  if (!url) return null;
  const { searchParams: params, hash } = url;
  const [target, code] = [params.get('chatWith') || params.get('groupId'), params.get('code')];
  const name = readLine(params.get('name'), MAX_PERSON_OR_GROUP_NAME_LENGTH_IN_LINK);
  const quorId = withoutAt(params.get('quorId') ?? '').toLowerCase() || undefined;
  if (target) {
    const isGroup = params.get('type') === 'group' || target.includes('group:');
    const of = { did: normalizeDid(target), name, quorId, isGroup, rawUrl: text };
    return isGroup
      ? {
          ...of,
          owner: normalizeDid(params.get('owner') ?? '') || undefined,
          others: readOthers(hash),
          token: readLinkToken(hash),
          expiresAt: readTime(Number(inFragment(hash, 'until')) * 1_000) || undefined,
        }
      : of;
  }
  // Links to other sites may also have a `code`, such as that of a voucher, so check that this one is a DID.
  const did = handleToDid(code ?? '');
  return PERSON_DID_PATTERN.test(did) ? { did, name, quorId, isGroup: false, rawUrl: text } : null;
}

const handleTarget = (text: string): ContactTarget | null => {
  const quorId = readHandle(text);
  return quorId ? { did: '', quorId, name: `@${quorId}` } : null;
};

export function parseContactInput(input: string): ContactTarget | null {
  const text = input.trim();
  const link = parseInviteLink(text);
  if (link) return link;
  if (text.startsWith('@')) return handleTarget(text.slice(1));
  const isGroup = /^(did:quor:|did:)?group:/.test(text);
  if (isGroup || /^did:/i.test(text)) return { did: normalizeDid(text), isGroup };
  return /^[0-9a-f]{32,128}$/i.test(text) ? { did: handleToDid(text) } : handleTarget(text);
}
