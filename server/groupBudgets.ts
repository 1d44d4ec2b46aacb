/**
 * Limits how often each member may change a group. All present and future members read the whole log of the group, so a flood of changes
 * would slow all of them down for as long as the group exists.
 */
import { networksOf } from './addresses';
import type { Clock } from './clock';
import { RATE_LIMIT_FACTOR_FOR_SHARED_IP_ADDRESS } from './connection';
import { memoryLimits } from './memoryLimits';
import type { Refusals } from './refusals';
import type { Settings } from './settings';
import type { Sources } from './sources';

/**
 * A group change with more hexadecimal digits than this counts as several changes. Most changes are shorter. Only removals are often
 * longer, because they name all members.
 */
const GROUP_CHANGE_COUNTS_AS_SEVERAL_ABOVE_HEX_DIGITS = 2_048;
/**
 * An attempt to make a change without the right to do so counts as this many changes. Apps only send a forbidden change by accident, if
 * another member changed the group at the same moment.
 */
const FORBIDDEN_GROUP_CHANGE_COUNTS_AS_CHANGES = 20;
/** A member who has used up their budget for group changes gets this share of it back each day. */
const SHARE_OF_GROUP_CHANGE_LIMIT_REGAINED_DAILY = 1 / 4;
const DAY_MS = 86_400_000;
/**
 * Changes that remove a member are allowed up to this many times the usual limit for group changes. So an admin who has used up the usual
 * limit can still remove an attacker.
 */
const MULTIPLY_GROUP_CHANGE_LIMIT_FOR_REMOVALS_BY = 2;

type Deps = {
  settings: Pick<Settings, 'groupChanges'>;
  clock: Pick<Clock, 'elapsed'>;
  sources: Pick<Sources, 'addressOf'>;
  noteRefusal: Refusals;
};

export function createGroupBudgets({ settings, clock, sources, noteRefusal }: Deps) {
  const used = new Map<string, { count: number; at: number }>();

  /**
   * A change counts for the budget of the member, and for those of the networks from which the member connects. Accounts cost nothing, so
   * an attacker could otherwise add a new member whenever one has used up their budget.
   */
  const budgetsOf = (group: string, did: string) => [
    { key: `${group} ${did}`, most: settings.groupChanges },
    ...networksOf(sources.addressOf(did)).map(({ name, times }) => ({
      key: `${group} ${name}`,
      most: settings.groupChanges * RATE_LIMIT_FACTOR_FOR_SHARED_IP_ADDRESS * times,
    })),
  ];
  function usedOf({ key, most }: { key: string; most: number }): number {
    const { count, at } = used.get(key) ?? { count: 0, at: 0 };
    return Math.max(0, count - ((clock.elapsed() - at) * SHARE_OF_GROUP_CHANGE_LIMIT_REGAINED_DAILY * most) / DAY_MS);
  }

  return {
    /**
     * Whether this member may change the group now. `isRemoval`: the change removes a member, or makes the link invalid by which people
     * join.
     */
    hasRoom(group: string, did: string, isRemoval: boolean): boolean {
      const times = isRemoval ? MULTIPLY_GROUP_CHANGE_LIMIT_FOR_REMOVALS_BY : 1;
      if (budgetsOf(group, did).every((budget) => usedOf(budget) < budget.most * times)) return true;
      noteRefusal(did, 'has changed a group too often', 'HALVEX_GROUP_CHANGES');
      return false;
    },
    use(group: string, did: string, digits: number, isForbidden: boolean): void {
      const changes =
        Math.max(1, digits / GROUP_CHANGE_COUNTS_AS_SEVERAL_ABOVE_HEX_DIGITS) *
        (isForbidden ? FORBIDDEN_GROUP_CHANGE_COUNTS_AS_CHANGES : 1);
      for (const budget of budgetsOf(group, did)) {
        const count = usedOf(budget) + changes;
        used.delete(budget.key);
        used.set(budget.key, { count, at: clock.elapsed() });
      }
      while (used.size > memoryLimits.groupChanges.mostOfAll) used.delete(used.keys().next().value!);
    },
  };
}
