/** Reads what this device remembers into the state, joining what came in meanwhile. */
import type { App } from '../../foundation/app';
import { sharedNow } from '../../foundation/clock';
import { normalizeDid } from '../../foundation/did';
import { withoutExpired } from '../../foundation/expiry';
import type { Conversations, Did } from '../../foundation/records';
import { loadBlocklist } from '../../messaging/contacts/blocklist';
import { loadFriendRequests } from '../../messaging/contacts/friendRequests';
import { failLostSends } from '../../messaging/conversations';
import { percentsOf } from '../../messaging/media/mediaOutbox';
import { withWaiting } from '../../messaging/sending/waitingRows';
import { joinContacts } from '../../messaging/stored/contactStore';
import { joinConversations } from '../../messaging/stored/storedConversations';
import type { Run } from './run';

/**
 * `onList` once the list of chats can be drawn: from the ends of the threads, while they are read themselves. Fails when anything
 * cannot be read: nothing is written then, and the app says so instead of starting empty.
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
  // A session that goes on after a pause has its threads.
  const shown = store.get().storedStateLoaded ? {} : { ...withoutExpired(ends, sharedNow()) };
  // The next start would take them for messages that came in, and store what was deleted or unsent until then.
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
  // Looked up again, in the order in which they go: by now another tab may have sent them.
  const waiting = [...(await mediaOutbox.getAll()), ...(await messageOutbox.getAll())];
  if (signal.aborted) return;
  signal.removeEventListener('abort', takeBack);
  store.together(() => {
    store.set('conversations', (now) => withWaiting(joinConversations(shown, stored, now), waiting, me));
    unread.clearSeen();
  });
  store.set('storedStateLoaded', true);
}
