/** How close a person is to the user. Messages of closer people are handled first. */
import type { AppState } from '../../foundation/app';
import { normalizeDid, sameDid } from '../../foundation/did';
import type { Did, GroupRecord } from '../../foundation/records';
import { isBlocked } from './blocklist';
import { isConfirmedPeer } from './isConfirmedPeer';

/** What people can be to the user, from closest to least close. The user's own devices count as friends. */
export const RELATIONSHIPS_TO_USER_FROM_CLOSEST = ['friend', 'member', 'stranger', 'blocked'] as const;
export type Standing = (typeof RELATIONSHIPS_TO_USER_FROM_CLOSEST)[number];

/**
 * A cache of all people with whom the user shares a group, because each delivery needs this list. A group into which strangers brought the
 * user counts only after the user has written there.
 */
const members = new WeakMap<readonly GroupRecord[], ReadonlySet<Did>>();
function membersOf(groups: readonly GroupRecord[]): ReadonlySet<Did> {
  let all = members.get(groups);
  if (!all) {
    all = new Set(groups.flatMap(({ members, standing }) => (standing ? [] : members.map(normalizeDid))));
    members.set(groups, all);
  }
  return all;
}

type State = Pick<AppState, 'blockedPeers' | 'contacts' | 'friendReqs' | 'groups' | 'myIdentity'>;

export function standingOf(state: State, did: Did): Standing {
  if (isBlocked(state.blockedPeers, did)) return 'blocked';
  if (sameDid(did, state.myIdentity?.did) || isConfirmedPeer(state, did)) return 'friend';
  return membersOf(state.groups).has(normalizeDid(did)) ? 'member' : 'stranger';
}

/** How close a person is to the user: 0 for friends, higher for others. Queues use it to handle friends before strangers. */
export const rankOf = (state: State, did: Did): number =>
  RELATIONSHIPS_TO_USER_FROM_CLOSEST.indexOf(standingOf(state, did));
