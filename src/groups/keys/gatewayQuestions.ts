/**
 * Asks the gateway about groups and commits that other people mention and this device does not know. Other messages may have to wait for
 * the answer, and anybody can mention groups and commits that do not exist. So each person can only cause a few questions that bring
 * nothing new.
 */
import type { App } from '../../foundation/app';
import { normalizeDid } from '../../foundation/did';
import { createQueues } from '../../foundation/queues';
import type { Did, GroupId } from '../../foundation/records';
import { isConfirmedPeer } from '../../messaging/contacts/isConfirmedPeer';

/**
 * A question to the gateway is useless if its answer brings nothing new. This is how many useless questions one person may cause on each
 * connection. The envelopes of one person are handled one after the other, so each question may delay the next envelope.
 */
const MAX_GROUP_LOOKUPS_WITHOUT_NEWS_CAUSED_BY_SENDER = { friend: 20, stranger: 4 };

/**
 * A question to the gateway. `isSettled` says whether the answer is already known. `ask` resolves with whether the question brought
 * anything new.
 */
type Question = { isSettled(): boolean; ask(): Promise<boolean> };

export function createGatewayQuestions({ store, services }: App) {
  /** How many useless questions to the gateway each person has caused. Questions that the gateway has not answered yet are included. */
  const uselessQuestions = new Map<Did, number>();
  const inTurnOf = createQueues();
  /** Questions that the gateway has not answered yet, listed both by the group and by the person who mentioned it. */
  const underWay = new Map<GroupId | Did, Promise<unknown>>();
  const count = (did: Did, more: number) => void uselessQuestions.set(did, (uselessQuestions.get(did) ?? 0) + more);
  const hasAskedTooMuch = (did: Did) =>
    (uselessQuestions.get(did) ?? 0) >=
    MAX_GROUP_LOOKUPS_WITHOUT_NEWS_CAUSED_BY_SENDER[isConfirmedPeer(store.get(), did) ? 'friend' : 'stranger'];

  function note(name: GroupId | Did, asked: Promise<unknown>) {
    const all = Promise.allSettled([underWay.get(name), asked]);
    underWay.set(name, all);
    void all.then(() => underWay.get(name) === all && underWay.delete(name));
  }

  /**
   * Asks the gateway about something that this person has mentioned. Resolves when the answer is there, or with false if the person has
   * already caused too many useless questions. If several people mention the same group, the gateway is asked only once.
   */
  async function follow(groupId: GroupId, by: Did, { isSettled, ask }: Question): Promise<boolean> {
    const [id, did] = [normalizeDid(groupId), normalizeDid(by)];
    if (isSettled()) return true;
    if (underWay.has(id)) {
      await underWay.get(id);
      if (isSettled()) return true;
    }
    // An honest person may send many messages at once about groups that this device does not know. Each question counts as useless until
    // the gateway has answered it. So if this person has caused too many, wait for the answers first.
    while (hasAskedTooMuch(did)) {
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

    /**
     * Asks the gateway about a group that a friend has mentioned, even if this friend has already caused too many useless questions. These
     * questions are asked one at a time. Only messages of the same group wait for the answer.
     */
    async askLater(groupId: GroupId, by: Did, ask: () => Promise<unknown>): Promise<void> {
      const asked = inTurnOf(normalizeDid(by), ask);
      note(normalizeDid(groupId), asked);
      await asked;
    },

    /** Reads the group's log up to a commit that another member says they have read. Does nothing if the app is too old to read the log. */
    readUpTo(groupId: GroupId, seq: number, by: Did): Promise<boolean> {
      const { groupLogs } = services;
      const hasRead = () => groupLogs.needsUpdate(groupId) || groupLogs.seqOf(groupId) >= seq;
      const ask = () => groupLogs.readUpTo(groupId, seq).then(hasRead);
      return follow(groupId, by, { isSettled: hasRead, ask });
    },

    beginAnew: (): void => uselessQuestions.clear(),
  };
}
export type GatewayQuestions = ReturnType<typeof createGatewayQuestions>;
