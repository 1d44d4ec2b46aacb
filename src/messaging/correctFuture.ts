/** What was noted while this device's clock ran ahead, or the gateway's: it happened before the moment in which that came out. */
import type { Services, Store } from '../foundation/app';
import type { SharedClock } from '../foundation/clock';
import { isAhead } from '../foundation/expiry';
import type { ChatMessage, Did } from '../foundation/records';
import { envelopeExpiry } from '../protocol/messageEnvelope';
import { updateMessages } from './conversations';
import { placeMessages } from './placeMessages';

/** One that was corrected has another end than its text says. */
const hasWrongEnd = (message: ChatMessage, now: number) =>
  message.expireAt !== undefined && isAhead(message, now) && message.expireAt === envelopeExpiry(message.text);

/** The texts of the user's own are numbered anew as they leave. */
export function correctFuture(
  store: Store,
  { stateSaver }: Pick<Services, 'stateSaver'>,
  clock: Pick<SharedClock, 'latest' | 'isSure'>,
): void {
  const now = clock.latest();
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
  if (!clock.isSure()) return;
  // It stands as long as its writer wanted, counted from now on. What has left the screen was over by the same clock that had dated it.
  const lasts = ({ id, claimedId = id, expireAt = 0 }: ChatMessage) => Math.max(0, expireAt - claimedId);
  for (const [part, leftOf] of [['conversations', lasts] as const, ['overdue', () => 0] as const])
    for (const [did, messages] of Object.entries(store.get()[part]))
      if (messages.some((message) => hasWrongEnd(message, now)))
        store.set(part, (all) =>
          updateMessages(all, did, (thread) =>
            thread.map((message) =>
              hasWrongEnd(message, now) ? { ...message, expireAt: now + leftOf(message) } : message,
            ),
          ),
        );
}
