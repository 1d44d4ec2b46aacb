import { expect, onTestFinished, test, vi } from 'vitest';
import { registerIdbConnection } from '../../device/idb';
import type { App } from '../../foundation/app';
import { emptyComposer } from '../../messaging/state';
import { createUnfinished } from '../actions/unfinished';
import { shellStore } from '../testing/shellStore';
import { followUpgrade } from './followUpgrade';

test('after another tab has upgraded the database, the page reloads as soon as nothing would be lost', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const store = shellStore({ isRecording: true, offeredFiles: {}, fileTransfers: {} });
  const reload = vi.fn();
  let save = async () => {};
  const saveNow = () => save();
  const services = { unfinished: createUnfinished({ store }), stateSaver: { save: saveNow, saveOrFail: saveNow } };
  onTestFinished(followUpgrade({ store, services } as unknown as App, reload));
  const db = { close() {} } as IDBDatabase;
  registerIdbConnection('halvex-app-v1', db);
  db.onversionchange!({ newVersion: 2 } as IDBVersionChangeEvent);
  const staysFor = async (why: string) => {
    await vi.advanceTimersByTimeAsync(5_000);
    expect(reload, why).not.toHaveBeenCalled();
  };
  await staysFor('a recording');
  store.together(() => {
    store.set('isRecording', false);
    store.set('unstoredFiles', 1);
  });
  await staysFor('what was recorded');
  save = () => Promise.reject(new Error('The disk is full'));
  store.set('unstoredFiles', 0);
  await staysFor('what has no room');
  save = async () => store.set('isRecording', true);
  await staysFor('a recording that began meanwhile');
  save = async () => store.set('composer', { ...emptyComposer, did: 'did:quor:bob', text: 'half a wo' });
  store.set('isRecording', false);
  await staysFor('words that were typed meanwhile');
  save = async () => store.set('composer', emptyComposer);
  await vi.advanceTimersByTimeAsync(5_000);
  expect(reload).toHaveBeenCalledOnce();
});
