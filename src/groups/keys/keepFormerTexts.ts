import type { Store } from '../../foundation/app';
import { toDidSet } from '../../foundation/did';
import type { GroupRecord } from '../../foundation/records';
import { watch } from '../../foundation/watch';
import { findGroup } from '../../messaging/contactList';
import { keepToMembers } from '../../messaging/formerTexts';

function hasGrown(group: GroupRecord, before: GroupRecord | undefined): boolean {
  if (!before || before.members === group.members) return false;
  const members = toDidSet(before.members);
  return group.members.some((did) => !members.has(did));
}

/**
 * Whoever comes into a group is not handed what left before, in whatever way they came: somebody may also be back because their removal
 * is void. Returns the undo.
 */
export function keepFormerTexts(store: Store): () => void {
  let known = store.get().groups;
  return watch(
    store,
    ({ groups }) => groups,
    (groups) => {
      const before = known;
      known = groups;
      if (!store.get().isCryptoLeader) return;
      for (const group of groups) if (hasGrown(group, findGroup(before, group.id))) keepToMembers(group.id);
    },
  );
}
