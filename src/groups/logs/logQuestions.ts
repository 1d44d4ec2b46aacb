/** Asks the gateway for the logs of groups. */
import type { GroupId } from '../../foundation/records';
import type { Session } from '../../messaging/session';
import type { GroupEntries } from './groupEntries';
import { isActive, isUnanswered } from './groupEntry';

const SHORTEST_PAUSE_MS = 50;

type Deps = { entries: GroupEntries; connected(): Session | null };

export function createLogQuestions({ entries, connected }: Deps) {
  /** Behind which commit each answer goes on that is still to come. */
  const asked = new Map<GroupId, number>();
  /** Of groups into which strangers have brought the user: when the last answer was asked for, and how long it took. */
  const strange = new Map<GroupId, { at: number; tookMs: number }>();
  const timers = new Map<GroupId, ReturnType<typeof setTimeout>>();

  /**
   * Strangers can bring the user into groups with long logs. These are read in short pieces, with a pause after each that is as long as it
   * took, and while no other log is on its way: so friends' messages find room on a slow line.
   */
  function askBehind(id: GroupId) {
    const pause = Math.max(SHORTEST_PAUSE_MS, strange.get(id)?.tookMs ?? 0);
    const isOther = (other: GroupId) => other !== id && !timers.has(other);
    const ask = () => {
      timers.delete(id);
      const [entry, after] = [entries.get(id), asked.get(id)];
      if (!entry || !isActive(entry) || after === undefined) return void asked.delete(id);
      if ([...asked.keys()].some(isOther)) return askBehind(id);
      strange.set(id, { at: performance.now(), tookMs: 0 });
      if (!connected()?.gateway.syncGroupCommits(id, after, true)) asked.delete(id);
    };
    timers.set(id, setTimeout(ask, pause));
  }

  return {
    /** The last commit comes once more, to show whether it is still the same. Answers whether more will come. */
    askFrom(id: GroupId, seq: number): boolean {
      const entry = entries.get(id);
      const session = connected();
      const after = Math.max(0, seq - 1);
      if (!entry || !session || !isActive(entry)) return false;
      if (asked.get(entry.id) === after) return true;
      const isStrange = isUnanswered(entry);
      if (!isStrange && !session.gateway.syncGroupCommits(entry.id, after)) return false;
      asked.set(entry.id, after);
      if (isStrange && !timers.has(entry.id)) askBehind(entry.id);
      return true;
    },

    /** The answer has come, or could not be used. */
    end(id: GroupId): void {
      asked.delete(id);
      const last = strange.get(id);
      if (last) strange.set(id, { ...last, tookMs: performance.now() - last.at });
    },

    forgetConnection(): void {
      asked.clear();
      strange.clear();
      for (const timer of timers.values()) clearTimeout(timer);
      timers.clear();
    },
  };
}
