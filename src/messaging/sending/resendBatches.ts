/**
 * Messages that are sent again for a new session go in batches; each begins when the gateway has accepted the last one. Otherwise anybody
 * could make this device send everything again and again by beginning new sessions. After the second session within an hour, a batch also
 * waits until the reader has confirmed the last one, or for a minute.
 */
import type { Store } from '../../foundation/app';
import { normalizeDid } from '../../foundation/did';
import type { Did, MessageId } from '../../foundation/records';
import { messagesOf } from '../conversations';
import { sharedIdOf } from '../messageReducers';
import type { MessageOutboxEntry } from './entryState';

export const RESEND_BATCH_SIZE = 30;
const HOUR_MS = 3_600_000;
/** After this time the next batch is sent without receipts, because the reader may have closed the app or hide from strangers. */
const RECEIPT_TIMEOUT_MS = 60_000;

export function createResendBatches({ store, now }: { store: Store; now(): number }) {
  const sessions = new Map<Did, readonly number[]>();
  const batches = new Map<Did, { ids: Set<MessageId>; at: number }>();

  function isConfirmed(did: Did, { ids, at }: { ids: ReadonlySet<MessageId>; at: number }): boolean {
    if ((sessions.get(did)?.length ?? 0) < 2 || Math.abs(now() - at) >= RECEIPT_TIMEOUT_MS) return true;
    const rows = messagesOf(store.get().conversations, did);
    return !rows.some((row) => row.status === 'sent' && [row.id, sharedIdOf(row)].some((id) => ids.has(id)));
  }

  return {
    /** This person has begun a new session. */
    begin(peerDid: Did): void {
      const did = normalizeDid(peerDid);
      const lately = (sessions.get(did) ?? []).filter((at) => Math.abs(now() - at) < HOUR_MS);
      sessions.set(did, [...lately, now()].slice(-2));
      batches.delete(did);
    },

    /** Whether this message belongs to the batch that may be sent now. */
    mayLeave({ id, conversationId }: MessageOutboxEntry, waiting: readonly MessageOutboxEntry[]): boolean {
      const did = normalizeDid(conversationId);
      let batch = batches.get(did);
      const isOver = () => !waiting.some((entry) => batch!.ids.has(entry.id)) && isConfirmed(did, batch!);
      if (!batch || (batch.ids.size >= RESEND_BATCH_SIZE && !batch.ids.has(id) && isOver()))
        batch = { ids: new Set(), at: now() };
      batches.set(did, batch);
      if (batch.ids.size < RESEND_BATCH_SIZE) batch.ids.add(id);
      return batch.ids.has(id);
    },
  };
}
