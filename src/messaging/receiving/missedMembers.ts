/**
 * Shows a notice in a group's chat that says whose messages are missing. The writer's app sends them again as soon as it is open, usually
 * within seconds, so the notice appears only if it takes longer.
 */
import type { Store } from '../../foundation/app';
import { includesDid } from '../../foundation/did';
import type { Did, GroupId } from '../../foundation/records';
import { findGroup, hasAnswered } from '../contactList';
import { latestTime } from '../messageClock';
import { membersWithGaps } from '../messageGaps';

const SHOW_MISSING_GROUP_MESSAGES_NOTICE_AFTER_MS = 5_000;
/**
 * There is no notice about missing messages that were written longer ago than this. Their writer may never open the app again, or may have
 * claimed to have sent messages that never existed.
 */
const NO_NOTICE_OF_MISSING_MESSAGES_OLDER_THAN_MS = 7 * 86_400_000;

type Missed = Readonly<Record<GroupId, Did>>;
const inBoth = (a: Missed, b: Missed): Missed =>
  Object.fromEntries(Object.entries(a).filter(([groupId, did]) => b[groupId] === did));

/**
 * Returns a function that looks for missing messages, and shows or removes the notice about them. It has to be called whenever messages
 * arrive or turn out to be missing.
 */
export function createMissedMembers({ store, now }: { store: Store; now(): number }): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined;

  /**
   * Only looks for missing messages of current members, because people who have left the group cannot send their missing messages any more.
   */
  function find(): Missed {
    const state = store.get();
    const isAwaited = ([groupId, did]: readonly [GroupId, Did]) =>
      includesDid(findGroup(state.groups, groupId)?.members, did) && hasAnswered(state, groupId);
    return Object.fromEntries(
      membersWithGaps(now() - NO_NOTICE_OF_MISSING_MESSAGES_OLDER_THAN_MS, latestTime(now())).filter(isAwaited),
    );
  }
  const show = (missed: Missed) =>
    store.set('missedMembers', (shown) => (JSON.stringify(shown) === JSON.stringify(missed) ? shown : missed));

  return function look() {
    const { missedMembers } = store.get();
    if (Object.keys(missedMembers).length) show(inBoth(missedMembers, find()));
    if (timer) return;
    const before = find();
    if (!Object.keys(before).length) return;
    timer = setTimeout(() => {
      timer = undefined;
      const missed = find();
      show(inBoth(before, missed));
      if (Object.keys(missed).length > Object.keys(store.get().missedMembers).length) look();
    }, SHOW_MISSING_GROUP_MESSAGES_NOTICE_AFTER_MS);
  };
}
