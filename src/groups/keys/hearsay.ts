/**
 * Somebody speaks of a group that nobody here knows, or of a change that has not come yet: then the gateway is asked. Other mail may
 * wait behind such a question, and anybody can name what does not exist, so each has a share of questions that bring nothing.
 */
import type { App } from '../../foundation/app';
import { normalizeDid } from '../../foundation/did';
import type { Did, GroupId } from '../../foundation/records';
import { isConfirmedPeer } from '../../messaging/contacts/isConfirmedPeer';

/** On one connection. Letters of one person are taken one after the other, so each question may hold up the next. */
const MOST_IN_VAIN = { friend: 20, stranger: 4 };

/** `isSettled`: there is nothing to ask, or no longer. `ask` tells whether it brought anything. */
type Question = { isSettled(): boolean; ask(): Promise<boolean> };

export function createHearsay({ store, services }: App) {
  const inVain = new Map<Did, number>();
  const underWay = new Map<GroupId, Promise<unknown>>();
  const count = (did: Did, more: number) => void inVain.set(did, (inVain.get(did) ?? 0) + more);

  /** Resolves when nothing more will be learned. What is asked already is not asked for everybody who says the same. */
  async function follow(groupId: GroupId, by: Did, { isSettled, ask }: Question): Promise<void> {
    const [id, did] = [normalizeDid(groupId), normalizeDid(by)];
    if (isSettled()) return;
    if (underWay.has(id)) {
      await underWay.get(id);
      if (isSettled()) return;
    }
    const most = MOST_IN_VAIN[isConfirmedPeer(store.get(), did) ? 'friend' : 'stranger'];
    if ((inVain.get(did) ?? 0) >= most) return;
    count(did, 1);
    const asked = ask();
    underWay.set(id, asked);
    try {
      if (await asked) count(did, -1);
    } finally {
      if (underWay.get(id) === asked) underWay.delete(id);
    }
  }

  return {
    follow,

    /** `by` has read the log up to this commit. */
    readUpTo(groupId: GroupId, seq: number, by: Did): Promise<void> {
      const hasRead = () => services.groupLogs.seqOf(groupId) >= seq;
      const ask = () => services.groupLogs.readUpTo(groupId, seq).then(hasRead);
      return follow(groupId, by, { isSettled: hasRead, ask });
    },

    beginAnew: (): void => inVain.clear(),
  };
}
export type Hearsay = ReturnType<typeof createHearsay>;
