/**
 * After a person has begun a new session, messages are sent to them again in batches. A batch begins when the gateway has accepted the
 * one before it. Without batches, anybody could make this device send all messages again and again, by beginning new sessions. If a
 * person begins a second session within an hour, each batch also waits until that person has confirmed the one before it, but for a
 * minute at most.
 */
import type { Store } from '../../foundation/app';
import { normalizeDid } from '../../foundation/did';
import type { Did, MessageId } from '../../foundation/records';
import { messagesOf } from '../conversations';
import { sharedIdOf } from '../messageReducers';
import type { MessageOutboxEntry } from './entryState';

export const MAX_MESSAGES_PER_RESEND_BATCH = 30;
const HOUR_MS = 3_600_000;
/** After this time, the next batch is sent even without receipts: the reader may have closed the app, or may send strangers no receipts. */
const MAX_WAIT_FOR_RESEND_BATCH_RECEIPTS_MS = 60_000;

export function createResendBatches({ store, now }: { store: Store; now(): number }) {
  const sessions = new Map<Did, readonly number[]>();
  const batches = new Map<Did, { ids: Set<MessageId>; at: number }>();

  function isConfirmed(did: Did, { ids, at }: { ids: ReadonlySet<MessageId>; at: number }): boolean {
    if ((sessions.get(did)?.length ?? 0) < 2 || Math.abs(now() - at) >= MAX_WAIT_FOR_RESEND_BATCH_RECEIPTS_MS)
      return true;
    const rows = messagesOf(store.get().conversations, did);
    return !rows.some((row) => row.status === 'sent' && [row.id, sharedIdOf(row)].some((id) => ids.has(id)));
  }

  return {
    /** To be called when this person has begun a new session. Messages that are sent to them again start with a new batch. */
    begin(peerDid: Did): void {
      const did = normalizeDid(peerDid);
      const lately = (sessions.get(did) ?? []).filter((at) => Math.abs(now() - at) < HOUR_MS);
      sessions.set(did, [...lately, now()].slice(-2));
      batches.delete(did);
    },

    /**
     * Whether this message may be sent now. Messages that are sent again to a person leave in batches, so it may have to wait for a later
     * batch.
     */
    maySend({ id, conversationId }: MessageOutboxEntry, waiting: readonly MessageOutboxEntry[]): boolean {
      const did = normalizeDid(conversationId);
      let batch = batches.get(did);
      const isOver = () => !waiting.some((entry) => batch!.ids.has(entry.id)) && isConfirmed(did, batch!);
      if (!batch || (batch.ids.size >= MAX_MESSAGES_PER_RESEND_BATCH && !batch.ids.has(id) && isOver()))
        batch = { ids: new Set(), at: now() };
      batches.set(did, batch);
      if (batch.ids.size < MAX_MESSAGES_PER_RESEND_BATCH) batch.ids.add(id);
      return batch.ids.has(id);
    },
  };
}
