import { expect, test } from 'vitest';
import { decodeEnvelope } from '../../protocol/messageEnvelope';
import { BEA, message, T } from '../testing/fixtures';
import { type EntryEvent, type EntryState, type MessageOutboxEntry, next } from './entryState';

const envelope = { type: 'GROUP_FANOUT', sender_did: BEA, id: 'one' } as const;
const states: Record<EntryState['name'], EntryState> = {
  written: { name: 'written' },
  owed: { name: 'owed' },
  sealed: { name: 'sealed', envelope },
  asking: { name: 'asking', envelopeId: 'of the text', takenLateAt: T },
  taken: { name: 'taken', at: T, envelopeId: 'one' },
  late: { name: 'late' },
};
const common = { id: T, conversationId: BEA, isGroup: false, attempts: 0, createdAt: T, lastAttemptAt: T };
const text = (state: EntryState, more: Partial<typeof common> = {}): MessageOutboxEntry => ({
  ...{ ...common, ...more, text: 'hi', state },
});
const unsending = (state: EntryState, envelopeId?: string): MessageOutboxEntry => ({
  ...{ ...common, text: '', notify: false, state, changes: { former: message(T), envelopeId } },
});

/** "gone" where it leaves the outbox, and "same" where the event changes nothing. */
function outcome(entry: MessageOutboxEntry, event: EntryEvent): string {
  const after = next(entry, event);
  return after === null ? 'gone' : after === entry ? 'same' : after.state.name;
}

test('what becomes of a text with whatever happens to it', () => {
  const at = T + 1;
  const events = {
    sealed: (from) => ({ name: 'sealed', from, text: 'hi', envelope, at }),
    noted: () => ({ name: 'noted', envelopeId: 'one' }),
    noRoom: () => ({ name: 'taken', envelopeId: 'one', at }),
    refused: () => ({ name: 'refused', lasting: false, at }),
    session: () => ({ name: 'new session' }),
    edited: () => ({ name: 'edited', body: 'hello', at }),
  } satisfies Record<string, (from: MessageOutboxEntry) => EntryEvent>;
  const table: [keyof typeof states, Record<keyof typeof events, string>][] = [
    [
      'written',
      { sealed: 'sealed', noted: 'same', noRoom: 'same', refused: 'written', session: 'written', edited: 'written' },
    ],
    ['owed', { sealed: 'sealed', noted: 'same', noRoom: 'same', refused: 'owed', session: 'owed', edited: 'same' }],
    [
      'sealed',
      { sealed: 'sealed', noted: 'gone', noRoom: 'taken', refused: 'sealed', session: 'owed', edited: 'same' },
    ],
    ['taken', { sealed: 'sealed', noted: 'gone', noRoom: 'taken', refused: 'taken', session: 'owed', edited: 'same' }],
  ];
  for (const [state, expected] of table) {
    const entry = text(states[state]);
    const got = Object.entries(events).map(([name, event]) => [name, outcome(entry, event(entry))]);
    expect(Object.fromEntries(got), state).toEqual(expected);
  }
  expect(decodeEnvelope(next(text(states.written), events.edited())!.text).body).toBe('hello');
  expect(outcome(text(states.sealed, { attempts: 4 }), events.refused())).toBe('gone');
});

test('what was encrypted counts for nothing if the text changed meanwhile, or its reader began a new session', () => {
  const from = text(states.written);
  const sealed: EntryEvent = { name: 'sealed', from, text: 'hi', envelope, at: T };
  const changes: EntryEvent[] = [{ name: 'edited', body: 'hello', at: T }, { name: 'new session' }];
  for (const change of changes) expect(outcome(next(from, change)!, sealed), change.name).toBe('same');
  // Another tab was quicker, and both hand over the same.
  const other = next(from, { ...sealed, envelope: { ...envelope, id: 'two' } })!;
  expect(outcome(other, sealed)).toBe('same');
});

test('an unsending is never given up, asks for its text where nobody knows whether that arrived, and is undone if it came too late', () => {
  const late: EntryEvent = { name: 'late', at: T + 9 };
  const asking = next(unsending(states.sealed, 'of the text'), late)!;
  expect(asking.state).toEqual({ name: 'asking', envelopeId: 'of the text', takenLateAt: T + 9 });
  // It stays in the envelope of its text, however often it is encrypted.
  const again = next(asking, { name: 'sealed', from: asking, text: '', envelope, at: T })!;
  expect(again.state).toEqual(asking.state);
  expect(outcome(again, late)).toBe('late');
  expect(outcome(unsending(states.late), { name: 'sealed', from: asking, text: '', envelope, at: T })).toBe('same');
  // The gateway has no room: nobody has it, and it may still be too late when there is some.
  const refused: EntryEvent = { name: 'refused', lasting: true, at: T };
  expect(outcome({ ...unsending(states.sealed), attempts: 99 }, refused)).toBe('written');
});
