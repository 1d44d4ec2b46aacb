/**
 * Disappearing messages whose time is over. A device's clock may be wrong, so by its word alone they only leave the screen: they
 * are set aside, stay stored, and are deleted or come back when the gateway has said what time it is.
 */
import type { Store } from '../foundation/app';
import { withoutExpired } from '../foundation/expiry';
import type { ChatMessage, Conversations, Did } from '../foundation/records';
import { appendMessages, messagesOf, updateMessages } from './conversations';
import { withoutVainNotices } from './messageReducers';

/** Both together: what is to be stored. */
export const withOverdue = (conversations: Conversations, overdue: Conversations): Conversations =>
  Object.entries(overdue).reduce((all, [did, messages]) => appendMessages(all, did, messages), conversations);

/** Takes away what is over now. `isSure`: by a time that more than this device vouches for. */
export function sweepExpired(store: Store, now: number, isSure: boolean): void {
  const { conversations, overdue } = store.get();
  const all = isSure ? withOverdue(conversations, overdue) : conversations;
  const left = withoutExpired(all, now);
  const threads = left === all ? [] : Object.entries(all).filter(([did, messages]) => messages !== left[did]);
  const over = threads.map(([did, messages]): [Did, ChatMessage[]] => {
    const kept = new Set(left[did]);
    return [did, messages.filter((message) => !kept.has(message))];
  });
  // In one change: what moves from one to the other is never gone.
  store.together(() => {
    if (isSure) store.set('overdue', (old) => (Object.keys(old).length ? {} : old));
    else if (over.length) store.set('overdue', (old) => withOverdue(old, Object.fromEntries(over)));
    store.set(
      'conversations',
      over.reduce((all, [did]) => updateMessages(all, did, withoutVainNotices), left),
    );
  });
}

/** Deletes what was set aside once its time is surely over. A gateway that runs for some hours a day never stops doubting its clock. */
export function deleteOverdue(store: Store, isOver: (end: number) => boolean): void {
  const isGone = ({ expireAt }: ChatMessage) => expireAt !== undefined && isOver(expireAt);
  for (const [did, messages] of Object.entries(store.get().overdue))
    if (messages.some(isGone))
      store.set('overdue', (all) => updateMessages(all, did, (rows) => rows.filter((row) => !isGone(row))));
}

/** What another tab has deleted is not brought back from here. */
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
