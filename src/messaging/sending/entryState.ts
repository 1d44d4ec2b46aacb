/**
 * Where a text or signal stands on its way to the gateway. `next` says what becomes of an entry of the outbox with whatever happens to it;
 * nothing else changes its state.
 */
import { readFilledText } from '../../foundation/readers';
import type { ChatMessage, Time } from '../../foundation/records';
import type { RelayEnvelope } from '../../gateway/wire';
import { decodeEnvelope, encodeRichMessage } from '../../protocol/messageEnvelope';
import type { NewJob, QueueJob } from './persistentQueue';

export type EntryState =
  /** Nobody has it. */
  | { name: 'written' }
  /** Its reader may have it, on a former device or from a lost session. It has to be encrypted anew. */
  | { name: 'owed' }
  /**
   * Handed to the gateway, which may have it, and recognises it when it comes once more. `isOutdated`: its reader has begun a new session since.
   * It goes again all the same, to learn whether the gateway took an unsending or edit in time, and then once more for the new session.
   */
  | { name: 'sealed'; envelope: RelayEnvelope; isOutdated?: true }
  /**
   * Asks the gateway whether it ever got the message that this one unsends. The unsending came too late, but the answer to the message was
   * lost. So it is sent again under the envelope id of the message: the gateway answers with an earlier time if it knows that id.
   */
  | { name: 'asking'; envelopeId: string; takenLateAt: Time }
  /** The gateway has it, and a full device has no room yet for the row that says so. */
  | { name: 'taken'; at: Time; envelopeId?: string }
  /** An unsending or edit that its readers refuse, and that has yet to be undone here. */
  | { name: 'late' };

type Common = QueueJob & {
  isGroup: boolean;
  /** As it travels: an envelope, or a control message. */
  text: string;
  state: EntryState;
  /** When it first left. */
  leftAt?: Time;
  /** It left for a session that is over, and its reader may have it from there. */
  isAgain?: true;
  /** How many sessions with its reader have begun since it waits: nobody can read what was encrypted before that. */
  sessions?: number;
};
/** A message. Its row has the same id. */
export type TextEntry = Common & {
  notify?: undefined;
  /** Its writer has put it in other words, which nobody else needs to know. */
  editedAt?: Time;
};
/** What a signal unsends or edits. */
export type Changes = {
  /** The message without this change, nor earlier ones that never left. */
  former: ChatMessage;
  /** Its envelope, where nobody knows whether the gateway has that. */
  envelopeId?: string;
  /** When the gateway first took the signal. Its readers go by that, though it left again for a new session. */
  takenAt?: Time;
};
/** Control traffic, which wakes nobody unless it is news, and has no row. */
export type SignalEntry = Common & {
  notify: false;
  changes?: Changes;
};
export type MessageOutboxEntry = TextEntry | SignalEntry;

/** As it is written. `former`: the message that it unsends or edits, as it was. Without a `state` nobody has it. */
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
  /** It was encrypted at this time, as it was in `from`, and is handed over. */
  | { name: 'sealed'; from: MessageOutboxEntry; text: string; envelope?: RelayEnvelope; at: Time }
  /** The gateway took it, and its row cannot be stored now. */
  | { name: 'taken'; envelopeId?: string; at: Time }
  /** The gateway took it in an envelope that is of no use since its reader began a new session. */
  | { name: 'taken in vain'; at: Time }
  /** The gateway took it, and its row says so. */
  | { name: 'noted'; envelopeId?: string }
  /** The gateway has no room for it, or it could not be encrypted. A `lasting` one is tried for ever. */
  | { name: 'refused'; lasting: boolean; at: Time }
  | { name: 'new session' }
  | { name: 'edited'; body: string; at: Time }
  /** Too late for its readers, by the time at which the gateway took it or would. */
  | { name: 'late'; at: Time };

export const MESSAGE_OUTBOX_MAX_ATTEMPTS = 5;

export const changesOf = (entry: MessageOutboxEntry) => (entry.notify === false ? entry.changes : undefined);

/** Under which id the gateway knows it, or may. */
export function envelopeIdOf({ state }: Pick<MessageOutboxEntry, 'state'>): string | undefined {
  if (state.name === 'sealed') return readFilledText(state.envelope.id);
  return state.name === 'asking' || state.name === 'taken' ? state.envelopeId : undefined;
}

/** When it first left, if it leaves now. */
export const firstLeftAt = ({ state, leftAt = 0 }: MessageOutboxEntry, now: Time): Time =>
  (state.name !== 'written' && leftAt) || now;

/** While it was being encrypted it was not edited, no other tab did the same, and its reader began no new session. */
const isStill = (entry: MessageOutboxEntry, from: MessageOutboxEntry) =>
  entry.text === from.text &&
  entry.sessions === from.sessions &&
  entry.state.name === from.state.name &&
  envelopeIdOf(entry) === envelopeIdOf(from);

const isOutdated = ({ state }: MessageOutboxEntry) => state.name === 'sealed' && state.isOutdated === true;

/** Null: it leaves the outbox. The same entry: the event is none of its business. */
export function next(entry: MessageOutboxEntry, event: EntryEvent): MessageOutboxEntry | null {
  const { state } = entry;
  switch (event.name) {
    case 'sealed': {
      if (state.name === 'late' || !isStill(entry, event.from)) return entry;
      const { text, envelope, at } = event;
      const isKept = state.name === 'asking' || isOutdated(entry);
      const sealed: EntryState = envelope && !isKept ? { name: 'sealed', envelope } : state;
      return { ...entry, text, leftAt: firstLeftAt(entry, at), state: sealed, lastAttemptAt: at };
    }
    case 'taken': {
      const { at, envelopeId } = event;
      if (isOutdated(entry)) return next(entry, { name: 'taken in vain', at });
      return envelopeIdOf(entry) === envelopeId ? { ...entry, state: { name: 'taken', at, envelopeId } } : entry;
    }
    case 'taken in vain': {
      if (entry.notify !== false || !entry.changes || entry.changes.takenAt) return entry;
      const after: EntryState = isOutdated(entry) ? { name: 'owed' } : state;
      return { ...entry, state: after, changes: { ...entry.changes, takenAt: event.at } };
    }
    case 'noted':
      // It was encrypted anew since, or has to be.
      return envelopeIdOf(entry) === event.envelopeId && !isOutdated(entry) ? null : entry;
    case 'refused': {
      const attempts = entry.attempts + 1;
      if (!event.lasting && attempts >= MESSAGE_OUTBOX_MAX_ATTEMPTS) return null;
      // Nobody has it then.
      const isFree = event.lasting && state.name === 'sealed';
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
      // Others may have it, and have to be told.
      if (state.name !== 'written' || entry.notify === false) return entry;
      const text = encodeRichMessage({ ...decodeEnvelope(entry.text), body: event.body });
      return { ...entry, text, editedAt: event.at };
    }
    case 'late': {
      if (entry.notify !== false || !entry.changes) return entry;
      const { former, envelopeId } = entry.changes;
      const after: EntryState = envelopeId ? { name: 'asking', envelopeId, takenLateAt: event.at } : { name: 'late' };
      return { ...entry, state: after, changes: { former }, lastAttemptAt: undefined };
    }
  }
}
