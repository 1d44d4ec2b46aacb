/**
 * Restores a chat history, whether it comes from a file, the gateway, an archive or another device. It only adds what is missing: edits,
 * newer messages and new friends are kept. People and messages that were deleted here stay deleted, unless the user wants them back.
 */
import { writeLocal } from '../../device/localStore';
import { StorageQuota } from '../../device/storageQuota';
import type { Services, Store } from '../../foundation/app';
import { sharedClock } from '../../foundation/clock';
import { isGroupDid, normalizeDid, sameDid, toDidSet } from '../../foundation/did';
import { ErrorForUser } from '../../foundation/ErrorForUser';
import { dropExpiredMessages } from '../../foundation/expiry';
import type { Contact, Conversations, Did, MessageId, RestoredHistory } from '../../foundation/records';
import { addTexts } from '../../foundation/texts/catalogs';
import { translate } from '../../foundation/translate';
import { findContact, findGroup } from '../../messaging/contactList';
import { createAccountPort } from '../../messaging/contacts/accountPort';
import { messagesOf, updateMessages } from '../../messaging/conversations';
import { placeMessages } from '../../messaging/placeMessages';
import { forgetHandledResets } from '../../messaging/receiving/handledResets';
import { countMessages } from '../../messaging/stored/backupStore';
import { type Drafts, didOfDraft } from '../../messaging/stored/drafts';
import { sizeOfChats } from '../../vault/installAccount';
import { CONTACT_LIST_DUE_KEY } from '../../vault/signIn';
import { letDraw } from './letDraw';
import { snoozeBackupReminder } from './snoozeBackupReminder';
import { whileSignedIn } from './whileSignedIn';

/** Adding this many restored messages to the state blocks the page for about 50 ms. */
const MIN_MESSAGES_PER_BATCH_OF_RESTORED_CHATS = 3_000;

export type RestoreApp = {
  store: Store;
  services: Pick<
    Services,
    | 'accountVault'
    | 'contactStore'
    | 'features'
    | 'groupLogs'
    | 'historyStore'
    | 'overlays'
    | 'profileStore'
    | 'quorIdService'
    | 'session'
    | 'sessionRecovery'
    | 'stateSaver'
    | 'toast'
  >;
};
/** How many messages and contacts a restore has added. */
export type Added = { messages: number; contacts: number };

/** Whether to add a restored contact. Also true for a friend who is only a stranger here, because they wrote before the restore. */
const isNewPerson = (here: readonly Contact[], contact: Contact) => {
  const known = findContact(here, contact.did);
  return !known || Boolean(known.unconfirmed && !contact.unconfirmed);
};

/**
 * Adds those contacts of a backup that are missing on this device. Returns the number of added contacts, and the DIDs of people whom the
 * user has deleted.
 */
export async function addPeople(app: RestoreApp, contacts: readonly Contact[]) {
  const { contactStore, stateSaver } = app.services;
  const isRunning = app.store.get().storedStateLoaded;
  if (isRunning) await stateSaver.saveOrFail();
  const here = await contactStore.loadContacts();
  if (app.store.get().storedStateLoaded !== isRunning) throw new Error('The account has left meanwhile');
  const news = contacts.filter((contact) => isNewPerson(here, contact));
  if (news.length) {
    // The encrypted copy of the account at the gateway may have newer contacts, so it is fetched before anything is uploaded. If a contact
    // differs between that copy and the backup, the copy counts, because contacts from a backup have no date.
    writeLocal(CONTACT_LIST_DUE_KEY, '1');
    const port = createAccountPort(app);
    await port.restorePeople({ ...port.readPeople(null), contacts: news });
  }
  const known = (await contactStore.loadKnown())?.contacts ?? [];
  const deleted = new Set(known.flatMap(({ did, isDeleted }) => (isDeleted ? [did] : [])));
  return { added: news.filter(({ did }) => !deleted.has(did)).length, deleted };
}

type AddedMessages = ReadonlyMap<Did, ReadonlySet<MessageId>>;

const withoutAdded = (conversations: Conversations, added: AddedMessages): Conversations =>
  [...added].reduce(
    (all, [did, ids]) => updateMessages(all, did, (messages) => messages.filter(({ id }) => !ids.has(id))),
    conversations,
  );

/** Separates the messages that the user has deleted on this device from those to restore. */
async function splitDeleted({ store, services }: RestoreApp, conversations: Conversations) {
  const kept: Record<Did, Conversations[Did]> = {};
  const deleted: Record<Did, Conversations[Did]> = {};
  const isDeleted = services.historyStore.findDeleted();
  const isGone = await services.historyStore.findGone();
  for (const [did, messages] of Object.entries(conversations)) {
    await letDraw();
    const here = new Set(messagesOf(store.get().conversations, did).map(({ id }) => id));
    // Keep expired messages while the app does not know the right time for sure. They are deleted later, like all others.
    const lasting = sharedClock.isSure() ? dropExpiredMessages(messages, sharedClock.now()) : messages;
    // Leave out messages that their sender has unsent since the backup.
    const all = lasting.filter((message) => !isGone(did, message));
    kept[did] = all.filter(({ id }) => !isDeleted(did, id));
    // Do not ask the user whether to restore notices that the app itself had written, such as "missed call".
    const gone = all.filter(({ id, isSystem }) => isDeleted(did, id) && !here.has(id) && !isSystem);
    if (gone.length) deleted[did] = gone;
  }
  return { kept, deleted };
}

/** Asks whether to restore messages that were deleted on this device, because a chat may have been cleared by mistake. */
async function addDeleted(app: RestoreApp, deleted: Conversations): Promise<number> {
  const { overlays, stateSaver } = app.services;
  const n = countMessages(deleted);
  if (!n) return 0;
  const checkAccount = whileSignedIn(app);
  await loadTexts();
  const areWanted = await overlays.confirm({
    title: translate('backup.deletedTitle', { n }),
    text: translate('backup.deletedText'),
    confirmLabel: translate('backup.deletedBack'),
    cancelLabel: translate('backup.deletedStay'),
  });
  if (!areWanted) return 0;
  checkAccount();
  for (const [did, messages] of Object.entries(deleted))
    stateSaver.forgiveDeleted(
      did,
      messages.map(({ id }) => id),
    );
  return addMessages(app, deleted);
}

/** Splits the conversations into batches, because adding all of them in one step would block the page. */
function* inBatches(conversations: Conversations): Generator<[Did, Conversations[Did]][]> {
  let threads: [Did, Conversations[Did]][] = [];
  let count = 0;
  for (const thread of Object.entries(conversations)) {
    threads.push(thread);
    count += thread[1].length;
    if (count < MIN_MESSAGES_PER_BATCH_OF_RESTORED_CHATS) continue;
    yield threads;
    threads = [];
    count = 0;
  }
  yield threads;
}

async function addMessages({ store, services }: RestoreApp, conversations: Conversations, drafts: Drafts = {}) {
  const { historyStore, stateSaver } = services;
  const isRunning = store.get().storedStateLoaded;
  const added = new Map<Did, ReadonlySet<MessageId>>();
  const place = (all: Conversations, [did, messages]: [Did, Conversations[Did]]) => {
    const next = placeMessages(all, did, messages);
    const before = new Set(messagesOf(all, did).map(({ id }) => id));
    added.set(did, new Set(messagesOf(next, did).flatMap(({ id }) => (before.has(id) ? [] : [id]))));
    return next;
  };

  if (isRunning) {
    const checkAccount = whileSignedIn({ services });
    store.set('drafts', (now) => ({ ...drafts, ...now }));
    try {
      for (const threads of inBatches(conversations)) {
        checkAccount();
        store.set('conversations', (all) => threads.reduce(place, all));
        await stateSaver.saveOrFail();
      }
    } catch (error) {
      // The restore has failed, so remove its messages again. If they have filled the disk, new messages could not be stored.
      store.set('conversations', (all) => withoutAdded(all, added));
      await stateSaver.save();
      throw error;
    }
  } else {
    let stored = await historyStore.loadConversations();
    for (const thread of Object.entries(conversations)) {
      await letDraw();
      stored = place(stored, thread);
    }
    await historyStore.saveConversations(stored);
    await historyStore.saveDrafts({ ...drafts, ...(await historyStore.loadDrafts()) });
    // Clear the history store's cache, so that the restored messages are read from the disk when the account opens.
    historyStore.forget();
  }
  return [...added.values()].reduce((sum, ids) => sum + ids.size, 0);
}

/** Leaves out drafts of chats in which the user has written since the backup, because they may have been sent. */
function unsentDrafts({ store }: RestoreApp, { drafts, conversations }: RestoredHistory): Drafts {
  const isOver = (did: Did) => {
    const newest = conversations[did]?.at(-1)?.id ?? 0;
    const here = messagesOf(store.get().conversations, did);
    return here.some(({ id, isSelf, isSystem }) => isSelf && !isSystem && id > newest);
  };
  return Object.fromEntries(Object.entries(drafts).filter(([key]) => !isOver(didOfDraft(key))));
}

/** Adds the groups of restored chats. They are shown as they were in the backup until the app has read the groups' logs. */
function beginGroups({ store, services: { groupLogs } }: RestoreApp, groups: RestoredHistory['groups']) {
  const { contacts, groups: known } = store.get();
  for (const { did, name, memberDids, avatarRef, isGroup } of contacts) {
    if (!isGroup || !isGroupDid(did) || findGroup(known, did)) continue;
    const record = groups.find(({ id }) => sameDid(id, did));
    groupLogs.begin(did, { name, members: memberDids, avatarRef, ...record });
    if (record?.inviteLink) void groupLogs.learn(did, { inviteLink: record.inviteLink });
  }
}

/** Estimates how much storage a restore needs: only messages that are missing on this device take any. */
async function sizeOfMissing({ store }: RestoreApp, conversations: Conversations): Promise<number> {
  let size = 0;
  for (const [did, messages] of Object.entries(conversations)) {
    await letDraw();
    const here = new Set(messagesOf(store.get().conversations, did).map(({ id }) => id));
    size += sizeOfChats({ [did]: messages.filter(({ id }) => !here.has(id)) });
  }
  return size;
}

/**
 * Restores a chat history. If it has just arrived together with its account, the free storage was already checked, and is not checked
 * again.
 */
export async function applyRestoredHistory(app: RestoreApp, history: RestoredHistory): Promise<Added> {
  const { accountVault } = app.services;
  if (!app.store.get().storedStateLoaded) return addHistory(app, history);
  const checkAccount = whileSignedIn(app);
  const size = await sizeOfMissing(app, history.conversations);
  if (size && !(await StorageQuota.hasRoomFor(size))) throw new ErrorForUser('common.storageFull');
  checkAccount();
  if (!size) return addHistory(app, history);
  const isKnownToLack = accountVault.lacksHistory();
  accountVault.awaitHistory();
  try {
    return await addHistory(app, history);
  } catch (error) {
    // The user sees now that the restore has failed, so the app need not say at its next start that messages are missing.
    if (!isKnownToLack) accountVault.settleHistory();
    throw error;
  }
}

async function addHistory(app: RestoreApp, history: RestoredHistory): Promise<Added> {
  const { storedStateLoaded: isRunning, myIdentity } = app.store.get();
  const checkAccount = isRunning ? whileSignedIn(app) : () => {};
  // Right after restoring a backup, the user needs no reminder to make one.
  snoozeBackupReminder();
  // In the archive of a friend's account, the user is a contact. Leave that contact out.
  const me = (isRunning && myIdentity?.did) || '';
  const others = history.contacts.filter(({ did }) => !sameDid(did, me));
  const { [normalizeDid(me)]: _, ...conversations } = history.conversations;
  const { added: contacts, deleted: gone } = await addPeople(app, others);
  const threads = Object.entries(conversations).filter(([did]) => !gone.has(did));
  const { kept, deleted } = await splitDeleted(app, Object.fromEntries(threads));
  checkAccount();
  let messages = await addMessages(app, kept, unsentDrafts(app, history));
  // The data of features, such as the profile's cover photo, is restored only from a backup of the same account.
  const isOwn = !me || !history.did || sameDid(history.did, me);
  /** The error of a feature that could not restore its data. It is thrown at the end, after everything else was restored. */
  let problem: unknown;
  for (const [name, carried] of Object.entries(app.services.features.backups))
    try {
      if (isOwn && name in history.features) carried.takeIn(history.features[name], me || history.did);
    } catch (error) {
      problem = error;
    }
  if (isRunning) {
    // The restore counts as complete from here on, even if the page closes while the user is asked about deleted messages.
    app.services.accountVault.settleHistory(messages > 0);
    messages += await addDeleted(app, deleted);
  }
  if (app.store.get().storedStateLoaded) {
    beginGroups(app, history.groups);
    if (messages) forgetHandledResets();
    if (messages || contacts) void renewSessions(app, others);
    // If the backup has a group but no contact for it, the user had deleted its chat. Leave out such groups.
  } else
    await app.services.groupLogs.storeFromOtherDevice(history.groups.filter(({ id }) => id && findContact(others, id)));
  if (problem) throw problem;
  return { messages, contacts };
}

async function loadTexts() {
  const { backupTexts } = await import('./texts');
  addTexts({ backup: backupTexts });
}

/** Begins new encrypted sessions with restored friends, because they may still encrypt for the former phone. */
async function renewSessions({ store, services }: RestoreApp, restored: readonly Contact[]) {
  const dids = toDidSet(restored.map(({ did }) => did));
  const friends = store.get().contacts.filter(({ did, unconfirmed }) => !unconfirmed && dids.has(normalizeDid(did)));
  if (!friends.length || !(await services.sessionRecovery.resetAllPeerSessions(friends))) return;
  await loadTexts();
  services.toast(translate('backup.restoreSessionReset'));
}
