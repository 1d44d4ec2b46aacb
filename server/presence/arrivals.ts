/**
 * Who shows themselves only roughly, and has come. Had "today" turned into "within an hour" at once, their friends would know the minute. So
 * that shows after a random time of up to an hour, also when they have left by then.
 */
import type { Did } from '../../src/foundation/records';
import type { Connection } from '../connection';
import { memoryLimits } from '../memoryLimits';
import { HOUR_MS } from './sights';

/** `leftAt` counts once nobody is here any more. */
type Arrival = { showsAt: number; here: Set<Connection>; leftAt: number };

export function createArrivals({ now, random }: { now(): number; random(): number }) {
  const arrivals = new Map<Did, Arrival>();

  return {
    has: (did: Did): boolean => arrivals.has(did),

    /** False for whoever may show at once: they were here within the last hour, and nobody sees a difference. */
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

    /** They show now. Answers their connections. */
    end(did: Did): Iterable<Connection> {
      const here = arrivals.get(did)?.here ?? [];
      arrivals.delete(did);
      return here;
    },

    /** Those whose time has come, each with when they were here last. */
    due: (): [did: Did, lastSeen: number][] =>
      [...arrivals].flatMap(([did, { showsAt, here, leftAt }]) =>
        // A longer wait means that the clock was set back.
        showsAt <= now() || showsAt > now() + HOUR_MS ? [[did, here.size ? now() : leftAt]] : [],
      ),
  };
}
