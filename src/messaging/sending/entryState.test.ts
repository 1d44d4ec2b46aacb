/*
 * Checks the state changes of outbox entries by calling the pure function `next` directly, with no
 * store, gateway or clock. Sample states and small builders make entries for a message and for an
 * unsending, and `outcome` reduces each result to one word that can be compared. The first test
 * runs a table of states against events, and the other two follow short sequences in which the
 * result of one event is the input of the next. The samples are shared by all tests, which works
 * because `next` returns copies and leaves its argument as it was.
 */
import { expect, test } from 'vitest';
import { decodeEnvelope } from '../../protocol/messageEnvelope';
import { BEA, message, T } from '../testing/fixtures';
import { type EntryEvent, type EntryState, type MessageOutboxEntry, next } from './entryState';

/**
 * The id "one" is also in the `taken` sample and in the accepting events below. `next` compares
 * these ids, so with another id here the `sealed` row would give "same" for `accepted`, not
 * "gone".
 */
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
/**
 * With `envelopeId`, a "too late" event leads to `asking`; without it, straight to `late`.
 */
const unsending = (state: EntryState, envelopeId?: string): MessageOutboxEntry => ({
  ...{ ...common, text: '', notify: false, state, changes: { former: message(T), envelopeId } },
});

/** Returns "gone" if the outbox entry is removed, "same" if the event changes nothing, otherwise the new state. */
function outcome(entry: MessageOutboxEntry, event: EntryEvent): string {
  const after = next(entry, event);
  // Compares identity, not content: a failed attempt on a `written` entry gives "written" and not
  // "same", because `next` returns a copy with a higher `attempts`.
  return after === null ? 'gone' : after === entry ? 'same' : after.state.name;
}

test('an outbox entry changes its state when it is encrypted, accepted or refused, and when its reader begins a new session', () => {
  const at = T + 1;
  // `satisfies` checks the events but keeps their exact keys, so each row of the table must name a
  // result for every event.
  const events = {
    // `from` is the tested entry itself, so it counts as unchanged during encryption.
    encrypted: (from) => ({ name: 'encrypted', from, text: 'hi', envelope, at }),
    accepted: () => ({ name: 'accepted', envelopeId: 'one' }),
    diskFull: () => ({ name: 'accepted, disk full', envelopeId: 'one', at }),
    failed: () => ({ name: 'attempt failed', retriesForever: false, at }),
    session: () => ({ name: 'new session' }),
    edited: () => ({ name: 'edited', body: 'hello', at }),
  } satisfies Record<string, (from: MessageOutboxEntry) => EntryEvent>;
  const table: [keyof typeof states, Record<keyof typeof events, string>][] = [
    [
      'written',
      {
        encrypted: 'sealed',
        accepted: 'same',
        diskFull: 'same',
        failed: 'written',
        session: 'written',
        edited: 'written',
      },
    ],
    [
      'owed',
      { encrypted: 'sealed', accepted: 'same', diskFull: 'same', failed: 'owed', session: 'owed', edited: 'same' },
    ],
    [
      'sealed',
      { encrypted: 'sealed', accepted: 'gone', diskFull: 'taken', failed: 'sealed', session: 'owed', edited: 'same' },
    ],
    [
      'taken',
      { encrypted: 'sealed', accepted: 'gone', diskFull: 'taken', failed: 'taken', session: 'owed', edited: 'same' },
    ],
  ];
  for (const [state, expected] of table) {
    const entry = text(states[state]);
    const got = Object.entries(events).map(([name, event]) => [name, outcome(entry, event(entry))]);
    expect(Object.fromEntries(got), state).toEqual(expected);
  }
  // The table sees only the state name, which stays "written", so the new text is checked here.
  expect(decodeEnvelope(next(text(states.written), events.edited())!.text).body).toBe('hello');
  // The fifth failure reaches the limit: 4 + 1 = 5.
  expect(outcome(text(states.sealed, { attempts: 4 }), events.failed())).toBe('gone');
});

test('if a message is edited, or its reader begins a new session, while the message is being encrypted, that encrypted form is not sent', () => {
  const from = text(states.written);
  const sealed: EntryEvent = { name: 'encrypted', from, text: 'hi', envelope, at: T };
  const changes: EntryEvent[] = [{ name: 'edited', body: 'hello', at: T }, { name: 'new session' }];
  // Both changes leave the state at `written`. The edit is noticed by its different `text`, the
  // new session by `sessions`, which goes from undefined to 1.
  for (const change of changes) expect(outcome(next(from, change)!, sealed), change.name).toBe('same');
  // Another tab has encrypted the message first. So this tab sends the other tab's envelope, and drops its own.
  const other = next(from, { ...sealed, envelope: { ...envelope, id: 'two' } })!;
  expect(outcome(other, sealed)).toBe('same');
});

test('an unsending is retried for ever, and one that came too late is undone only after the gateway was asked whether it has the message', () => {
  const late: EntryEvent = { name: 'too late', at: T + 9 };
  const asking = next(unsending(states.sealed, 'of the text'), late)!;
  expect(asking.state).toEqual({ name: 'asking', envelopeId: 'of the text', takenLateAt: T + 9 });
  // The unsending keeps the envelope id of its message, even if it is encrypted again.
  const again = next(asking, { name: 'encrypted', from: asking, text: '', envelope, at: T })!;
  expect(again.state).toEqual(asking.state);
  // The first "too late" moved the envelope id from `changes` into the state, so the second finds
  // none there and ends in `late`.
  expect(outcome(again, late)).toBe('late');
  expect(outcome(unsending(states.late), { name: 'encrypted', from: asking, text: '', envelope, at: T })).toBe('same');
  // The gateway has no room for the unsending, so nobody has it, and its state becomes "written" again. If it becomes too late for readers
  // meanwhile, this device can still undo it.
  const refused: EntryEvent = { name: 'attempt failed', retriesForever: true, at: T };
  expect(outcome({ ...unsending(states.sealed), attempts: 99 }, refused)).toBe('written');
});
