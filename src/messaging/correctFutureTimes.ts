/** Corrects times that were stored while the app's clock was ahead, because nothing can have happened in the future. */
import type { Services, Store } from '../foundation/app';
import type { SharedClock } from '../foundation/clock';
import type { ChatMessage, Did } from '../foundation/records';
import { MAX_UNCORRECTED_MESSAGE_TIME_ERROR_MS } from '../protocol/messageEnvelope';
import { updateMessages } from './conversations';
import { placeMessages } from './placeMessages';

export function correctFutureTimes(
  store: Store,
  { stateSaver }: Pick<Services, 'stateSaver'>,
  clock: Pick<SharedClock, 'now'>,
): void {
  const now = clock.now();
  store.set('contacts', (all) =>
    all.some(({ expireSetAt = 0 }) => expireSetAt > now)
      ? all.map((contact) => ({ ...contact, expireSetAt: contact.expireSetAt && Math.min(contact.expireSetAt, now) }))
      : all,
  );
  const early = Object.entries(store.get().conversations).flatMap(([did, messages]): [Did, typeof messages][] => {
    const notices = messages.filter(({ isSystem, id }) => isSystem && id > now);
    return notices.length ? [[did, notices]] : [];
  });
  for (const [did, notices] of early) {
    void stateSaver.deleteMessages(
      did,
      notices.map(({ id }) => id),
    );
    const moved = notices.map((notice, i) => ({ ...notice, id: now + i }));
    store.set('conversations', (all) => placeMessages(all, did, moved));
  }
  // These disappearing messages arrived while the clock was ahead, so they would stay for too long. Let them expire after the time that
  // their writer chose, counted from now.
  const isTooLong = ({ id, expireAt = 0 }: ChatMessage) =>
    id > now + MAX_UNCORRECTED_MESSAGE_TIME_ERROR_MS && expireAt >= id;
  for (const [did, messages] of Object.entries(store.get().conversations))
    if (messages.some(isTooLong))
      store.set('conversations', (all) =>
        updateMessages(all, did, (thread) =>
          thread.map((one) => (isTooLong(one) ? { ...one, expireAt: now + one.expireAt! - one.id } : one)),
        ),
      );
}
