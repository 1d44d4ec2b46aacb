/**
 * Part of the dialog that simulates several devices. It shows how copying the chat history to another device would progress, but copies
 * nothing: it only counts fake messages and the messages on this device.
 */
import type { Conversations } from '../../../foundation/records';

/**
 * Fills a map with invented messages, adds the recent ones stored on this device, and then walks
 * through the map in batches to produce progress reports. `runIncrementalSync` drives this: it
 * loads the stored messages, calls `pullNextBatch` with the cursor of the batch before, and
 * reports after each batch. Messages are ordered by `lamportSeq`, which also serves as the cursor.
 * `mergeBatch` and `localCursor` form a separate path for taking in records, which
 * `runIncrementalSync` does not use.
 */
const MINUTE_MS = 60_000;
const DAY_MS = 86_400_000;
const MESSAGES_IN_SIMULATED_HISTORY_SYNC = 150;
const MESSAGES_PER_SIMULATED_SYNC_BATCH = 50;
const PAUSE_BETWEEN_SIMULATED_SYNC_BATCHES_MS = 20;
const SENDERS_IN_SIMULATED_HISTORY_SYNC = ['did:quor:demo_alice', 'did:quor:demo_bob'] as const;

export type SyncMessageRecord = {
  id: string;
  sender: string;
  recipient: string;
  content: string;
  timestamp: number;
  /**
   * Orders the messages and serves as the cursor. Invented messages have 10 to 1500 in steps of
   * 10, while stored ones use their time in milliseconds.
   */
  lamportSeq: number;
  status: string;
};
export type SyncProgress = {
  total: number;
  synced: number;
  percentage: number;
  status: 'idle' | 'syncing' | 'completed';
};
export type SyncBatch = { cursor: number; hasMore: boolean; totalAvailable: number; messages: SyncMessageRecord[] };

type Deps = { now(): number; loadConversations(): Promise<Conversations> };

export class HistorySyncSimulator {
  /**
   * Highest `lamportSeq` that `mergeBatch` has added. It does not show how far
   * `runIncrementalSync` has come, which keeps a cursor of its own.
   */
  private localCursor = 0;
  private progress: SyncProgress = { total: 0, synced: 0, percentage: 0, status: 'idle' };
  private readonly inMemoryDb = new Map<string, SyncMessageRecord>();

  constructor(private readonly deps: Deps) {
    this.initMockHistory();
  }

  /**
   * Returns a copy, so that callers cannot change the progress held here.
   */
  getProgress = (): SyncProgress => ({ ...this.progress });
  getLocalCursor = (): number => this.localCursor;
  getTotalStoredMessages = (): number => this.inMemoryDb.size;

  initMockHistory(): void {
    const builtAt = this.deps.now();
    for (let n = 1; n <= MESSAGES_IN_SIMULATED_HISTORY_SYNC; n++) {
      const id = `msg_sync_${n}`;
      this.inMemoryDb.set(id, {
        id,
        sender: SENDERS_IN_SIMULATED_HISTORY_SYNC[n % 2]!,
        recipient: SENDERS_IN_SIMULATED_HISTORY_SYNC[(n + 1) % 2]!,
        content: `Halvex E2EE message chunk #${n}`,
        timestamp: builtAt - (MESSAGES_IN_SIMULATED_HISTORY_SYNC - n) * MINUTE_MS,
        lamportSeq: n * 10,
        status: 'read',
      });
    }
  }

  /**
   * Returns when a message was sent. Most messages only store a label like "14:05", which cannot be parsed as a date. They get the present
   * time.
   */
  private timeOf(time: string): number {
    // Tried before the date, so that a time stored as a number of milliseconds is used as it is.
    const asNumber = Number(time);
    if (!Number.isNaN(asNumber)) return asNumber;
    const asDate = Date.parse(time);
    return Number.isNaN(asDate) ? this.deps.now() : asDate;
  }

  /**
   * Returns how many stored messages fell within the last `days` days or, if there were none, the
   * size of the whole map. Running it again replaces messages by their id and does not double
   * them.
   */
  async loadFromHistoryStore(days = 30): Promise<number> {
    let added = 0;
    try {
      const since = this.deps.now() - days * DAY_MS;
      for (const [thread, messages] of Object.entries(await this.deps.loadConversations()))
        for (const message of messages) {
          const timestamp = this.timeOf(message.time);
          if (timestamp < since) continue;
          added++;
          this.inMemoryDb.set(String(message.id), {
            id: String(message.id),
            sender: message.isSelf ? 'self' : message.senderDid || message.sender || thread,
            recipient: message.isSelf ? message.senderDid || thread : 'self',
            content: message.text,
            timestamp,
            lamportSeq: timestamp,
            status: message.status ?? 'read',
          });
        }
    } catch {
      // If the stored messages cannot be read, the simulated sync only uses invented ones.
    }
    return added || this.inMemoryDb.size;
  }

  /**
   * Returns up to `limit` messages whose `lamportSeq` is strictly above `cursor`. With the 150
   * invented messages, cursor 0 yields 10 to 500 and the new cursor 500. From cursor 1000, `first`
   * is 100, and as 100 + 50 is not below 150, `hasMore` is false. If nothing is left, the cursor
   * comes back unchanged.
   */
  pullNextBatch(cursor: number, limit = MESSAGES_PER_SIMULATED_SYNC_BATCH): SyncBatch {
    const records = [...this.inMemoryDb.values()].sort((a, b) => a.lamportSeq - b.lamportSeq);
    const first = records.findIndex(({ lamportSeq }) => lamportSeq > cursor);
    const messages = first < 0 ? [] : records.slice(first, first + limit);
    return {
      cursor: messages.at(-1)?.lamportSeq ?? cursor,
      hasMore: first >= 0 && first + limit < records.length,
      totalAvailable: records.length,
      messages,
    };
  }

  /**
   * Keeps the stored message if an id is already known. Only added records move `localCursor`, and
   * it never goes back.
   */
  mergeBatch(records: readonly SyncMessageRecord[]): { merged: number; duplicates: number } {
    const fresh = records.filter(({ id }) => !this.inMemoryDb.has(id));
    for (const record of fresh) {
      this.inMemoryDb.set(record.id, record);
      this.localCursor = Math.max(this.localCursor, record.lamportSeq);
    }
    return { merged: fresh.length, duplicates: records.length - fresh.length };
  }

  async runIncrementalSync(days = 30, onProgress?: (progress: SyncProgress) => void): Promise<SyncProgress> {
    const report = (change: Partial<SyncProgress>) => {
      // Replaces the object instead of changing it, so progress passed to `onProgress` earlier
      // keeps its values.
      this.progress = { ...this.progress, ...change };
      onProgress?.(this.progress);
    };
    await this.loadFromHistoryStore(days);
    // At least 1, because the percentage is divided by it.
    const total = Math.max(1, this.inMemoryDb.size);
    report({ total, synced: 0, percentage: 0, status: 'syncing' });
    let cursor = 0;
    for (;;) {
      // Gives the page time to show each step. Without the pause, the loop would run through
      // without letting it redraw.
      await new Promise((done) => setTimeout(done, PAUSE_BETWEEN_SIMULATED_SYNC_BATCHES_MS));
      const batch = this.pullNextBatch(cursor);
      cursor = batch.cursor;
      const synced = Math.min(total, this.progress.synced + batch.messages.length);
      // Rounded down: batches of 50 out of 150 give 33, 66 and 100 percent.
      report({ synced, percentage: Math.floor((synced / total) * 100) });
      if (!batch.hasMore || !batch.messages.length) break;
    }
    // Sets the final numbers outright, so a finished run ends at 100 percent whatever the batches
    // added up to.
    report({ status: 'completed', synced: total, percentage: 100 });
    return this.getProgress();
  }
}
