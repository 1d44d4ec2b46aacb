import { normalizeDid } from '../../foundation/did';
import { type Fields, readFields } from '../../foundation/readers';
import type { Conversations, Did, RestoredHistory } from '../../foundation/records';
import { readBackupPayload } from '../../messaging/stored/backupStore';
import { letDraw } from './letDraw';
import { decodeUtf8, piecesOf } from './pieces';
import { readLongJson } from './readLongJson';

/** Reads a backup like `readBackupPayload`, but one conversation at a time, because a long history would block the page. */
export function createHistoryReader() {
  const threads = new Map<Did, Conversations[Did]>();
  return {
    async take(conversations: unknown): Promise<void> {
      for (const [key, messages] of Object.entries(readFields(conversations) ?? {})) {
        if (!Array.isArray(messages)) continue;
        await letDraw();
        const did = normalizeDid(key);
        // If a backup has the DID of a conversation both with capitals and without, put its messages together.
        const all = [...(threads.get(did) ?? []), ...messages];
        const read = readBackupPayload({ conversations: { [did]: all } })?.conversations[did];
        if (read) threads.set(did, read);
      }
    },
    /** Returns the whole chat history: the conversations that `take` has collected, and all other fields of the backup from `payload`. */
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

/** Reads a backup from a JSON file. */
export async function readHistoryFile(file: Blob): Promise<RestoredHistory | null> {
  const reader = createHistoryReader();
  const payload = await readLongJson(decodeUtf8(piecesOf(file)), 'conversations', reader.take);
  return payload && reader.end(payload);
}
