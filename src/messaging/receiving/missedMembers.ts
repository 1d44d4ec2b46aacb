/**
 * Texts that are missing in groups come as soon as their writer's app is open. Mostly that takes a second or two. If it takes longer, the
 * chat says so, and names the writer.
 */
import type { Store } from '../../foundation/app';
import { includesDid } from '../../foundation/did';
import type { Did, GroupId } from '../../foundation/records';
import { findGroup, hasAnswered } from '../contactList';
import { membersToHearFrom } from '../formerTexts';
import { latestTime } from '../messageClock';

const SHOWN_AFTER_MS = 5_000;
/** A member may never open the app again, and any member could name texts that never were. */
const SHOWN_FOR_MS = 7 * 86_400_000;

type Missed = Readonly<Record<GroupId, Did>>;
const inBoth = (a: Missed, b: Missed): Missed =>
  Object.fromEntries(Object.entries(a).filter(([groupId, did]) => b[groupId] === did));

/** To be called whenever something may be missing, or may have come. */
export function createMissedMembers({ store, now }: { store: Store; now(): number }): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined;

  /** Only members can fill a gap, because people who have left the group send nothing there. */
  function find(): Missed {
    const state = store.get();
    const isAwaited = ([groupId, did]: readonly [GroupId, Did]) =>
      includesDid(findGroup(state.groups, groupId)?.members, did) && hasAnswered(state, groupId);
    return Object.fromEntries(membersToHearFrom(now() - SHOWN_FOR_MS, latestTime(now())).filter(isAwaited));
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
    }, SHOWN_AFTER_MS);
  };
}
