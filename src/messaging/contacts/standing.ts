/** How near somebody stands to the user. Whoever is nearer is served first, in whatever has to be shared out. */
import type { AppState } from '../../foundation/app';
import { normalizeDid, sameDid } from '../../foundation/did';
import type { Did, GroupRecord } from '../../foundation/records';
import { isBlocked } from './blocklist';
import { isConfirmedPeer } from './isConfirmedPeer';

/** The nearest come first. Own devices count as friends. */
export const STANDINGS = ['friend', 'member', 'stranger', 'blocked'] as const;
export type Standing = (typeof STANDINGS)[number];

/**
 * Everybody with whom the user shares a group, once for each change of these: asked for every letter. Strangers can put anybody into a
 * group of theirs, which counts once the user has answered there.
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

/** 0 for whoever comes first. */
export const rankOf = (state: State, did: Did): number => STANDINGS.indexOf(standingOf(state, did));
