/**
 * Delays when others see that a person with the mode "fuzzy" has come online. Friends see only rough times, such as "today" or "within an
 * hour". If this changed at the moment when the person connects, they would know the exact minute. So it changes after a random delay of up
 * to an hour, even if the person has left by then.
 */
import type { Did } from '../../src/foundation/records';
import type { Connection } from '../connection';
import { memoryLimits } from '../memoryLimits';
import { HOUR_MS } from './sights';

/**
 * A person whose friends do not see yet that they have come online. `here` has the person's connections. If there are none any more,
 * `leftAt` is when the last one ended.
 */
type Arrival = { showsAt: number; here: Set<Connection>; leftAt: number };

export function createArrivals({ now, random }: { now(): number; random(): number }) {
  const arrivals = new Map<Did, Arrival>();

  return {
    has: (did: Did): boolean => arrivals.has(did),

    /**
     * Call this when a person with the mode "fuzzy" has connected. Returns true if friends must not see it yet. False if the person was
     * online within the last hour: then friends see no difference, and no delay is needed.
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

    /** Ends the delay before friends see that this person has come online. Returns the connections that the person has now. */
    end(did: Did): Iterable<Connection> {
      const here = arrivals.get(did)?.here ?? [];
      arrivals.delete(did);
      return here;
    },

    /** Returns the people whose friends may now see that they have come online, each with the time when they were last online. */
    due: (): [did: Did, lastSeen: number][] =>
      [...arrivals].flatMap(([did, { showsAt, here, leftAt }]) =>
        // A person's friends see at most an hour late that the person has come online. If more time seems to be left, the clock was set
        // back, and the friends may see it now.
        showsAt <= now() || showsAt > now() + HOUR_MS ? [[did, here.size ? now() : leftAt]] : [],
      ),
  };
}
