import { normalizeDid } from '../../foundation/did';
import { type Fields, readFields } from '../../foundation/readers';
import type { Conversations, Did, RestoredHistory } from '../../foundation/records';
import { readBackupPayload } from '../../messaging/stored/backupStore';
import { letDraw } from './letDraw';
import { outOfUtf8, piecesOf } from './pieces';
import { readLongJson } from './readLongJson';

/** What `readBackupPayload` makes of a payload, a thread at a time: a long history would halt the page. */
export function createHistoryReader() {
  const threads = new Map<Did, Conversations[Did]>();
  return {
    async take(conversations: unknown): Promise<void> {
      for (const [key, messages] of Object.entries(readFields(conversations) ?? {})) {
        if (!Array.isArray(messages)) continue;
        await letDraw();
        const did = normalizeDid(key);
        // Two keys may name one conversation.
        const all = [...(threads.get(did) ?? []), ...messages];
        const read = readBackupPayload({ conversations: { [did]: all } })?.conversations[did];
        if (read) threads.set(did, read);
      }
    },
    /** With all that was taken. */
    end(payload: Fields): RestoredHistory | null {
      const history = readBackupPayload({ ...payload, conversations: {} });
      return history && { ...history, conversations: Object.fromEntries(threads) };
    },
  };
}

export async function readHistory(value: unknown): Promise<RestoredHistory | null> {
  const payload = readFields(value);
  if (!payload) return null;
  const reader = createHistoryReader();
  await reader.take(payload.conversations);
  return reader.end(payload);
}

/** The same of a file of JSON. */
export async function readHistoryFile(file: Blob): Promise<RestoredHistory | null> {
  const reader = createHistoryReader();
  const payload = await readLongJson(outOfUtf8(piecesOf(file)), 'conversations', reader.take);
  return payload && reader.end(payload);
}
