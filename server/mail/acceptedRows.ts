/**
 * Limits the size of the table `accepted`, by which the gateway recognises envelopes that are sent again. The rows do not say from which IP
 * network an envelope came, because this would show who shares an address. Only a network that floods the gateway gets a random number,
 * which is written into its rows. So the oldest rows of this network can be deleted.
 */
import { randomInt } from 'node:crypto';
import type { Chores } from '../chores';
import type { Clock } from '../clock';
import type { Refusals } from '../refusals';
import type { Query } from '../store/store';
import { storedLimits } from '../storedLimits';

const DAY_MS = 86_400_000;
const DELETE_OLD_ROWS_OF_FLOODING_NETWORKS_INTERVAL_MS = 10_000;
/**
 * An IP network counts as flooding the gateway when its envelopes fill more than this share of the rows that the table `accepted` may have.
 */
const NETWORK_IS_FLOODING_ABOVE_SHARE_OF_DEDUPLICATION_TABLE = 1 / 10;

/**
 * An IP network that floods the gateway. `source` is its number in the table `accepted`. `parts` divides its rows by time, the oldest first:
 * until when a part was written, and how many rows it has.
 */
type Flood = { source: number; total: number; deletedUntil: number; parts: { until: number; count: number }[] };

export type AcceptedRowsDeps = {
  query: Query;
  chores: Chores;
  clock: Pick<Clock, 'now' | 'earliest'>;
  noteRefusal: Refusals;
};
export type AcceptedRows = ReturnType<typeof createAcceptedRows>;

export function createAcceptedRows(
  { query, chores, clock, noteRefusal }: AcceptedRowsDeps,
  most: number = storedLimits.accepted.most,
) {
  /** For each IP network, how many rows of the table `accepted` were written for its envelopes today. */
  const counts = new Map<string, number>();
  const floods = new Map<string, Flood>();
  chores.every(DAY_MS, () => counts.clear());

  chores.every(DELETE_OLD_ROWS_OF_FLOODING_NETWORKS_INTERVAL_MS, async () => {
    for (const [network, flood] of floods) {
      const { source, parts, deletedUntil } = flood;
      let until = 0;
      if (flood.total > most)
        noteRefusal(
          network || 'somebody whose address no proxy names',
          'sends so much that the gateway forgets a part of it: messages from there may arrive twice',
          'HALVEX_FRAMES_PER_SECOND',
        );
      while (parts[0] && (flood.total > most || parts[0].until <= clock.earliest() - DAY_MS)) {
        flood.total -= parts[0].count;
        until = parts.shift()!.until;
      }
      parts.push({ until: clock.now(), count: 0 });
      if (!flood.total) floods.delete(network);
      if (!until) continue;
      flood.deletedUntil = until;
      // The conditions `source <> 0` and `at > ?` change nothing about the result. SQLite can use its index only with the first one, and
      // PostgreSQL only with the second one.
      await query(
        'DELETE FROM accepted WHERE source = ? AND source <> 0 AND at > ? AND at <= ?',
        source,
        deletedUntil,
        until,
      );
    }
  });

  return {
    /**
     * Returns the number that marks the envelopes of this network in the table `accepted`. It is 0 unless the network floods the gateway.
     */
    sourceOf: (network: string): number => floods.get(network)?.source ?? 0,
    /** Counts new rows of the table `accepted` for envelopes from this IP network. */
    add(network: string, deliveries: number): void {
      const flood = floods.get(network);
      if (flood) {
        flood.total += deliveries;
        const part = flood.parts.at(-1)!;
        part.count += deliveries;
        part.until = clock.now();
        return;
      }
      const count = (counts.get(network) ?? 0) + deliveries;
      counts.set(network, count);
      if (count > most * NETWORK_IS_FLOODING_ABOVE_SHARE_OF_DEDUPLICATION_TABLE) {
        counts.delete(network);
        const parts = [{ until: clock.now(), count }];
        floods.set(network, { source: randomInt(1, 2 ** 31), total: count, deletedUntil: 0, parts });
      }
    },
  };
}
