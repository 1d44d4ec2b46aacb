/** Reads what this device remembers into the state, joining what came in meanwhile. */
import type { App } from '../../foundation/app';
import { sharedNow } from '../../foundation/clock';
import type { Conversations } from '../../foundation/records';
import { loadBlocklist } from '../../messaging/contacts/blocklist';
import { loadFriendRequests } from '../../messaging/contacts/friendRequests';
import { failLostSends } from '../../messaging/conversations';
import { percentsOf } from '../../messaging/media/mediaOutbox';
import { withWaiting } from '../../messaging/sending/waitingRows';
import { joinContacts } from '../../messaging/stored/contactStore';
import { joinConversations } from '../../messaging/stored/storedConversations';
import { envelopeExpiry } from '../../protocol/messageEnvelope';
import type { Run } from './run';

/** Rows of older versions carry their expiry in the text alone. */
function withExpiry(messages: Conversations[string]): Conversations[string] {
  const dated = messages.map((message) => {
    const expireAt = message.expireAt ?? envelopeExpiry(message.text);
    return expireAt === message.expireAt ? message : { ...message, expireAt };
  });
  return dated.some((message, i) => message !== messages[i]) ? dated : messages;
}

/** Fails when anything cannot be read: nothing is written then, and the app says so instead of starting empty. */
export async function loadStoredState({ store, services }: App, { identity: me, lives, signal }: Run): Promise<void> {
  const { historyStore, messageOutbox, mediaOutbox, unread } = services;
  const [contacts, conversations, verified, drafts, texts, uploads] = await Promise.all([
    historyStore.loadContacts(),
    historyStore.loadConversations(),
    historyStore.loadVerified(),
    historyStore.loadDrafts(),
    messageOutbox.getAll(),
    mediaOutbox.getAll(),
    lives.load(me.did),
  ]);
  if (signal.aborted) return;
  const waiting = [...texts, ...uploads];
  store.set('uploadPercent', percentsOf(uploads));
  const inOutbox = new Set(waiting.map((entry) => entry.id));
  const dated = Object.fromEntries(Object.entries(conversations).map(([did, messages]) => [did, withExpiry(messages)]));
  const stored = failLostSends(dated, inOutbox, sharedNow());
  store.set('verifiedPeers', verified);
  store.set('blockedPeers', loadBlocklist());
  store.set('friendReqs', loadFriendRequests());
  store.set('drafts', (now) => ({ ...drafts, ...now }));
  store.set('contacts', (now) => joinContacts([], contacts, now));
  store.set('conversations', (now) => withWaiting(joinConversations({}, stored, now), waiting, me));
  unread.clearSeen();
  store.set('storedStateLoaded', true);
}
