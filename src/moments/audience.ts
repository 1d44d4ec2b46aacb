/** Who may see a post, who hears what happens under it, and whom that wakes. */
import { includesDid, normalizeDid, sameDid, toDidSet } from '../foundation/did';
import type { Did } from '../foundation/records';
import type { MomentComment, MomentPost, MomentVisibility } from '../protocol/moments';

/** Those of all friends who may see a post. */
export function resolveMomentsAudience(
  visibility: MomentVisibility,
  selected: readonly Did[],
  friends: readonly Did[],
): Did[] {
  if (visibility === 'private') return [];
  const everybody = [...new Set(friends.filter(Boolean))];
  if (visibility === 'all') return everybody;
  const chosen = toDidSet(selected);
  return everybody.filter((did) => chosen.has(normalizeDid(did)) === (visibility === 'include'));
}

type Audience = Pick<MomentPost, 'visibility' | 'visibleDids' | 'excludedDids'>;

export const audienceOf = ({ visibility, visibleDids, excludedDids }: Audience, friends: readonly Did[]): Did[] =>
  resolveMomentsAudience(visibility, visibleDids ?? excludedDids ?? [], friends);

export const maySee = (post: Audience, friend: Did): boolean => audienceOf(post, [friend]).length > 0;

/**
 * Who hears of a like or a comment. Under a friend's post only its author does, and whoever is answered:
 * the user's other friends may not know them. The author's device tells those who have the post.
 */
export function interactionRecipients(
  post: MomentPost,
  me: Did,
  friends: readonly Did[],
  { replyToDid }: Partial<MomentComment> = {},
): Did[] {
  if (sameDid(post.authorDid, me)) return audienceOf(post, friends);
  return friends.filter((did) => sameDid(did, post.authorDid) || sameDid(did, replyToDid));
}

/** Only those whose device will have something new to show. */
export const whomItAlerts = ({ authorDid }: MomentPost, me: Did, { replyToDid }: Partial<MomentComment> = {}): Did[] =>
  [...toDidSet([authorDid, replyToDid ?? ''])].filter((did) => !sameDid(did, me));

export const isMentioned = ({ reminderDids }: MomentPost, did: Did): boolean => includesDid(reminderDids, did);
