import { expect, test, vi } from 'vitest';
import type { App } from '../../foundation/app';
import { emptyComposer } from '../../messaging/state';
import { BEA, CAL, messagingStore, person } from '../../messaging/testing/fixtures';
import { followOpenThread } from './followOpenThread';

function open(text: string) {
  const contacts = [person(BEA, 'Bea'), person(CAL, 'Cal')];
  const composer = { ...emptyComposer, did: BEA, text };
  const store = messagingStore({
    contacts,
    inThread: true,
    activeContactDid: BEA,
    composer,
    drafts: { [BEA]: 'tea?' },
  });
  const exitThreadView = vi.fn(() => store.set('inThread', false));
  followOpenThread({ store, services: { threads: { exitThreadView } } } as unknown as App);
  return { store, exitThreadView };
}

test.each([
  ['a draft that was sent in another tab', 'tea?', {}, ''],
  ['one that goes on there', 'tea?', { [BEA]: 'tea or coffee?' }, 'tea or coffee?'],
  ['what is being written here', 'tea? or', {}, 'tea? or'],
])('%s leaves the right words in the field', (_what, text, drafts, left) => {
  const { store } = open(text);
  store.set('drafts', drafts);
  expect(store.get().composer.text).toBe(left);
});

test('a chat that is deleted in another tab is left, and nothing else', () => {
  const { store, exitThreadView } = open('tea?');
  store.set('contacts', (all) => all.filter(({ did }) => did !== CAL));
  expect(exitThreadView).not.toHaveBeenCalled();
  store.set('contacts', []);
  expect([exitThreadView.mock.calls.length, store.get().composer.text]).toEqual([1, '']);
});
