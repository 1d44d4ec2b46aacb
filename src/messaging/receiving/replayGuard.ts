/** Refuses envelopes that arrive a second time within minutes, and call signals that are too old to ring. */
import { readFields, readText, readTime } from '../../foundation/readers';

/** A call signal is refused if it was sent longer ago than this. Received envelope ids are remembered for the same time. */
export const MAX_PAST_SKEW_MS = 420_000;
/** A call signal is refused if its time is further in the future than this, compared to this device's clock. */
export const MAX_FUTURE_SKEW_MS = 120_000;
const MAX_ENVELOPE_IDS_REMEMBERED_TO_REFUSE_DUPLICATES = 10_000;

export type ReplayVerdict =
  { accepted: true } | { accepted: false; reason: 'duplicate_id' | 'timestamp_skew_past' | 'timestamp_skew_future' };

const refused = (reason: Extract<ReplayVerdict, { accepted: false }>['reason']): ReplayVerdict => ({
  accepted: false,
  reason,
});

/**
 * Identifies an envelope by its sender and its id. The id alone is not enough: senders choose the ids themselves, so somebody could reuse
 * an id that they saw in a group.
 */
function idOf(envelope: unknown, deliveryId = ''): string {
  const { id, sender_did } = readFields(envelope) ?? {};
  const own = readText(id);
  return own ? (readText(sender_did) ?? '') + own : deliveryId;
}

export function createReplayGuard(clock: () => number) {
  /** The ids of the envelopes that this device has accepted, each with the time at which it did, oldest first. */
  const seenIds = new Map<string, number>();

  function evictExpired(now: number): void {
    for (const [id, at] of seenIds) {
      if (now - at <= MAX_PAST_SKEW_MS) return;
      seenIds.delete(id);
    }
  }

  function check(id: string, ts: number, now = clock()): ReplayVerdict {
    if (!id) return refused('duplicate_id');
    if (!Number.isFinite(ts) || ts <= 0) return refused('timestamp_skew_past');
    evictExpired(now);
    if (now - ts > MAX_PAST_SKEW_MS) return refused('timestamp_skew_past');
    if (ts - now > MAX_FUTURE_SKEW_MS) return refused('timestamp_skew_future');
    if (seenIds.has(id)) return refused('duplicate_id');
    if (seenIds.size >= MAX_ENVELOPE_IDS_REMEMBERED_TO_REFUSE_DUPLICATES) seenIds.delete(seenIds.keys().next().value!);
    seenIds.set(id, now);
    return { accepted: true };
  }

  return {
    check,

    /**
     * Decides whether an envelope is accepted. Only call signals must have a current time. Other envelopes may have waited at the
     * gateway, or their sender's clock may be wrong.
     */
    checkEnvelope(envelope: unknown, deliveryId?: string): ReplayVerdict {
      const [fields, id] = [readFields(envelope), idOf(envelope, deliveryId)];
      const claimed = fields?.kind === 'call' ? (readTime(fields.timestamp) ?? readTime(fields.ts)) : undefined;
      return id ? check(id, claimed ?? clock()) : { accepted: true };
    },

    /** Forgets an envelope that could not be processed, so that it is accepted when it arrives again. */
    forgetEnvelope: (envelope: unknown, deliveryId?: string): void => void seenIds.delete(idOf(envelope, deliveryId)),
  };
}
