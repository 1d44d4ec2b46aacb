/**
 * When messages are removed from a conversation for any reason, even by another tab, this deletes their files. If a message was sent but is
 * still in the outbox, because the disk was full, it is removed there, too. This does not run when the whole account is removed from the
 * device.
 */
import type { App } from '../foundation/app';
import { sharedNow } from '../foundation/clock';
import { hasExpired } from '../foundation/expiry';
import { dispatchWindowEvent } from '../foundation/windowEvents';
import { goneMessages } from '../messaging/goneMessages';
import { withOverdue } from '../messaging/overdue';

export function cleanUpRemovedMessages({ store, services }: App): () => void {
  let last = store.get();

  function clearUp() {
    const [old, now] = [last, store.get()];
    if (now.conversations === old.conversations && now.overdue === old.overdue) return;
    last = now;
    // `overdue` contains messages that are hidden because their time seems to be over, but that are not deleted yet. Treat them as still
    // there, so that their files stay.
    const [before, after] = [old, now].map(({ conversations, overdue }) => withOverdue(conversations, overdue));
    const threads = Object.entries(before!)
      .filter(([did, messages]) => messages !== after![did])
      .map(([did, messages]) => ({ did, gone: goneMessages(messages, after![did]) }))
      .filter(({ gone }) => gone.length);
    if (!threads.length) return;
    const time = sharedNow();
    const expired = threads
      .map(({ did, gone }) => ({ did, count: gone.filter((message) => hasExpired(message, time)).length }))
      .filter(({ count }) => count);
    const messages = threads.flatMap(({ gone }) => gone);
    void services.fileTransfers.forget(messages);
    services.messageOutbox.forget(messages).catch((error) => console.warn('[MessageOutbox] still noted', error));
    void services.mediaFiles.forget(messages).then((erasedMediaCount) => {
      if (!expired.length) return;
      dispatchWindowEvent('quorburn:erased', {
        cleanedCount: expired.reduce((sum, { count }) => sum + count, 0),
        erasedMediaCount,
        affectedDids: expired.map(({ did }) => did),
      });
    });
  }
  return store.subscribe(clearUp);
}
