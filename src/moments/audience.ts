/**
 * Decides who may see a post, who is told about its likes and comments, and who gets a push notification about them, which wakes their
 * device.
 */
import { includesDid, normalizeDid, sameDid, toDidSet } from '../foundation/did';
import type { Did } from '../foundation/records';
import type { MomentComment, MomentPost, MomentVisibility } from '../protocol/moments';

/** The friends who may see a post with this visibility. `selected` are the people to include or exclude. */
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
 * The friends who are told about a like or comment of the user. Under a friend's post, these are only the author and the person whose
 * comment is answered, because the user's other friends may not know them. The author's device tells everybody else who has the post.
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

/** The people whose device is woken by a push notification: the author of the post, and the person whose comment is answered. */
export const peopleToWake = ({ authorDid }: MomentPost, me: Did, { replyToDid }: Partial<MomentComment> = {}): Did[] =>
  [...toDidSet([authorDid, replyToDid ?? ''])].filter((did) => !sameDid(did, me));

export const isMentioned = ({ reminderDids }: MomentPost, did: Did): boolean => includesDid(reminderDids, did);
