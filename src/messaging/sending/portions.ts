/**
 * What leaves once more after a new session goes in portions, each when the gateway has the last one. Anybody can begin one session after the
 * other, and would otherwise be sent everything each time: whoever has begun a second one within an hour has to say that the last
 * portion has come, or to wait.
 */
import type { Store } from '../../foundation/app';
import { normalizeDid } from '../../foundation/did';
import type { Did, MessageId } from '../../foundation/records';
import { messagesOf } from '../conversations';
import { sharedIdOf } from '../messageReducers';
import type { MessageOutboxEntry } from './entryState';

export const PORTION = 30;
const HOUR_MS = 3_600_000;
/** Their user may have closed the app, or hides from strangers. */
const REPORT_WAIT_MS = 60_000;

export function createPortions({ store, now }: { store: Store; now(): number }) {
  const sessions = new Map<Did, readonly number[]>();
  const portions = new Map<Did, { ids: Set<MessageId>; at: number }>();

  function isReported(did: Did, { ids, at }: { ids: ReadonlySet<MessageId>; at: number }): boolean {
    if ((sessions.get(did)?.length ?? 0) < 2 || Math.abs(now() - at) >= REPORT_WAIT_MS) return true;
    const rows = messagesOf(store.get().conversations, did);
    return !rows.some((row) => row.status === 'sent' && [row.id, sharedIdOf(row)].some((id) => ids.has(id)));
  }

  return {
    /** They have begun a new session. */
    begin(peerDid: Did): void {
      const did = normalizeDid(peerDid);
      const lately = (sessions.get(did) ?? []).filter((at) => Math.abs(now() - at) < HOUR_MS);
      sessions.set(did, [...lately, now()].slice(-2));
      portions.delete(did);
    },

    /** Whether this one belongs to the portion that may leave now. */
    mayLeave({ id, conversationId }: MessageOutboxEntry, waiting: readonly MessageOutboxEntry[]): boolean {
      const did = normalizeDid(conversationId);
      let portion = portions.get(did);
      const isOver = () => !waiting.some((entry) => portion!.ids.has(entry.id)) && isReported(did, portion!);
      if (!portion || (portion.ids.size >= PORTION && !portion.ids.has(id) && isOver()))
        portion = { ids: new Set(), at: now() };
      portions.set(did, portion);
      if (portion.ids.size < PORTION) portion.ids.add(id);
      return portion.ids.has(id);
    },
  };
}
