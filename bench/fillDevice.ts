import type { Page } from 'playwright';
import { ENVELOPE_PREFIX } from '../src/protocol/messageEnvelope';

/** Writes friends, and messages with each of them, into the database of the signed-in user. They appear after a reload. */
export const fillDevice = (page: Page, friends: number, messages: number): Promise<void> =>
  page.evaluate(
    async ([friends, messages, prefix]) => {
      const opening = indexedDB.open('halvex-app-v1');
      await new Promise((done) => opening.addEventListener('success', done));
      const records = opening.result.transaction('kv', 'readwrite');
      const dids = Array.from({ length: friends }, (_, i) => `did:quor:${i.toString(16).padStart(32, '0')}`);
      const contacts = dids.map((did, i) => ({ did, name: `Friend ${i}` }));
      records.objectStore('kv').put(contacts, 'halvex_contacts_v1');
      for (const [i, did] of dids.entries()) {
        const message = (_: unknown, n: number) => {
          const id = 1_767_254_400_000 + i + n * 60_000;
          const text = prefix + JSON.stringify({ b: `Shall we meet at ${n}?`, i: id });
          return { id, sender: 'Friend', senderDid: did, text, time: '10:00', isSelf: false };
        };
        const thread = Array.from({ length: messages }, message);
        records.objectStore('kv').put(thread, `halvex_history_v1:${did}`);
        records.objectStore('kv').put({ messages: thread.slice(-1), unread: 0 }, `halvex_thread_ends_v1:${did}`);
      }
      await new Promise((done) => records.addEventListener('complete', done));
      opening.result.close();
    },
    [friends, messages, ENVELOPE_PREFIX] as const,
  );
