/**
 * How much each member may change in a group. Every member and newcomer reads the whole log, so a flood of changes would slow all of them
 * down for as long as the group exists.
 */
import { networksOf } from './addresses';
import type { Clock } from './clock';
import { USUAL_CROWD } from './connection';
import { memoryLimits } from './memoryLimits';
import type { Refusals } from './refusals';
import type { Settings } from './settings';
import type { Sources } from './sources';

/** The log of an honest group has shorter changes, but for removals, which name all members. */
const DIGITS_AS_A_CHANGE = 2_048;
/** No app sends a change that its user may not make, unless the group has changed in that moment. */
const FORBIDDEN_AS_CHANGES = 20;
/** Each day, so much of the limit can be used again. */
const FREE_AGAIN_A_DAY = 1 / 4;
const DAY_MS = 86_400_000;
/** An attacker who makes an admin use up their budget could not be removed otherwise. */
const TIMES_FOR_REMOVALS = 2;

type Deps = {
  settings: Pick<Settings, 'groupChanges'>;
  clock: Pick<Clock, 'elapsed'>;
  sources: Pick<Sources, 'addressOf'>;
  noteRefusal: Refusals;
};

export function createGroupBudgets({ settings, clock, sources, noteRefusal }: Deps) {
  const used = new Map<string, { count: number; at: number }>();

  /** The member themselves and, since accounts cost nothing, the network that they come from. */
  const budgetsOf = (group: string, did: string) => [
    { key: `${group} ${did}`, most: settings.groupChanges },
    ...networksOf(sources.addressOf(did)).map(({ name, times }) => ({
      key: `${group} ${name}`,
      most: settings.groupChanges * USUAL_CROWD * times,
    })),
  ];
  function usedOf({ key, most }: { key: string; most: number }): number {
    const { count, at } = used.get(key) ?? { count: 0, at: 0 };
    return Math.max(0, count - ((clock.elapsed() - at) * FREE_AGAIN_A_DAY * most) / DAY_MS);
  }

  return {
    /** `isRemoval`: it puts somebody out, or revokes the link by which people come in. */
    hasRoom(group: string, did: string, isRemoval: boolean): boolean {
      const times = isRemoval ? TIMES_FOR_REMOVALS : 1;
      if (budgetsOf(group, did).every((budget) => usedOf(budget) < budget.most * times)) return true;
      noteRefusal(did, 'has changed a group too often', 'HALVEX_GROUP_CHANGES');
      return false;
    },
    use(group: string, did: string, digits: number, isForbidden: boolean): void {
      const changes = Math.max(1, digits / DIGITS_AS_A_CHANGE) * (isForbidden ? FORBIDDEN_AS_CHANGES : 1);
      for (const budget of budgetsOf(group, did)) {
        const count = usedOf(budget) + changes;
        used.delete(budget.key);
        used.set(budget.key, { count, at: clock.elapsed() });
      }
      while (used.size > memoryLimits.groupChanges.mostOfAll) used.delete(used.keys().next().value!);
    },
  };
}
