import { expect, test } from 'vitest';
import type { AppState, Store } from '../../foundation/app';
import { applyRecall } from '../messageReducers';
import { emptyComposer } from '../state';
import { BEA, ME, message, messagingStore, T } from '../testing/fixtures';
import { endEdit, followDrafts, keepComposer, normalizeDrafts, resumeComposer, setComposer, takeDraft } from './drafts';

const question = message(T, 'the PIN is 4711?');
const own = message(T + 1, 'helo', { isSelf: true, senderDid: ME });
const replyTo = { msgId: T, author: BEA };

const start = (composer: Partial<AppState['composer']> = {}, state: Partial<AppState> = {}) =>
  messagingStore({
    contacts: [{ did: BEA, name: 'Bea' }],
    conversations: { [BEA]: [question, own] },
    storedStateLoaded: true,
    composer: { ...emptyComposer, did: BEA, ...composer },
    ...state,
  });

/** Simulates that the page closes and another one reads what was stored. */
function afterReload(store: Store, change: Partial<AppState> = {}, now = T + 60_000) {
  keepComposer(store);
  const { drafts, conversations } = store.get();
  expect(JSON.stringify(drafts)).not.toContain('4711');
  const next = start({ did: '' }, { conversations, drafts: normalizeDrafts(drafts), ...change });
  resumeComposer(next, BEA, now);
  return next;
}

test('an unfinished reply is still in the composer after a reload, although the text of the quoted message is not stored with it', () => {
  const store = start({ text: 'no!', replyTo });
  expect(afterReload(store).get().composer).toEqual({ did: BEA, text: 'no!', replyTo, editing: null });
});

test.each<[what: string, text: string, change: Partial<AppState>, now: number, left: string, isEdit: boolean]>([
  ['continues', 'hello', {}, T + 60_000, 'hello', true],
  ['continues, although nothing was changed yet', 'helo', {}, T + 60_000, 'helo', true],
  ['is added to the draft if the time for edits is over', 'hello', {}, T + 600_000, 'later\nhello', false],
  [
    'is added to the draft if the edited message was unsent',
    'hello',
    { conversations: { [BEA]: applyRecall([question, own], T + 1, ME) } },
    T + 60_000,
    'later\nhello',
    false,
  ],
  [
    'ends if the text was not changed and the edited message is gone',
    'helo',
    { conversations: {} },
    T + 60_000,
    'later',
    false,
  ],
  [
    'waits until the edited message has loaded',
    'hello',
    { conversations: {}, storedStateLoaded: false },
    T + 60_000,
    'later',
    false,
  ],
])('after a reload, no typed text of an edit is lost: the edit %s', (_what, text, change, now, left, isEdit) => {
  const store = start({ text, editing: own }, { drafts: { [BEA]: 'later' } });
  const next = afterReload(store, change, now);
  expect([next.get().composer.text, next.get().composer.editing !== null]).toEqual([left, isEdit]);
  // The text of an edit that came too late is added to the draft only once.
  const again = afterReload(next, { storedStateLoaded: true }, now);
  expect(again.get().composer.text).toBe(change.storedStateLoaded === false ? 'later\nhello' : left);
});

test('the composer follows changes of another tab, unless the user is writing here', () => {
  const both = (change: (there: Store) => void, here: Store, there = start({}, here.get())) => {
    const before = here.get().drafts;
    change(there);
    here.set('drafts', there.get().drafts);
    followDrafts(here, before);
    return here.get().composer;
  };
  const store = start();
  const write = (text: string) => (there: Store) => setComposer(there, { ...emptyComposer, did: BEA, text });
  expect(both(write('tea?'), store).text).toBe('tea?');
  store.set('composer', (old) => ({ ...old, text: 'tea? or' }));
  expect(both(write(''), store).text).toBe('tea? or');

  // If the user stops editing a message in the other tab, this tab stops, too. But if they begin there, this tab does not begin.
  const edit = (there: Store) => setComposer(there, { ...emptyComposer, did: BEA, text: 'hello', editing: own });
  expect(both(edit, store)).toMatchObject({ text: 'tea? or', editing: null });
  edit(store);
  expect(both((there) => endEdit(there, 'done'), store)).toMatchObject({ text: '', editing: null });
});

test.each([
  ['dinner at 8', ''],
  ['dinner at 8 and bring wine', 'and bring wine'],
  ['dinners', 'dinners'],
])('the draft "%s" becomes "%s" after the user has scheduled the text "dinner at 8"', (text, left) => {
  const store = start({ text, replyTo });
  takeDraft(store, BEA, 'dinner at 8');
  expect(store.get().composer).toEqual({ ...emptyComposer, did: BEA, text: left });
  expect(store.get().drafts).toEqual(left ? { [BEA]: left } : {});
});
