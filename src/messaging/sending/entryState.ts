/**
 * An outbox entry is a message or signal that has yet to reach the gateway. A new one is `written`. It becomes `owed` if it may have been
 * sent, but its reader has begun a new session and cannot decrypt it. Only `next` changes the state:
 *
 *   written ── encrypted ──> sealed ── accepted by the gateway ──> removed from the outbox
 *   owed ───── encrypted ──> sealed ── accepted, but this device's disk is full ──> taken ── stored ──> removed
 *                            sealed, taken ── the reader begins a new session ──> owed
 *
 * An unsending or edit can come too late for its readers. Then it becomes `late`, is undone on this device, and removed. Before an
 * unsending becomes `late`, it is `asking` for a while if this app does not know whether the gateway has the message that was unsent.
 */
import { readFilledText } from '../../foundation/readers';
import type { ChatMessage, Time } from '../../foundation/records';
import type { RelayEnvelope } from '../../gateway/wire';
import { decodeEnvelope, encodeRichMessage } from '../../protocol/messageEnvelope';
import type { NewJob, QueueJob } from './persistentQueue';

export type EntryState =
  /** The state of a new entry: its message or signal was not sent yet, so only this device has it. */
  | { name: 'written' }
  /** The message or signal must be encrypted for a new session and sent again. Its reader may already have a copy from the old session. */
  | { name: 'owed' }
  /**
   * Encrypted and sent, so the gateway may have it. A retry uses the same envelope, so that the gateway recognises the duplicate.
   * `isOutdated`: this is an unsending or edit whose reader has begun a new session since, and cannot decrypt the envelope. The envelope is
   * sent once more all the same, because the gateway then says when it first got it, and so whether the change came too late. After that,
   * the change is encrypted for the new session.
   */
  | { name: 'sealed'; envelope: RelayEnvelope; isOutdated?: true }
  /**
   * An unsending that came too late, while nobody knows whether the gateway ever got the message that it unsends. It is sent again under
   * the envelope id of that message: if the gateway knows the id, it answers with the earlier time at which it accepted the message.
   */
  | { name: 'asking'; envelopeId: string; takenLateAt: Time }
  /** The gateway has the message or signal. The outbox entry stays until the disk, which is full, has room for the message's new status. */
  | { name: 'taken'; at: Time; envelopeId?: string }
  /** An unsending or edit that came too late, so readers ignore it. It has yet to be undone on this device. */
  | { name: 'late' };

type Common = QueueJob & {
  isGroup: boolean;
  /** The encoded message or signal, which will be encrypted. */
  text: string;
  state: EntryState;
  /** The time at which this message or signal was first sent. */
  leftAt?: Time;
  /** Set if this message or signal was also sent in an earlier session, so that its reader may already have it. */
  isAgain?: true;
  /**
   * How many new sessions the reader has begun while this outbox entry waited. If the number changes while the message is being encrypted,
   * it was encrypted for an old session.
   */
  sessions?: number;
};
/** An outbox entry with a message. The entry has the same id as the message in its conversation. */
export type TextEntry = Common & {
  notify?: undefined;
  /** When the writer edited this message, if that was before it was sent. Readers are not told of such edits. */
  editedAt?: Time;
};
/** What is stored about the message that a signal unsends or edits. */
export type Changes = {
  /** The message as it was before this unsending or edit, and also before earlier edits that were never sent. */
  former: ChatMessage;
  /** The envelope id of the message that was edited or unsent. Only set if it is not known whether the gateway has that message. */
  envelopeId?: string;
  /**
   * When the gateway first accepted this unsending or edit. That time decides whether readers accept the change, even if the signal is sent
   * again for a new session.
   */
  takenAt?: Time;
};
/**
 * An outbox entry with a signal. `notify: false` tells it from a message: a signal causes no notification, and is not listed in the
 * conversation.
 */
export type SignalEntry = Common & {
  notify: false;
  changes?: Changes;
};
export type MessageOutboxEntry = TextEntry | SignalEntry;

/**
 * What is needed to make an outbox entry. `former`: if it unsends or edits a message, that message as it was before. `state` is "written"
 * by default.
 */
export type NewEntry = Pick<Common, 'id' | 'conversationId' | 'isGroup' | 'text'> & {
  notify?: false;
  former?: ChatMessage;
  state?: EntryState;
};

export const newEntry = ({
  notify,
  former,
  state = { name: 'written' },
  ...job
}: NewEntry): NewJob<MessageOutboxEntry> =>
  notify === false ? { ...job, state, notify, ...(former && { changes: { former } }) } : { ...job, state };

export type EntryEvent =
  /** The message or signal was encrypted and is about to be sent. `from`: its outbox entry as it was when the encryption began. */
  | { name: 'encrypted'; from: MessageOutboxEntry; text: string; envelope?: RelayEnvelope; at: Time }
  /** The gateway accepted the message, but the full disk has no room for its new status. */
  | { name: 'accepted, disk full'; envelopeId?: string; at: Time }
  /** The gateway accepted an envelope that its reader can no longer decrypt, because a new session has begun. */
  | { name: 'accepted for old session'; at: Time }
  /** The gateway accepted the message, and its new status is stored. */
  | { name: 'accepted'; envelopeId?: string }
  /**
   * An attempt to send the message or signal has failed: the gateway has no room for it, or it could not be encrypted. With
   * `retriesForever`, it is never given up.
   */
  | { name: 'attempt failed'; retriesForever: boolean; at: Time }
  /**
   * The message or signal has to be encrypted and sent again, because there is a new session with its reader. This event is also used for
   * an edit that the reader's app ignores, because it lacks the message.
   */
  | { name: 'new session' }
  | { name: 'edited'; body: string; at: Time }
  /**
   * Readers ignore this unsending or edit, because it came too late. `at`: when the gateway accepted it, or the present time if the gateway
   * has not answered.
   */
  | { name: 'too late'; at: Time };

/**
 * After this many failed attempts, a message is given up. An attempt does not count if the connection was lost meanwhile. Some signals,
 * such as unsendings, are never given up.
 */
export const MESSAGE_OUTBOX_MAX_ATTEMPTS = 5;

export const changesOf = (entry: MessageOutboxEntry) => (entry.notify === false ? entry.changes : undefined);

/** The id of the envelope in which the gateway has this message or signal, or may have it. */
export function envelopeIdOf({ state }: Pick<MessageOutboxEntry, 'state'>): string | undefined {
  if (state.name === 'sealed') return readFilledText(state.envelope.id);
  return state.name === 'asking' || state.name === 'taken' ? state.envelopeId : undefined;
}

/** Returns when this outbox entry was first sent, or `now` if it has not been sent yet. */
export const firstLeftAt = ({ state, leftAt = 0 }: MessageOutboxEntry, now: Time): Time =>
  (state.name !== 'written' && leftAt) || now;

/** Whether the outbox entry did not change while it was being encrypted: no edit, no new session, no encryption by another tab. */
const isUnchanged = (entry: MessageOutboxEntry, from: MessageOutboxEntry) =>
  entry.text === from.text &&
  entry.sessions === from.sessions &&
  entry.state.name === from.state.name &&
  envelopeIdOf(entry) === envelopeIdOf(from);

const isOutdated = ({ state }: MessageOutboxEntry) => state.name === 'sealed' && state.isOutdated === true;

/**
 * Returns what becomes of an outbox entry after an event: null if it has to be removed from the outbox, and the same object if the event
 * changes nothing.
 */
export function next(entry: MessageOutboxEntry, event: EntryEvent): MessageOutboxEntry | null {
  const { state } = entry;
  switch (event.name) {
    case 'encrypted': {
      if (state.name === 'late' || !isUnchanged(entry, event.from)) return entry;
      const { text, envelope, at } = event;
      const isKept = state.name === 'asking' || isOutdated(entry);
      const sealed: EntryState = envelope && !isKept ? { name: 'sealed', envelope } : state;
      return { ...entry, text, leftAt: firstLeftAt(entry, at), state: sealed, lastAttemptAt: at };
    }
    case 'accepted, disk full': {
      const { at, envelopeId } = event;
      if (isOutdated(entry)) return next(entry, { name: 'accepted for old session', at });
      return envelopeIdOf(entry) === envelopeId ? { ...entry, state: { name: 'taken', at, envelopeId } } : entry;
    }
    case 'accepted for old session': {
      if (entry.notify !== false || !entry.changes || entry.changes.takenAt) return entry;
      const after: EntryState = isOutdated(entry) ? { name: 'owed' } : state;
      return { ...entry, state: after, changes: { ...entry.changes, takenAt: event.at } };
    }
    case 'accepted':
      // Keep the outbox entry if it was encrypted again since this envelope was sent, or still has to be encrypted again.
      return envelopeIdOf(entry) === event.envelopeId && !isOutdated(entry) ? null : entry;
    case 'attempt failed': {
      const attempts = entry.attempts + 1;
      if (!event.retriesForever && attempts >= MESSAGE_OUTBOX_MAX_ATTEMPTS) return null;
      // The gateway refused the envelope, so nobody has the message or signal, and it counts as never sent.
      const isFree = event.retriesForever && state.name === 'sealed';
      return { ...entry, attempts, lastAttemptAt: event.at, state: isFree ? { name: 'written' } : state };
    }
    case 'new session': {
      const renewed = { ...entry, sessions: (entry.sessions ?? 0) + 1 };
      if (state.name !== 'sealed' && state.name !== 'taken') return renewed;
      const { takenAt } = changesOf(entry) ?? { takenAt: 0 };
      const after: EntryState =
        state.name === 'sealed' && takenAt === undefined ? { ...state, isOutdated: true } : { name: 'owed' };
      return { ...renewed, state: after, isAgain: true, lastAttemptAt: undefined };
    }
    case 'edited': {
      // Once a message was sent, its readers have to be told of an edit by a signal.
      if (state.name !== 'written' || entry.notify === false) return entry;
      const text = encodeRichMessage({ ...decodeEnvelope(entry.text), body: event.body });
      return { ...entry, text, editedAt: event.at };
    }
    case 'too late': {
      if (entry.notify !== false || !entry.changes) return entry;
      const { former, envelopeId } = entry.changes;
      const after: EntryState = envelopeId ? { name: 'asking', envelopeId, takenLateAt: event.at } : { name: 'late' };
      return { ...entry, state: after, changes: { former }, lastAttemptAt: undefined };
    }
  }
}
