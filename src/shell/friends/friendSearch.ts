/** Finds the person or group that a typed or pasted text means: first among what this device knows, then in the directory. */
import { parseContactInput } from '../../foundation/contactInput';
import { didShortCode, normalizeDid, PERSON_DID_PATTERN, sameDid } from '../../foundation/did';
import { groupDisplayName } from '../../foundation/displayNames';
import type { Did } from '../../foundation/records';
import type { QuorIdService, UserSearchResult } from '../../messaging/contacts/quorIdService';

export type FoundPeer = {
  did: Did;
  nickname: string;
  quorId?: string;
  avatarEmoji: string;
  isGroup?: boolean;
  /** For a group that was found: the invite link by which the user can join it. */
  invitation?: string;
};

export type FriendSearch =
  | { status: 'found'; peer: FoundPeer }
  | { status: 'self' }
  | { status: 'searching' }
  | { status: 'not_found' }
  | { status: 'unanswered' }
  | { status: 'invalid' };

type Directory = Pick<QuorIdService, 'lookupProfile' | 'lookupQuorIdByDidRemote' | 'findUser' | 'findUserRemote'>;

function toSearch({ found, isSelf, reason, ...peer }: UserSearchResult): FriendSearch {
  if (isSelf) return { status: 'self' };
  if (found) return { status: 'found', peer };
  return { status: reason === 'not_found' || reason === 'unanswered' ? reason : 'invalid' };
}

/**
 * Searches for a person or group. Yields several results, of which each replaces the one before. The caller stops reading them when the
 * user types something else.
 */
export async function* searchFriend(
  directory: Directory,
  text: string,
  me: { did: Did; quorId: string },
): AsyncGenerator<FriendSearch> {
  const parsed = parseContactInput(text);
  if (!parsed?.did) {
    const query = parsed?.quorId ?? text.trim();
    const local = toSearch(directory.findUser(query, me.did, me.quorId));
    yield local.status === 'found' || local.status === 'self' ? local : { status: 'searching' };
    if (local.status !== 'self') yield toSearch(await directory.findUserRemote(query, me.did, me.quorId));
    return;
  }

  const did = normalizeDid(parsed.did);
  if (sameDid(did, me.did)) return yield { status: 'self' };
  if (!parsed.isGroup && !PERSON_DID_PATTERN.test(did)) return yield { status: 'invalid' };
  // A link may claim any name and handle for a person, so both come from the directory. It does not list groups, so their names come from
  // the link.
  const profile = directory.lookupProfile(did);
  const peer: FoundPeer = {
    did,
    nickname: parsed.isGroup
      ? groupDisplayName(parsed.name)
      : profile?.nickname || profile?.quorId || didShortCode(did).slice(0, 8),
    quorId: profile?.quorId,
    avatarEmoji: profile?.avatarEmoji || (parsed.isGroup ? '👥' : '🙂'),
    isGroup: parsed.isGroup,
    invitation: parsed.token && parsed.rawUrl,
  };
  yield { status: 'found', peer };
  if (parsed.isGroup) return;
  const entry = await directory.lookupQuorIdByDidRemote(did).catch(() => null);
  if (!entry) return;
  const { nickname, quorId, avatar } = entry;
  yield { status: 'found', peer: { ...peer, quorId, nickname, avatarEmoji: avatar } };
}
