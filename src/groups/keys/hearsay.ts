/**
 * Somebody speaks of a group that nobody here knows, or of a change that has not come yet: then the gateway is asked. Other mail may
 * wait behind such a question, and anybody can name what does not exist, so each has a share of questions that bring nothing.
 */
import type { App } from '../../foundation/app';
import { normalizeDid } from '../../foundation/did';
import { createQueues } from '../../foundation/queues';
import type { Did, GroupId } from '../../foundation/records';
import { isConfirmedPeer } from '../../messaging/contacts/isConfirmedPeer';

/** On one connection. Letters of one person are taken one after the other, so each question may hold up the next. */
const MOST_IN_VAIN = { friend: 20, stranger: 4 };

/** `isSettled`: there is nothing to ask, or no longer. `ask` tells whether it brought anything. */
type Question = { isSettled(): boolean; ask(): Promise<boolean> };

export function createHearsay({ store, services }: App) {
  /** Those that are still open count until they have brought something. */
  const inVain = new Map<Did, number>();
  const inTurnOf = createQueues();
  /** What is being asked about a group, and by the word of a person. */
  const underWay = new Map<GroupId | Did, Promise<unknown>>();
  const count = (did: Did, more: number) => void inVain.set(did, (inVain.get(did) ?? 0) + more);
  const isSpent = (did: Did) =>
    (inVain.get(did) ?? 0) >= MOST_IN_VAIN[isConfirmedPeer(store.get(), did) ? 'friend' : 'stranger'];

  function note(name: GroupId | Did, asked: Promise<unknown>) {
    const all = Promise.allSettled([underWay.get(name), asked]);
    underWay.set(name, all);
    void all.then(() => underWay.get(name) === all && underWay.delete(name));
  }

  /**
   * Resolves when nothing more will be learned; false where it was not asked. What is asked already is not asked for everybody who says
   * the same.
   */
  async function follow(groupId: GroupId, by: Did, { isSettled, ask }: Question): Promise<boolean> {
    const [id, did] = [normalizeDid(groupId), normalizeDid(by)];
    if (isSettled()) return true;
    if (underWay.has(id)) {
      await underWay.get(id);
      if (isSettled()) return true;
    }
    // Many texts may come at once from somebody whose word is true, and none of them may be dropped before that is known.
    while (isSpent(did)) {
      const open = underWay.get(id) ?? underWay.get(did);
      if (!open) return false;
      await open;
      if (isSettled()) return true;
    }
    count(did, 1);
    let isInVain = false;
    try {
      const asked = ask();
      for (const name of [id, did]) note(name, asked);
      isInVain = !(await asked);
    } finally {
      if (!isInVain) count(did, -1);
    }
    return true;
  }

  return {
    follow,

    /** Many words in vain make the next one no less true: it is asked behind those before it, and only what is about its group waits. */
    async askLater(groupId: GroupId, by: Did, ask: () => Promise<unknown>): Promise<void> {
      const asked = inTurnOf(normalizeDid(by), ask);
      note(normalizeDid(groupId), asked);
      await asked;
    },

    /** `by` has read the log up to this commit. An app that is too old for the log learns no more by asking. */
    readUpTo(groupId: GroupId, seq: number, by: Did): Promise<boolean> {
      const { groupLogs } = services;
      const hasRead = () => groupLogs.needsUpdate(groupId) || groupLogs.seqOf(groupId) >= seq;
      const ask = () => groupLogs.readUpTo(groupId, seq).then(hasRead);
      return follow(groupId, by, { isSettled: hasRead, ask });
    },

    beginAnew: (): void => inVain.clear(),
  };
}
export type Hearsay = ReturnType<typeof createHearsay>;
