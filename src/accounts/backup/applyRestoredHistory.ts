/**
 * The one way back in, for files, the cloud, archives and other devices alike. It adds what this device lacks, and leaves alone
 * what is here: newer messages, edits, friends made since. Whoever and whatever was deleted here stays away.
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
import { forgetFormerResets } from '../../messaging/receiving/formerResets';
import { countMessages } from '../../messaging/stored/backupStore';
import { type Drafts, didOfDraft } from '../../messaging/stored/drafts';
import { sizeOfChats } from '../../vault/installAccount';
import { PEOPLE_DUE_KEY } from '../../vault/signIn';
import { letDraw } from './letDraw';
import { noteBackup } from './noteBackup';
import { whileSignedIn } from './whileSignedIn';

/** As many as take some 50 ms. */
const MESSAGES_AT_ONCE = 3_000;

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
/** What was not here before. */
export type Added = { messages: number; contacts: number };

/** A friend of the backup often writes to the new phone before it is restored, and stands there as a stranger. */
const isNews = (here: readonly Contact[], contact: Contact) => {
  const known = findContact(here, contact.did);
  return !known || Boolean(known.unconfirmed && !contact.unconfirmed);
};

/** Only whom this device lacks. Answers how many that were, and whom the user has deleted. */
export async function addPeople(app: RestoreApp, contacts: readonly Contact[]) {
  const { contactStore, stateSaver } = app.services;
  const isRunning = app.store.get().storedStateLoaded;
  if (isRunning) await stateSaver.saveOrFail();
  const here = await contactStore.loadContacts();
  if (app.store.get().storedStateLoaded !== isRunning) throw new Error('The account has left meanwhile');
  const news = contacts.filter((contact) => isNews(here, contact));
  if (news.length) {
    // The gateway's copy may know better by now: it is asked before anything is uploaded. Without a time of their own, these
    // friends give way to whatever it says of them.
    writeLocal(PEOPLE_DUE_KEY, '1');
    const port = createAccountPort(app);
    await port.restorePeople({ ...port.readPeople(null), contacts: news });
  }
  const known = (await contactStore.loadKnown())?.contacts ?? [];
  const deleted = new Set(known.flatMap(({ did, isDeleted }) => (isDeleted ? [did] : [])));
  return { added: news.filter(({ did }) => !deleted.has(did)).length, deleted };
}

type AddedRows = ReadonlyMap<Did, ReadonlySet<MessageId>>;

const withoutAdded = (conversations: Conversations, added: AddedRows): Conversations =>
  [...added].reduce(
    (all, [did, ids]) => updateMessages(all, did, (messages) => messages.filter(({ id }) => !ids.has(id))),
    conversations,
  );

/** Apart from all others what the user has deleted since. */
async function split({ store, services }: RestoreApp, conversations: Conversations) {
  const kept: Record<Did, Conversations[Did]> = {};
  const deleted: Record<Did, Conversations[Did]> = {};
  const isDeleted = services.historyStore.findDeleted();
  const isGone = await services.historyStore.findGone();
  for (const [did, messages] of Object.entries(conversations)) {
    await letDraw();
    const here = new Set(messagesOf(store.get().conversations, did).map(({ id }) => id));
    // Where nobody is sure of the time, they are set aside like all others.
    const lasting = sharedClock.isSure() ? dropExpiredMessages(messages, sharedClock.now()) : messages;
    // Its writer has unsent it since.
    const all = lasting.filter((message) => !isGone(did, message));
    kept[did] = all.filter(({ id }) => !isDeleted(did, id));
    // Nobody misses what the app itself said.
    const gone = all.filter(({ id, isSystem }) => isDeleted(did, id) && !here.has(id) && !isSystem);
    if (gone.length) deleted[did] = gone;
  }
  return { kept, deleted };
}

/** Somebody may have cleared a chat by mistake. */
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

/** Some threads at a time, and stored before the next ones come: all at once, they would halt the page. */
function* someAtATime(conversations: Conversations): Generator<[Did, Conversations[Did]][]> {
  let threads: [Did, Conversations[Did]][] = [];
  let count = 0;
  for (const thread of Object.entries(conversations)) {
    threads.push(thread);
    count += thread[1].length;
    if (count < MESSAGES_AT_ONCE) continue;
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
      for (const threads of someAtATime(conversations)) {
        checkAccount();
        store.set('conversations', (all) => threads.reduce(place, all));
        await stateSaver.saveOrFail();
      }
    } catch (error) {
      // What has no room here would keep everything that comes later from being stored.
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
    // The session that begins next reads everything anew.
    historyStore.forget();
  }
  return [...added.values()].reduce((sum, ids) => sum + ids.size, 0);
}

/** What was begun in a chat where the user has written since may long have been sent. */
function openDrafts({ store }: RestoreApp, { drafts, conversations }: RestoredHistory): Drafts {
  const isOver = (did: Did) => {
    const newest = conversations[did]?.at(-1)?.id ?? 0;
    const here = messagesOf(store.get().conversations, did);
    return here.some(({ id, isSelf, isSystem }) => isSelf && !isSystem && id > newest);
  };
  return Object.fromEntries(Object.entries(drafts).filter(([key]) => !isOver(didOfDraft(key))));
}

/** Their logs say what they are now; until these are read they are shown as they were. */
function beginGroups({ store, services: { groupLogs } }: RestoreApp, groups: RestoredHistory['groups']) {
  const { contacts, groups: known } = store.get();
  for (const { did, name, memberDids, avatarRef, isGroup } of contacts) {
    if (!isGroup || !isGroupDid(did) || findGroup(known, did)) continue;
    const record = groups.find(({ id }) => sameDid(id, did));
    groupLogs.begin(did, { name, members: memberDids, avatarRef, ...record });
    if (record?.inviteLink) void groupLogs.learn(did, { inviteLink: record.inviteLink });
  }
}

/** How much room the messages take that are not here yet. */
async function sizeOfNews({ store }: RestoreApp, conversations: Conversations): Promise<number> {
  let size = 0;
  for (const [did, messages] of Object.entries(conversations)) {
    await letDraw();
    const here = new Set(messagesOf(store.get().conversations, did).map(({ id }) => id));
    size += sizeOfChats({ [did]: messages.filter(({ id }) => !here.has(id)) });
  }
  return size;
}

/** Works while a session runs, and before the first one of an account that has just arrived, which has looked for room. */
export async function applyRestoredHistory(app: RestoreApp, history: RestoredHistory): Promise<Added> {
  const { accountVault } = app.services;
  if (!app.store.get().storedStateLoaded) return addHistory(app, history);
  const checkAccount = whileSignedIn(app);
  const size = await sizeOfNews(app, history.conversations);
  if (size && !(await StorageQuota.hasRoomFor(size))) throw new ErrorForUser('common.storageFull');
  checkAccount();
  if (!size) return addHistory(app, history);
  const isKnownToLack = accountVault.lacksHistory();
  accountVault.awaitHistory();
  try {
    return await addHistory(app, history);
  } catch (error) {
    // The user hears of it now.
    if (!isKnownToLack) accountVault.settleHistory();
    throw error;
  }
}

async function addHistory(app: RestoreApp, history: RestoredHistory): Promise<Added> {
  const { storedStateLoaded: isRunning, myIdentity } = app.store.get();
  const checkAccount = isRunning ? whileSignedIn(app) : () => {};
  // Whoever has just read a backup needs no word on making one.
  noteBackup();
  // The archive of a friend's account has the user among its people.
  const me = (isRunning && myIdentity?.did) || '';
  const others = history.contacts.filter(({ did }) => !sameDid(did, me));
  const { [normalizeDid(me)]: _, ...conversations } = history.conversations;
  const { added: contacts, deleted: gone } = await addPeople(app, others);
  const threads = Object.entries(conversations).filter(([did]) => !gone.has(did));
  const { kept, deleted } = await split(app, Object.fromEntries(threads));
  checkAccount();
  let messages = await addMessages(app, kept, openDrafts(app, history));
  // Whose album and cover these are, an archive of another account has no say.
  const isOwn = !me || !history.did || sameDid(history.did, me);
  /** Why not all of them came. Everything else arrives all the same. */
  let problem: unknown;
  for (const [name, carried] of Object.entries(app.services.features.backups))
    try {
      if (isOwn && name in history.features) carried.takeIn(history.features[name], me || history.did);
    } catch (error) {
      problem = error;
    }
  if (isRunning) {
    // Nothing is missing while the user thinks about the next question.
    app.services.accountVault.settleHistory(messages > 0);
    messages += await addDeleted(app, deleted);
  }
  if (app.store.get().storedStateLoaded) {
    beginGroups(app, history.groups);
    if (messages) forgetFormerResets();
    if (messages || contacts) void renewSessions(app, others);
    // The mark of a deleted chat comes with the account's copy, which this device may have yet to fetch.
  } else await app.services.groupLogs.arrive(history.groups.filter(({ id }) => id && findContact(others, id)));
  if (problem) throw problem;
  return { messages, contacts };
}

async function loadTexts() {
  const { backupTexts } = await import('./texts');
  addTexts({ backup: backupTexts });
}

/** Friends may still write to the phone that is gone. */
async function renewSessions({ store, services }: RestoreApp, restored: readonly Contact[]) {
  const dids = toDidSet(restored.map(({ did }) => did));
  const friends = store.get().contacts.filter(({ did, unconfirmed }) => !unconfirmed && dids.has(normalizeDid(did)));
  if (!friends.length || !(await services.sessionRecovery.resetAllPeerSessions(friends))) return;
  await loadTexts();
  services.toast(translate('backup.restoreSessionReset'));
}
