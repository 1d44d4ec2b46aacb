/**
 * Disappearing messages that have expired. If only the device's clock says so, they are hidden and stay stored, because that clock may be
 * wrong. They are deleted or shown again when the gateway has told the time.
 */
import type { Store } from '../foundation/app';
import { withoutExpired } from '../foundation/expiry';
import type { ChatMessage, Conversations, Did } from '../foundation/records';
import { appendMessages, messagesOf, updateMessages } from './conversations';
import { withoutStaleOfflineNotices } from './messageReducers';

/** Puts the hidden expired messages back into their conversations. Conversations are stored in this form. */
export const withOverdue = (conversations: Conversations, overdue: Conversations): Conversations =>
  Object.entries(overdue).reduce((all, [did, messages]) => appendMessages(all, did, messages), conversations);

/** Hides messages that have expired, or deletes them if the time `isSure`, which means that the gateway has confirmed it. */
export function sweepExpired(store: Store, now: number, isSure: boolean): void {
  const { conversations, overdue } = store.get();
  const all = isSure ? withOverdue(conversations, overdue) : conversations;
  const left = withoutExpired(all, now);
  const threads = left === all ? [] : Object.entries(all).filter(([did, messages]) => messages !== left[did]);
  const over = threads.map(([did, messages]): [Did, ChatMessage[]] => {
    const kept = new Set(left[did]);
    return [did, messages.filter((message) => !kept.has(message))];
  });
  // Move expired messages from `conversations` to `overdue` in one change of the state, so that none of them is missing from both in
  // between.
  store.together(() => {
    if (isSure) store.set('overdue', (old) => (Object.keys(old).length ? {} : old));
    else if (over.length) store.set('overdue', (old) => withOverdue(old, Object.fromEntries(over)));
    store.set(
      'conversations',
      over.reduce((all, [did]) => updateMessages(all, did, withoutStaleOfflineNotices), left),
    );
  });
}

/**
 * The app hides disappearing messages that have expired by the device's clock. This deletes those of them from the device that have
 * certainly expired by the gateway's time, too. Does so even while the gateway doubts its clock, because a gateway that is switched off
 * every night never stops doubting it.
 */
export function deleteOverdue(store: Store, isOver: (end: number) => boolean): void {
  const isGone = ({ expireAt }: ChatMessage) => expireAt !== undefined && isOver(expireAt);
  for (const [did, messages] of Object.entries(store.get().overdue))
    if (messages.some(isGone))
      store.set('overdue', (all) => updateMessages(all, did, (rows) => rows.filter((row) => !isGone(row))));
}

/** Returns the hidden messages of `overdue` that are still stored. Another tab may have deleted some of them. */
export function stillStored(overdue: Conversations, stored: Conversations): Conversations {
  let result = overdue;
  for (const did of Object.keys(overdue)) {
    const ids = new Set(messagesOf(stored, did).map(({ id }) => id));
    result = updateMessages(result, did, (messages) =>
      messages.every(({ id }) => ids.has(id)) ? messages : messages.filter(({ id }) => ids.has(id)),
    );
  }
  return result;
}
