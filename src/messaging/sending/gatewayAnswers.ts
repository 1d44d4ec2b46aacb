/** Applies the gateway's answer to an outbox entry and its message. */
import type { Store } from '../../foundation/app';
import type { ExtensionPoints } from '../../foundation/features';
import type { MessageId, MessageStatus, Time } from '../../foundation/records';
import type { Accepted } from '../../gateway/connectionRequest';
import { setOutgoingStatus } from '../conversations';
import { latestTime } from '../messageClock';
import type { StateSaver } from '../stored/stateSaver';
import { changesOf, envelopeIdOf, type MessageOutboxEntry, type NewEntry, next } from './entryState';
import type { LateChanges } from './lateChanges';
import type { OutgoingRows } from './outgoingRows';
import type { Jobs } from './persistentQueue';
import type { Resending } from './resending';
import { mustArrive } from './waitingSignals';

/**
 * An attempt to send an outbox entry. `entry`: the outbox entry as it was when the attempt began. `envelopeId`: the envelope in which it was
 * given to the gateway. `leftAt`: when the entry was first sent. `arrivedBefore`: when this attempt began, if the reader already had the
 * message then. `accepted`: the gateway's answer.
 */
export type SendAttempt = {
  entry: MessageOutboxEntry;
  envelopeId?: string;
  arrivedBefore?: Time;
  leftAt?: Time;
  accepted: Promise<Accepted>;
};
/**
 * Stands for the time at which the gateway accepted an unsending or edit, if the gateway names none. It is earlier than all messages, so
 * this device does not consider the change too late. Readers accept it, too, if the message is less than a week old.
 */
const EDIT_ACCEPTANCE_TIME_THAT_MEANS_UNKNOWN = 1;
export type Outcome = 'sent' | 'parked' | 'failed';

type Deps = {
  store: Store;
  services: {
    stateSaver: Pick<StateSaver, 'saveOrFail' | 'reread' | 'onSaved'>;
    features: Pick<ExtensionPoints, 'outbound'>;
  };
  now(): Time;
  update<T>(change: (entries: Jobs<MessageOutboxEntry>) => T): Promise<T>;
  isReady(): boolean;
  rows: OutgoingRows;
  lateChanges: LateChanges;
  resending: Pick<Resending, 'isOutdatedEnvelope'>;
  /** Called when the disk has room again, because other messages may be waiting to be sent. */
  onDiskSpace(): Promise<void>;
};

export function createGatewayAnswers({ store, services, now, update, isReady, onDiskSpace, ...deps }: Deps) {
  const { rows, lateChanges, resending } = deps;
  /**
   * Outbox entries that the gateway has accepted, while the disk has no room for the new status of their messages. Each is listed with its
   * envelope id.
   */
  const waitingForDisk = new Map<MessageId, string | undefined>();

  /**
   * Returns when the gateway accepted a message or signal. If the gateway names a time too far in the future, the latest time that this app
   * allows is used instead. Otherwise the message would stay below all later ones.
   */
  const timeOf = (entry: MessageOutboxEntry, accepted: Exclude<Accepted, false>): Time =>
    // `accepted` is true if the gateway named no time, because it doubts its own clock. Readers then accept the change of any message that
    // is less than a week old.
    accepted === true
      ? changesOf(entry)
        ? EDIT_ACCEPTANCE_TIME_THAT_MEANS_UNKNOWN
        : entry.createdAt
      : Math.min(accepted, latestTime(now()));

  function showStatus(entry: Pick<NewEntry, 'id' | 'conversationId' | 'notify'>, status: MessageStatus) {
    const { conversationId, id, notify } = entry;
    if (status === 'failed') rows.showFailed(entry);
    if (notify !== false) store.set('conversations', (all) => setOutgoingStatus(all, conversationId, id, status));
  }

  /**
   * Removes a message or signal from the outbox that the gateway has accepted, so that it is not sent again. Returns "parked" if it has to
   * be sent again, and "failed" for an unsending or edit that came too late and was undone.
   */
  async function removeAccepted(entry: MessageOutboxEntry, takenAt: Time, envelopeId?: string): Promise<Outcome> {
    // Read the conversation again: another tab may have just sent the message that this unsending or edit changes, and stored the time at
    // which the gateway accepted it.
    if (changesOf(entry)) await services.stateSaver.reread([entry.conversationId]);
    const result = await update((entries) => {
      const stored = entries[entry.id];
      if (!stored) return 'sent';
      // If the entry was encrypted again since this envelope was sent, it has to be sent once more, unless it is an unsending or edit that
      // came too late.
      const isDone = next(stored, { name: 'accepted', envelopeId }) === null;
      const kept = isDone ? stored : next(stored, { name: 'accepted for old session', at: takenAt })!;
      if (!isDone) entries[entry.id] = kept;
      // Use the stored entry and not the older copy in memory: it may say that an earlier attempt to send this unsending or edit reached
      // the gateway early enough.
      if ((isDone || kept.state.name === 'owed') && lateChanges.isLate(kept, takenAt))
        return lateChanges.markTooLate(kept, entries, takenAt) ? entries[entry.id]! : 'parked';
      if (!isDone) return 'parked';
      lateChanges.confirmChange(entry, entries);
      delete entries[entry.id];
      return 'sent';
    });
    if (typeof result === 'object') await lateChanges.undo(result);
    if (result !== 'parked' && !entry.isGroup)
      void services.features.outbound.groups?.flushSenderKeys(entry.conversationId);
    return typeof result === 'object' ? 'failed' : result;
  }

  /**
   * Stores the new status of the message, and removes its outbox entry only after that: a message that is stored as "sending" but has no
   * entry would be shown as failed. While the disk is full, the entry stays and tells other pages that the message was sent.
   */
  async function removeOnceStored(entry: MessageOutboxEntry, takenAt: Time, envelopeId?: string): Promise<Outcome> {
    const { saveOrFail, onSaved } = services.stateSaver;
    const remove = () => removeAccepted(entry, takenAt, envelopeId);
    try {
      // If the conversation cannot be saved, try once more, because there may be room on the disk by now.
      await saveOrFail().catch(saveOrFail);
    } catch {
      waitingForDisk.set(entry.id, envelopeId);
      const note = update((entries) => {
        const stored = entries[entry.id];
        const noted = stored && next(stored, { name: 'accepted, disk full', envelopeId, at: takenAt });
        if (noted) entries[entry.id] = noted;
      });
      await note.catch((error) => console.warn('[MessageOutbox] the next page sends it again', error));
      onSaved(async () => {
        await remove().catch((error) => console.warn('[MessageOutbox] not noted yet', error));
        if (waitingForDisk.get(entry.id) === envelopeId) waitingForDisk.delete(entry.id);
        await onDiskSpace();
      });
      return 'sent';
    }
    return remove();
  }

  /**
   * Handles the gateway's answer that it has accepted a message or signal. Returns "parked" if this has to be sent again, because its
   * reader has begun a new session meanwhile and cannot decrypt the envelope.
   */
  async function handleAccepted(
    accepted: Exclude<Accepted, false>,
    { entry, envelopeId, arrivedBefore, leftAt }: SendAttempt,
  ): Promise<Outcome> {
    const takenAt = timeOf(entry, accepted);
    if (resending.isOutdatedEnvelope(envelopeId)) {
      // The message will be sent again, but its reader may also get this copy. So the writer and the reader use the time at which this
      // first copy was accepted.
      if (accepted !== true) rows.noteTaken(entry, takenAt, { leftAt });
      return removeAccepted(entry, takenAt, envelopeId);
    }
    const former = changesOf(entry)?.former;
    // In the state "asking", the unsending was sent under the envelope id of the message that it unsends. So the gateway's answer is about
    // that message, and not about the unsending.
    const isAsking = entry.state.name === 'asking' && former !== undefined;
    const answered = isAsking ? { ...entry, id: former.id, notify: undefined } : entry;
    // If the gateway does not say when it accepted the message, use the time at which the message was written, which is its id. Readers do
    // the same.
    const notedAt = accepted === true ? Math.min(answered.id, now()) : takenAt;
    if (!lateChanges.hasReplacedMessage(entry, takenAt))
      rows.noteTaken(answered, notedAt, {
        isDoubted: accepted === true,
        arrivedBefore,
        leftAt: isAsking ? former.leftAt : leftAt,
      });
    if (!lateChanges.isMessageUnknown(entry, takenAt)) showStatus(answered, 'sent');
    if (!(await lateChanges.isChangedAgain(entry))) rows.unmarkPending(entry);
    return removeOnceStored(entry, takenAt, envelopeId);
  }

  /**
   * Handles a failed attempt to send a message or signal. Returns true if there will be no other attempt. If the connection was lost
   * meanwhile, the attempt does not count.
   */
  async function handleFailedAttempt(entry: MessageOutboxEntry): Promise<boolean> {
    if (!isReady()) return false;
    const isOver = await update((entries) => {
      const stored = entries[entry.id];
      if (!stored) return false;
      const refused = next(stored, { name: 'attempt failed', retriesForever: mustArrive(entry), at: now() });
      if (refused) entries[entry.id] = refused;
      else delete entries[entry.id];
      return !refused;
    });
    if (isOver) showStatus(entry, 'failed');
    return isOver || lateChanges.undoOverdue(entry);
  }

  return {
    timeOf,
    showStatus,
    handleFailedAttempt,
    removeOnceStored,

    /**
     * Whether the gateway has the message or signal, and it only stays in the outbox because this device's disk is full. False if it was
     * encrypted again for a new session since, because it then has to be sent once more.
     */
    isWaitingForDisk: (entry: MessageOutboxEntry): boolean =>
      waitingForDisk.has(entry.id) && waitingForDisk.get(entry.id) === envelopeIdOf(entry),

    async apply(attempt: SendAttempt): Promise<Outcome> {
      const accepted = await attempt.accepted;
      if (!accepted) return (await handleFailedAttempt(attempt.entry)) ? 'failed' : 'parked';
      return handleAccepted(accepted, attempt);
    },
  };
}
export type GatewayAnswers = ReturnType<typeof createGatewayAnswers>;
