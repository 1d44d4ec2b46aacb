/** Requests the logs of groups from the gateway. */
import type { GroupId } from '../../foundation/records';
import type { Session } from '../../messaging/session';
import type { GroupEntries } from './groupEntries';
import { isActive, isUnanswered } from './groupEntry';

/** The shortest pause between two requests for parts of the log of a stranger's group. */
const MIN_PAUSE_WHILE_LOADING_LOG_OF_STRANGERS_GROUP_MS = 50;

type Deps = { entries: GroupEntries; connected(): Session | null };

export function createLogRequests({ entries, connected }: Deps) {
  /** The logs that were requested and have not arrived yet, each with the number of the commit after which the requested part begins. */
  const asked = new Map<GroupId, number>();
  /** For each stranger's group: when the last part of its log was requested, and how long that part took to arrive. */
  const strange = new Map<GroupId, { at: number; tookMs: number }>();
  const timers = new Map<GroupId, ReturnType<typeof setTimeout>>();

  /**
   * Strangers can add the user to groups with very long logs. Such logs are requested in short parts, and only while no other log is
   * being loaded. After each part, the app pauses for as long as that part took to arrive. So friends' messages get through on a slow
   * connection.
   */
  function askBehind(id: GroupId) {
    const pause = Math.max(MIN_PAUSE_WHILE_LOADING_LOG_OF_STRANGERS_GROUP_MS, strange.get(id)?.tookMs ?? 0);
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
    /**
     * Requests a group's log from the commit with the number `seq` on. That commit is included, to check that it is still the same.
     * Returns false if nothing could be requested.
     */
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

    /** Called when the requested part of a group's log has arrived, even if it could not be used. */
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
