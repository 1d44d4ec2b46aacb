/** Loads what this device has stored into the state, and joins it with what has arrived meanwhile. */
import type { App } from '../../foundation/app';
import { sharedNow } from '../../foundation/clock';
import { normalizeDid } from '../../foundation/did';
import { withoutExpired } from '../../foundation/expiry';
import type { Conversations, Did } from '../../foundation/records';
import { loadBlocklist } from '../../messaging/contacts/blocklist';
import { loadFriendRequests } from '../../messaging/contacts/friendRequests';
import { failLostSends } from '../../messaging/conversations';
import { percentsOf } from '../../messaging/media/mediaOutbox';
import { withWaitingMessages } from '../../messaging/sending/waitingMessages';
import { joinContacts } from '../../messaging/stored/contactStore';
import { joinConversations } from '../../messaging/stored/storedConversations';
import type { Run } from './run';

/**
 * Calls `onList` as soon as the chat list can be drawn, which takes only the last messages of each conversation. Throws if anything cannot
 * be read. Then nothing is stored, and the app reports the error instead of starting empty.
 */
export async function loadStoredState(
  { store, services }: App,
  { identity: me, lives, signal }: Run,
  onList: () => void,
): Promise<void> {
  const { historyStore, messageOutbox, mediaOutbox, unread } = services;
  const [contacts, ends, verified, drafts, texts, uploads] = await Promise.all([
    historyStore.loadContacts(),
    historyStore.loadEnds(),
    historyStore.loadVerified(),
    historyStore.loadDrafts(),
    messageOutbox.getAll(),
    mediaOutbox.getAll(),
    lives.load(me.did),
  ]);
  if (signal.aborted) return;
  // Until all messages are loaded, the chat list shows the last ones of each conversation. If the session was only interrupted, the state
  // still has all messages, so these are not needed.
  const shown = store.get().storedStateLoaded ? {} : { ...withoutExpired(ends, sharedNow()) };
  // If loading is cancelled, remove the messages in `shown` from the state. Otherwise the next start would treat them as new messages, even
  // if they were deleted since.
  const takeBack = () => store.set('conversations', (now) => joinConversations(shown, {}, now));
  signal.addEventListener('abort', takeBack);
  store.together(() => {
    store.set('uploadPercent', percentsOf(uploads));
    store.set('verifiedPeers', verified);
    store.set('blockedPeers', loadBlocklist());
    store.set('friendReqs', loadFriendRequests());
    store.set('drafts', (now) => ({ ...drafts, ...now }));
    store.set('contacts', (now) => joinContacts([], contacts, now));
    store.set('conversations', (now) => joinConversations({}, shown, now));
    unread.clearSeen();
    onList();
  });

  const inOutbox = new Set([...texts, ...uploads].map((entry) => entry.id));
  const stored: Record<Did, Conversations[Did]> = {};
  const wanted = () => store.get().wantedThread;
  for await (const threads of historyStore.loadThreads(wanted)) {
    if (signal.aborted) return;
    Object.assign(stored, failLostSends(threads, inOutbox, sharedNow()));
    const did = normalizeDid(wanted() ?? '');
    const thread = stored[did];
    if (!thread || thread === shown[did]) continue;
    const part = (all: Conversations) => (all[did] ? { [did]: all[did] } : {});
    store.set('conversations', (now) => joinConversations(part(shown), part(stored), now));
    shown[did] = thread;
    services.threads.showThread(did);
  }
  // Read both outboxes again, because another tab may have sent messages since. Uploads come first, because they move on to the
  // outbox for messages, and none may be missed on the way.
  const waiting = [...(await mediaOutbox.getAll()), ...(await messageOutbox.getAll())];
  if (signal.aborted) return;
  signal.removeEventListener('abort', takeBack);
  store.together(() => {
    store.set('conversations', (now) => withWaitingMessages(joinConversations(shown, stored, now), waiting, me));
    unread.clearSeen();
  });
  store.set('storedStateLoaded', true);
}
