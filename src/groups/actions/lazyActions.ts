/*
 * Combines the membership, administration and joining actions in one object. The first two receive
 * the same `own`, which therefore has to be created before them.
 */
import type { ActionDeps, LazyActions } from '../groupServices';
import { createAdministration } from './administration';
import { createJoining } from './joining';
import { createMembership } from './membership';
import { createOwnGroups } from './ownGroups';

export function createLazyActions(deps: ActionDeps): LazyActions {
  const own = createOwnGroups(deps);
  return { ...createMembership(deps, own), ...createAdministration(deps, own), ...createJoining(deps) };
}
