/** What was noted while this device's clock ran ahead: it happened before the moment in which that came out. */
import type { Services, Store } from '../foundation/app';
import type { SharedClock } from '../foundation/clock';
import type { Did } from '../foundation/records';
import { placeMessages } from './placeMessages';

/** The texts of the user's own are numbered anew as they leave. */
export function correctFuture(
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
}
