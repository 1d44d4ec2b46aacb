import { normalizeDid } from '../../foundation/did';
import { readFields } from '../../foundation/readers';
import type { Did } from '../../foundation/records';
import { readBackupPayload } from '../../messaging/stored/backupStore';
import { letDraw } from './letDraw';

const MESSAGES_AT_ONCE = 5_000;

/** What `readBackupPayload` makes of it, some threads at a time: a long history would halt the page. */
export async function readHistory(value: unknown): Promise<ReturnType<typeof readBackupPayload>> {
  const payload = readFields(value);
  if (!payload) return null;
  // Older versions wrote one person under several names.
  const threads = new Map<Did, unknown[]>();
  for (const [key, messages] of Object.entries(readFields(payload.conversations) ?? {})) {
    const did = normalizeDid(key);
    if (Array.isArray(messages)) threads.set(did, [...(threads.get(did) ?? []), ...messages]);
  }
  await letDraw();
  const history = readBackupPayload({ ...payload, conversations: {} });
  const conversations = {};
  let read = 0;
  for (const [did, messages] of threads) {
    Object.assign(conversations, readBackupPayload({ conversations: { [did]: messages } })?.conversations);
    read += messages.length;
    if (read < MESSAGES_AT_ONCE) continue;
    read = 0;
    await letDraw();
  }
  return history && { ...history, conversations };
}
