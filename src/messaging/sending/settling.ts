/** What the gateway's answer does to an entry of the outbox and to its row. */
import type { Store } from '../../foundation/app';
import type { Rooms } from '../../foundation/features';
import type { MessageId, MessageStatus, Time } from '../../foundation/records';
import type { Accepted } from '../../gateway/connectionRequest';
import { setOutgoingStatus } from '../conversations';
import { latestTime } from '../messageClock';
import type { StateSaver } from '../stored/stateSaver';
import { changesOf, envelopeIdOf, type MessageOutboxEntry, type NewEntry, next } from './entryState';
import type { LateChanges } from './lateChanges';
import type { LeavingRows } from './leavingRows';
import type { Jobs } from './persistentQueue';
import type { Resending } from './resending';
import { isForGood } from './waitingSignals';

/**
 * On its way to the gateway, in this envelope. `leftAt`: when it first was. `arrivedBefore`: when this attempt was made, if its reader had it
 * by then.
 */
export type HandedOver = { envelopeId?: string; arrivedBefore?: Time; leftAt?: Time; accepted: Promise<Accepted> };
/** A change with this time was made soon enough after any message. */
const BEFORE_ALL = 1;
export type Outcome = 'sent' | 'parked' | 'failed';

type Deps = {
  store: Store;
  services: {
    stateSaver: Pick<StateSaver, 'saveOrFail' | 'reread' | 'onSaved'>;
    features: Pick<Rooms, 'outbound'>;
  };
  now(): Time;
  update<T>(change: (entries: Jobs<MessageOutboxEntry>) => T): Promise<T>;
  isReady(): boolean;
  rows: LeavingRows;
  lateChanges: LateChanges;
  resending: Pick<Resending, 'isForgotten'>;
  /** There is room again, and something may still have to leave. */
  onRoom(): Promise<void>;
};

export function createSettling({ store, services, now, update, isReady, onRoom, ...deps }: Deps) {
  const { rows, lateChanges, resending } = deps;
  /** The gateway has them, in these envelopes, and the device has no room for the rows that say so. */
  const unnoted = new Map<MessageId, string | undefined>();

  /** No gateway has taken anything minutes from now: the text would stand below all others for good. */
  const timeOf = (entry: MessageOutboxEntry, accepted: Exclude<Accepted, false>): Time =>
    // While the gateway doubts its clock it names no time, and readers take every change as made in time.
    accepted === true ? (changesOf(entry) ? BEFORE_ALL : entry.createdAt) : Math.min(accepted, latestTime(now()));

  function report(entry: Pick<NewEntry, 'id' | 'conversationId' | 'notify'>, status: MessageStatus) {
    const { conversationId, id, notify } = entry;
    if (status === 'failed') rows.showFailed(entry);
    if (notify !== false) store.set('conversations', (all) => setOutgoingStatus(all, conversationId, id, status));
  }

  /**
   * Removes the entry: the next page would send it again. "parked" if it has to be sent again, and "failed" for an unsending or edit that
   * came too late and was undone.
   */
  async function strikeOff(entry: MessageOutboxEntry, takenAt: Time, envelopeId?: string): Promise<Outcome> {
    // Another tab may have sent the text that this one changes, and notes right now when it was taken.
    if (changesOf(entry)) await services.stateSaver.reread([entry.conversationId]);
    const result = await update((entries) => {
      const stored = entries[entry.id];
      if (!stored) return 'sent';
      const isDone = next(stored, { name: 'noted', envelopeId }) === null;
      // It was encrypted anew since.
      if (!isDone) {
        entries[entry.id] = next(stored, { name: 'taken in vain', at: takenAt })!;
        return 'parked';
      }
      // By what is stored: it may just have been noted that its readers have had it since an earlier attempt.
      if (lateChanges.isLate(stored, takenAt))
        return lateChanges.refuse(stored, entries, takenAt) ? entries[entry.id]! : 'parked';
      lateChanges.hold(entry, entries);
      delete entries[entry.id];
      return 'sent';
    });
    if (typeof result === 'object') await lateChanges.undo(result);
    if (result !== 'parked' && !entry.isGroup)
      void services.features.outbound.groups?.flushSenderKeys(entry.conversationId);
    return typeof result === 'object' ? 'failed' : result;
  }

  /**
   * First the row: one that is stored as "sending" without a record here was never sent. While a full device has no room for it, the
   * record tells other pages that the text has left.
   */
  async function strikeOnceStored(entry: MessageOutboxEntry, takenAt: Time, envelopeId?: string): Promise<Outcome> {
    const { saveOrFail, onSaved } = services.stateSaver;
    const strike = () => strikeOff(entry, takenAt, envelopeId);
    try {
      // Twice, since there may be room by now.
      await saveOrFail().catch(saveOrFail);
    } catch {
      unnoted.set(entry.id, envelopeId);
      const note = update((entries) => {
        const stored = entries[entry.id];
        const noted = stored && next(stored, { name: 'taken', envelopeId, at: takenAt });
        if (noted) entries[entry.id] = noted;
      });
      await note.catch((error) => console.warn('[MessageOutbox] the next page sends it again', error));
      onSaved(async () => {
        await strike().catch((error) => console.warn('[MessageOutbox] not noted yet', error));
        if (unnoted.get(entry.id) === envelopeId) unnoted.delete(entry.id);
        await onRoom();
      });
      return 'sent';
    }
    return strike();
  }

  /**
   * "parked" if the text has to be sent again: its reader began a new session while it was on its way, and cannot read the envelope that
   * the gateway took.
   */
  async function settleTaken(
    entry: MessageOutboxEntry,
    accepted: Exclude<Accepted, false>,
    { envelopeId, arrivedBefore, leftAt }: HandedOver,
  ): Promise<Outcome> {
    const takenAt = timeOf(entry, accepted);
    if (resending.isForgotten(envelopeId)) {
      // It leaves again, and its reader may have this copy all the same: both sides go by the first time.
      if (accepted !== true) rows.noteTaken(entry, takenAt, { leftAt });
      await update((entries) => {
        const stored = entries[entry.id];
        if (stored) entries[entry.id] = next(stored, { name: 'taken in vain', at: takenAt })!;
      });
      return 'parked';
    }
    const former = changesOf(entry)?.former;
    // Of the text that it unsends, where the gateway was asked for that.
    const isAsking = entry.state.name === 'asking' && former !== undefined;
    const told = isAsking ? { ...entry, id: former.id, notify: undefined } : entry;
    // Without a time its readers go by its id, too.
    const notedAt = accepted === true ? Math.min(told.id, now()) : takenAt;
    if (!lateChanges.hasTakenPlace(entry, takenAt))
      rows.noteTaken(told, notedAt, {
        isDoubted: accepted === true,
        arrivedBefore,
        leftAt: isAsking ? former.leftAt : leftAt,
      });
    if (!lateChanges.isTextUnknown(entry, takenAt)) report(told, 'sent');
    if (!(await lateChanges.isChangedAgain(entry))) rows.showChangeTaken(entry);
    return strikeOnceStored(entry, takenAt, envelopeId);
  }

  /** True when that was the last attempt. A connection that was lost meanwhile does not count. */
  async function settleRefused(entry: MessageOutboxEntry): Promise<boolean> {
    if (!isReady()) return false;
    const isOver = await update((entries) => {
      const stored = entries[entry.id];
      if (!stored) return false;
      const refused = next(stored, { name: 'refused', lasting: isForGood(entry), at: now() });
      if (refused) entries[entry.id] = refused;
      else delete entries[entry.id];
      return !refused;
    });
    if (isOver) report(entry, 'failed');
    return isOver || lateChanges.drop(entry);
  }

  return {
    timeOf,
    report,
    settleRefused,
    strikeOnceStored,

    /** For a new session of its reader it leaves once more. */
    isUnnoted: (entry: MessageOutboxEntry): boolean =>
      unnoted.has(entry.id) && unnoted.get(entry.id) === envelopeIdOf(entry),

    async settle(entry: MessageOutboxEntry, handed: HandedOver): Promise<Outcome> {
      const accepted = await handed.accepted;
      if (!accepted) return (await settleRefused(entry)) ? 'failed' : 'parked';
      return settleTaken(entry, accepted, handed);
    },
  };
}
export type Settling = ReturnType<typeof createSettling>;
