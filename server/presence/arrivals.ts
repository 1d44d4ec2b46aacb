/**
 * When a person with the mode "fuzzy" comes online, others see this only after a random delay. If the state changed from "today" to "within
 * an hour" at once, friends would know the exact minute. So it changes up to an hour later, even if the person has left by then.
 */
import type { Did } from '../../src/foundation/records';
import type { Connection } from '../connection';
import { memoryLimits } from '../memoryLimits';
import { HOUR_MS } from './sights';

/** `leftAt` is only valid while `here` is empty. */
type Arrival = { showsAt: number; here: Set<Connection>; leftAt: number };

export function createArrivals({ now, random }: { now(): number; random(): number }) {
  const arrivals = new Map<Did, Arrival>();

  return {
    has: (did: Did): boolean => arrivals.has(did),

    /**
     * Notes that this person has connected. Returns false if they may appear at once, because they were online within the last hour, and
     * nobody sees a difference.
     */
    add(connection: Connection, lastSeen: number): boolean {
      const { did } = connection;
      const known = arrivals.get(did);
      known?.here.add(connection);
      if (known) return true;
      const waitMs = Math.floor(random() * HOUR_MS);
      if (!waitMs || Math.abs(now() - lastSeen) < HOUR_MS || arrivals.size >= memoryLimits.arrivals.mostOfAll)
        return false;
      arrivals.set(did, { showsAt: now() + waitMs, here: new Set([connection]), leftAt: 0 });
      return true;
    },

    left(connection: Connection): void {
      const arrival = arrivals.get(connection.did);
      if (arrival?.here.delete(connection)) arrival.leftAt = now();
    },

    /** Ends the delay for this person. Returns their connections. */
    end(did: Did): Iterable<Connection> {
      const here = arrivals.get(did)?.here ?? [];
      arrivals.delete(did);
      return here;
    },

    /** People whose delay is over, each with the time when they were last online. */
    due: (): [did: Did, lastSeen: number][] =>
      [...arrivals].flatMap(([did, { showsAt, here, leftAt }]) =>
        // If a delay would still last more than an hour, the clock was set back.
        showsAt <= now() || showsAt > now() + HOUR_MS ? [[did, here.size ? now() : leftAt]] : [],
      ),
  };
}
