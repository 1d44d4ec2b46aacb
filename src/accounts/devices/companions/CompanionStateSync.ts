/**
 * Signed records of read positions, drafts, and pinned or muted chats, for the user's other devices. The record with the highest Lamport
 * clock counts. This is only a simulation: nothing sends the records, and the dialog shows how many were applied.
 */
import { appEventBus } from '../../../foundation/appEventBus';
import type { Did, MessageId } from '../../../foundation/records';
import { signRecord } from '../signRecord';
import { type Origin, type SyncDeps, SyncEngine, type SyncRecord } from './SyncEngine';

/**
 * Keeps a read position, a draft and the pinned and muted flags for each chat, and exchanges them
 * as signed records. A local change goes through one of the `create` methods, which builds the
 * record with `make` and stores the new value at once. An incoming record goes through
 * `applyIncomingSync`, which checks it, raises the Lamport clock and lets `take` compare it with
 * the stored value of the same kind. Each stored value keeps the clock of the record that set it,
 * so a newer draft does not make a read position stale.
 */
type Payloads = {
  read_receipt: { readWatermark: number; lastReadMsgId: MessageId; timestamp: number };
  draft: { draft: string; timestamp: number };
  session_prefs: { pinned: boolean; muted: boolean; timestamp: number };
};
type StateType = keyof Payloads;
/**
 * All fields are optional because one payload type serves every kind of record. Code that reads a
 * field needs a default for it, as in `take`.
 */
type Payload = Partial<Payloads['read_receipt'] & Payloads['draft'] & Payloads['session_prefs']>;

export type CompanionStateRecord = SyncRecord & {
  /** What this record tells the account's other devices, such as a draft. A type that only a later version of the app knows is refused. */
  stateType: StateType | (string & {});
  sessionId: Did;
  payload: Payload;
};
export type StateApplyResult =
  { applied: true; stateType: string; sessionId: Did } | { applied: false; reason: string };

const DEVICE_STATE_SYNC_RECORD_ID_PREFIXES: Record<StateType, string> = {
  read_receipt: 'sync_rr_',
  draft: 'sync_df_',
  session_prefs: 'sync_pr_',
};

const REASONS_FOR_REFUSING_SYNC_RECORD_OF_SIMULATED_DEVICE = {
  own: 'SELF_DEVICE_IGNORED',
  revoked: 'REVOKED_DEVICE_BLOCKED',
  forged: 'SIGNATURE_VERIFICATION_FAILED',
} as const;

export class CompanionStateSyncEngine extends SyncEngine<CompanionStateRecord> {
  /**
   * `lamport` is the clock of the record that set the watermark, not the engine's current clock.
   * `take` needs it to tell stale records from new ones.
   */
  private readonly watermarks = new Map<Did, { watermark: number; lamport: number }>();
  private readonly drafts = new Map<Did, { draft: string; lamport: number }>();
  private readonly sessionPrefs = new Map<Did, { pinned: boolean; muted: boolean; lamport: number }>();

  /**
   * Stores the position without the comparisons that `take` makes. From then on, an incoming
   * position for this chat needs both a higher clock and a higher watermark.
   */
  createReadReceiptSync(origin: Origin, sessionId: Did, readWatermark: number, lastReadMsgId: MessageId) {
    const record = this.make('read_receipt', origin, sessionId, { readWatermark, lastReadMsgId });
    this.watermarks.set(sessionId, { watermark: readWatermark, lamport: record.lamportClock });
    return record;
  }

  createDraftSync(origin: Origin, sessionId: Did, draft: string) {
    const record = this.make('draft', origin, sessionId, { draft });
    this.drafts.set(sessionId, { draft, lamport: record.lamportClock });
    return record;
  }

  createSessionPrefsSync(origin: Origin, sessionId: Did, pinned: boolean, muted: boolean) {
    const record = this.make('session_prefs', origin, sessionId, { pinned, muted });
    this.sessionPrefs.set(sessionId, { pinned, muted, lamport: record.lamportClock });
    return record;
  }

  /**
   * Refuses a doubtful record before it can touch the clock or any stored value. After that check,
   * the clock is raised even if `take` then refuses the record as stale or of unknown type.
   */
  applyIncomingSync(record: CompanionStateRecord, secret?: string): StateApplyResult {
    const { lamportClock, stateType, sessionId } = record;
    const refused = (reason: string) => ({ applied: false, reason }) as const;
    const doubt = this.doubtAbout(record, secret);
    if (doubt) return refused(REASONS_FOR_REFUSING_SYNC_RECORD_OF_SIMULATED_DEVICE[doubt]);
    // With a local clock of 4 and a record at 9, the clock becomes 9. With a record at 2, it stays
    // at 4.
    this.localLamportClock = Math.max(this.localLamportClock, lamportClock);
    const why = this.take(record);
    if (why) return refused(why);
    // Comes after `take`, so that refused records are not counted as synced.
    this.noteSynced(1);
    return { applied: true, stateType, sessionId };
  }

  getWatermark = (sessionId: Did): number => this.watermarks.get(sessionId)?.watermark ?? 0;
  /**
   * An empty string means that a draft was stored and is blank, while null means that no draft is
   * known for this chat. Hence `??` and not `||`.
   */
  getDraft = (sessionId: Did): string | null => this.drafts.get(sessionId)?.draft ?? null;
  getSessionPrefs(sessionId: Did): { pinned: boolean; muted: boolean } | null {
    // The empty object lets the destructuring work for an unknown chat. Both flags are then
    // undefined, which becomes null below, whereas stored flags of false are returned as they are.
    const { pinned, muted } = this.sessionPrefs.get(sessionId) ?? {};
    return pinned === undefined || muted === undefined ? null : { pinned, muted };
  }
  getSyncStats = () => ({
    totalSynced: this.totalSyncedCount,
    lastSyncAt: this.lastSyncTimestamp,
    lamportClock: this.localLamportClock,
  });

  protected signatureOf(record: Omit<CompanionStateRecord, 'signature'>, secret: string): string {
    const { syncId, accountDid, originDeviceId, sessionId, payload, lamportClock: lamport } = record;
    const { readWatermark, lastReadMsgId, draft, pinned, muted, timestamp } = payload;
    // Both sides must sign the same text, so the fields are put into a fixed order whatever their
    // order in the payload. `JSON.stringify` leaves out undefined fields, so the payload of a
    // draft is signed as only `draft` and `timestamp`.
    const ordered = { readWatermark, lastReadMsgId, draft, pinned, muted, timestamp };
    const signed = { syncId, accountDid, originDeviceId, sessionId, payload: ordered, lamport };
    return signRecord([JSON.stringify(signed)], secret);
  }

  private make(stateType: StateType, origin: Origin, sessionId: Did, payload: Payload): CompanionStateRecord {
    // Read once, so that the head and the payload of the record carry the same time.
    const timestamp = this.deps.now();
    const head = this.head(DEVICE_STATE_SYNC_RECORD_ID_PREFIXES[stateType], timestamp, origin);
    return this.signed({ ...head, stateType, sessionId, payload: { ...payload, timestamp } }, origin);
  }

  /** Applies a sync record from another device of the account. Returns the reason if the record is refused. */
  private take({ stateType, sessionId, payload, lamportClock: lamport }: CompanionStateRecord): string | undefined {
    // An equal clock also counts as stale, so applying the same record twice changes nothing. If
    // the stored clock is 5, a record at 5 is dropped and one at 6 passes. A chat without a stored
    // value accepts any clock.
    const isStale = (known: { lamport: number } | undefined) => known !== undefined && known.lamport >= lamport;
    if (stateType === 'read_receipt') {
      const known = this.watermarks.get(sessionId);
      const { readWatermark: watermark = 0, lastReadMsgId = 0 } = payload;
      if (isStale(known)) return 'STALE_LAMPORT_CLOCK_DROPPED';
      // A read position only moves forward here, even for a newer record. If watermark 100 is
      // stored with clock 5, a record with watermark 80 and clock 7 is dropped, and the stored
      // clock stays at 5.
      if (known && known.watermark >= watermark) return 'LOWER_WATERMARK_DROPPED';
      this.watermarks.set(sessionId, { watermark, lamport });
      appEventBus.emit('companion:read-receipt-synced', { sessionId, readWatermark: watermark, lastReadMsgId });
    } else if (stateType === 'draft') {
      const { draft = '' } = payload;
      if (isStale(this.drafts.get(sessionId))) return 'STALE_DRAFT_DROPPED';
      // Stored before the event is emitted, so that a listener that calls `getDraft` finds the new
      // text. The other two kinds keep the same order.
      this.drafts.set(sessionId, { draft, lamport });
      appEventBus.emit('companion:draft-synced', { sessionId, draft });
    } else if (stateType === 'session_prefs') {
      // A missing flag counts as false. The record replaces both flags together, so a sender has
      // to include the one that did not change.
      const [pinned, muted] = [Boolean(payload.pinned), Boolean(payload.muted)];
      if (isStale(this.sessionPrefs.get(sessionId))) return 'STALE_PREFS_DROPPED';
      this.sessionPrefs.set(sessionId, { pinned, muted, lamport });
      appEventBus.emit('companion:session-prefs-synced', { sessionId, pinned, muted });
    } else return 'UNKNOWN_STATE_TYPE';
    return undefined;
  }
}

let defaultEngine: CompanionStateSyncEngine | undefined;

/**
 * The simulation of synchronising conversations between the account's devices. The page has only one, which is created when it is first
 * needed.
 */
export const CompanionStateSync = {
  // Only the first call creates the engine. Later calls return that same engine and ignore the
  // `deps` they are given.
  defaultEngine: (deps: SyncDeps): CompanionStateSyncEngine =>
    (defaultEngine ??= new CompanionStateSyncEngine(deps, 'dev_local_primary')),
};
