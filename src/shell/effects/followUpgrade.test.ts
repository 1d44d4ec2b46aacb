import { expect, test, vi } from 'vitest';
import { registerIdbConnection } from '../../device/idb';
import type { App } from '../../foundation/app';
import { createUnfinished } from '../actions/unfinished';
import { shellStore } from '../testing/shellStore';
import { followUpgrade } from './followUpgrade';

test('a page whose database was upgraded is saved and loaded anew, but not while its user records', async () => {
  const store = shellStore({ isRecording: true, offeredFiles: {}, fileTransfers: {} });
  const steps: string[] = [];
  const save = async () => void steps.push('save');
  const services = { unfinished: createUnfinished({ store }), stateSaver: { save } };
  followUpgrade({ store, services } as unknown as App, () => steps.push('reload'));
  const db = { close() {} } as IDBDatabase;
  registerIdbConnection('halvex-app-v1', db);
  db.onversionchange!({ newVersion: 2 } as IDBVersionChangeEvent);
  expect(steps).toEqual([]);
  store.set('isRecording', false);
  await vi.waitFor(() => expect(steps).toEqual(['save', 'reload']));
});
