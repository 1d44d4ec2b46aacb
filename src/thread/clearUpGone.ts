/**
 * Whatever leaves a conversation takes its file with it, be it expired, unsent, deleted, cleared or blocked, in this tab or another.
 * The account that leaves as a whole is no such case: this has ended by then.
 */
import type { App } from '../foundation/app';
import { sharedNow } from '../foundation/clock';
import { hasExpired } from '../foundation/expiry';
import { dispatchWindowEvent } from '../foundation/windowEvents';
import { goneMessages } from '../messaging/goneMessages';
import { withOverdue } from '../messaging/overdue';

export function clearUpGone({ store, services }: App): () => void {
  let last = store.get();

  function clearUp() {
    const [old, now] = [last, store.get()];
    if (now.conversations === old.conversations && now.overdue === old.overdue) return;
    last = now;
    // What was only set aside is not gone.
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
