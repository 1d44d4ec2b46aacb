/*
 * Merges three sets of group actions into one object. Membership and administration share one
 * `own`, so it is created first; joining needs only `deps`.
 */
import type { ActionDeps, LateActions } from '../groupServices';
import { createAdministration } from './administration';
import { createJoining } from './joining';
import { createMembership } from './membership';
import { createOwnGroups } from './ownGroups';

export function createLateActions(deps: ActionDeps): LateActions {
  const own = createOwnGroups(deps);
  return { ...createMembership(deps, own), ...createAdministration(deps, own), ...createJoining(deps) };
}
