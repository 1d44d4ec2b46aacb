/**
 * Stores the state soon after each change, because a page that is closing has no time for that. Tabs tell each other what they have stored,
 * so that all show the same.
 */
import { createTabChannel } from '../../device/tabChannel';
import type { AppState, Store } from '../../foundation/app';
import { normalizeDid } from '../../foundation/did';
import { createQueue } from '../../foundation/queues';
import type { Conversations, Did, MessageId } from '../../foundation/records';
import { onWindowEvent } from '../../foundation/windowEvents';
import { changeRows, type RowChange } from '../changeRows';
import { messagesOf, updateMessages } from '../conversations';
import { stillStored, withOverdue } from '../overdue';
import { whenLoaded } from '../whenLoaded';
import { joinContacts } from './contactStore';
import { keepComposer } from './drafts';
import type { HistoryStore } from './historyStore';
import { joinConversations } from './storedConversations';
import { applyOwnChanges } from './storedRecords';

/** The shortest time between the beginnings of two saves of the app's state. */
const MIN_APP_STATE_SAVE_INTERVAL_MS = 400;
/**
 * After a slow save, the next one waits for as long as the slow one took, but not longer than this. If a save took even longer, the device
 * may have slept meanwhile.
 */
const MAX_PAUSE_AFTER_SLOW_APP_STATE_SAVE_MS = 2_000;
const APP_STATE_SAVE_RETRY_DELAY_MS = 5_000;
const SAVED_APP_STATE_TAB_CHANNEL = 'halvex-stored-state-v1';

/**
 * A message to the user's other tabs: which conversations and lists this tab has written, and which messages it has deleted, restored or
 * changed.
 */
type Written = {
  threads?: Did[];
  contacts?: true;
  drafts?: true;
  verified?: true;
  deleted?: Deleted;
  wanted?: Deleted;
  changed?: readonly RowChange[];
};
type Deleted = { did: Did; ids: readonly MessageId[] };

const SAVED_APP_STATE_FIELDS = ['conversations', 'contacts', 'drafts'] as const;
type Kept = Pick<AppState, (typeof SAVED_APP_STATE_FIELDS)[number]>;

type Deps = {
  store: Store;
  historyStore: Pick<
    HistoryStore,
    | 'saveConversations'
    | 'saveContacts'
    | 'saveDrafts'
    | 'flush'
    | 'onThreadsWritten'
    | 'loadVerified'
    | 'deleteForGood'
    | 'forgiveDeleted'
  >;
};

export function createStateSaver({ store, historyStore }: Deps) {
  const next = createQueue();
  const { conversations, contacts, drafts } = store.get();
  const saved: Kept = { conversations, contacts, drafts };
  /** The content of the composer when the state was last saved. */
  let { composer } = store.get();
  const staleThreads = new Set<Did>();
  let staleContacts = false;
  let staleDrafts = false;
  let waiting: (() => void)[] = [];
  /**
   * Functions that store a signal about a change that the app already shows, such as an edit. Before each save, the app runs those that
   * have failed or not run yet.
   */
  const first = new Set<() => Promise<unknown>>();
  let timer: ReturnType<typeof setTimeout> | undefined;
  let nextPassAt = Number.NEGATIVE_INFINITY;
  /** `isPassing`: a save is running. `isDue`: something changed meanwhile, so another save follows after a pause. */
  let [isPassing, isDue] = [false, false];
  /** The error of the last save; undefined if it succeeded. */
  let problem: unknown;
  const { post: tell, join } = createTabChannel<Written>(SAVED_APP_STATE_TAB_CHANNEL);

  function schedule() {
    clearTimeout(timer);
    // Save at once, because timers are late in hidden pages, which may also be closed at any moment.
    if (globalThis.document?.hidden) return void save();
    isDue = isPassing;
    if (!isPassing) timer = setTimeout(save, nextPassAt - performance.now());
  }

  async function saveContacts() {
    const { contacts } = store.get();
    if (contacts === saved.contacts && !staleContacts) return;
    staleContacts = false;
    const joined = await historyStore.saveContacts(contacts);
    saved.contacts = joined;
    store.set('contacts', (now) => (now === contacts ? joined : joinContacts(contacts, joined, now)));
  }

  async function saveConversations() {
    const { conversations, overdue } = store.get();
    if (conversations === saved.conversations && !staleThreads.size) return;
    const whole = withOverdue(conversations, overdue);
    const alsoRead = [...staleThreads];
    staleThreads.clear();
    const joined = await historyStore.saveConversations(whole, alsoRead).catch((error) => {
      for (const did of alsoRead) staleThreads.add(did);
      throw error;
    });
    store.set('overdue', (now) => stillStored(now, joined));
    store.set('conversations', (now) => {
      const next = joinConversations(whole, joined, now);
      if (now === conversations) saved.conversations = next;
      return next;
    });
  }

  async function saveDrafts() {
    const { drafts } = store.get();
    const isChanged = drafts !== saved.drafts;
    if (!isChanged && !staleDrafts) return;
    staleDrafts = false;
    const joined = await historyStore.saveDrafts(drafts);
    saved.drafts = joined;
    store.set('drafts', (now) => (now === drafts ? joined : applyOwnChanges(drafts, now, joined)));
    if (isChanged) tell({ drafts: true });
  }

  async function pass() {
    clearTimeout(timer);
    const beganAt = performance.now();
    nextPassAt = beganAt + MIN_APP_STATE_SAVE_INTERVAL_MS;
    if (!store.get().storedStateLoaded) return;
    composer = store.get().composer;
    keepComposer(store);
    const stored = waiting;
    waiting = [];
    // If the disk has no space for one of these signals, save the messages and contacts all the same. Some of them may have been deleted,
    // which frees space.
    for (const write of first) await write().catch(() => undefined);
    [isPassing, isDue] = [true, false];
    try {
      await Promise.all([saveConversations(), saveContacts(), saveDrafts()]);
      // Make sure that messages are on the disk before they are confirmed, because the gateway then deletes its copy.
      if (stored.length) await historyStore.flush();
      problem = undefined;
      for (const then of stored) then();
    } catch (error) {
      console.error('[StateSaver] not saved, trying again', error);
      problem = error;
      waiting = [...stored, ...waiting];
      timer = setTimeout(save, APP_STATE_SAVE_RETRY_DELAY_MS);
    }
    // Pause as long as the save took, so that the page stays responsive in a long conversation.
    const endedAt = performance.now();
    nextPassAt = Math.max(nextPassAt, endedAt + Math.min(endedAt - beganAt, MAX_PAUSE_AFTER_SLOW_APP_STATE_SAVE_MS));
    isPassing = false;
    if (isDue) schedule();
  }

  let queued: Promise<void> | null = null;
  /** Resolves when the present state is stored, or could not be stored. */
  function save(): Promise<void> {
    queued ??= next(() => {
      queued = null;
      return pass();
    });
    return queued;
  }

  /** Immediately deletes messages from the state and the storage, because the page may close. */
  function remove({ did, ids }: Deleted): Promise<void> {
    const gone = new Set(ids);
    const messages = messagesOf(store.get().conversations, did);
    const stays = messages.filter(({ id }) => !gone.has(id));
    historyStore.deleteForGood(did, ids, stays);
    const left = (all: Conversations) =>
      updateMessages(all, did, (messages) =>
        messages.some(({ id }) => gone.has(id)) ? messages.filter(({ id }) => !gone.has(id)) : messages,
      );
    store.set('overdue', left);
    store.set('conversations', left);
    staleThreads.add(normalizeDid(did));
    return save();
  }

  const change = (changes: readonly RowChange[]) => store.set('conversations', (all) => changeRows(all, changes));

  return {
    save,

    /** Saves the state, and throws if something could not be stored. Use it before telling the user that something is stored. */
    async saveOrFail(): Promise<void> {
      await save();
      if (problem) throw problem;
    },

    /**
     * Waits until this tab has loaded what all tabs have stored. Call this before you delete something as unused, because a new or frozen
     * tab may lack messages. Returns false if the user has signed out meanwhile.
     */
    async caughtUp(): Promise<boolean> {
      await whenLoaded(store);
      await save();
      return store.get().storedStateLoaded;
    },

    /** Loads the contacts and the given conversations again, because another tab or other code may have stored changes. */
    reread(threads: readonly Did[] = []): Promise<void> {
      staleContacts = true;
      for (const did of threads) staleThreads.add(normalizeDid(did));
      return save();
    },

    /** Loads everything that other tabs have stored. */
    async rereadAll(): Promise<void> {
      staleDrafts = true;
      await this.reread();
      const { contacts, conversations } = store.get();
      await this.reread([...contacts.map(({ did }) => did), ...Object.keys(conversations)]);
    },

    /** Deletes messages in all tabs, so that none of them stores its copy again. */
    deleteMessages(did: Did, ids: readonly MessageId[]): Promise<void> {
      tell({ deleted: { did, ids } });
      return remove({ did, ids });
    },

    /** Allows deleted messages to come back from a backup, in all tabs. */
    forgiveDeleted(did: Did, ids: readonly MessageId[]): void {
      tell({ wanted: { did, ids } });
      historyStore.forgiveDeleted(did, ids);
    },

    /**
     * Immediately changes messages of the user in all tabs. If the other tabs only found the changes in the stored copy, they could not
     * tell that these are newer than their own version.
     */
    changeMessages(changes: readonly RowChange[]): void {
      tell({ changed: changes });
      change(changes);
    },

    /**
     * Stores the signal about a change that the app already shows, such as an edit. If this fails, it is tried again before each save, so
     * that the change is never stored without its signal.
     */
    storeFirst<T>(write: () => Promise<T>): Promise<T> {
      let writing: Promise<T> | undefined;
      const once = () => {
        writing ??= write().then(
          (written) => {
            first.delete(once);
            return written;
          },
          (error) => {
            writing = undefined;
            throw error;
          },
        );
        return writing;
      };
      first.add(once);
      return once();
    },

    /** Calls `then` after the present state is stored. Only then may a received message be confirmed to the gateway. */
    onSaved(then: () => void): void {
      waiting.push(then);
      schedule();
    },

    /** Begins to save changes automatically. Returns a function that saves once more and then stops this. */
    start(): () => void {
      const leave = join((data) => {
        if (data.deleted) void remove(data.deleted);
        if (data.wanted) historyStore.forgiveDeleted(data.wanted.did, data.wanted.ids);
        if (data.changed) change(data.changed);
        for (const did of data.threads ?? []) staleThreads.add(did);
        staleContacts ||= data.contacts === true;
        staleDrafts ||= data.drafts === true;
        schedule();
        if (data.verified) void historyStore.loadVerified().then((verified) => store.set('verifiedPeers', verified));
      });
      const whenHidden = () => void (document.hidden && save());
      const whenClosed = () => void save();
      document.addEventListener('visibilitychange', whenHidden);
      // `beforeunload` comes early enough: this page can still save while the browser loads the next one.
      window.addEventListener('beforeunload', whenClosed);
      window.addEventListener('pagehide', whenClosed);
      const undo = [
        historyStore.onThreadsWritten((threads) => tell({ threads: Object.keys(threads) })),
        onWindowEvent('halvex:contacts:saved', () => tell({ contacts: true })),
        onWindowEvent('halvex:verified:saved', () => tell({ verified: true })),
        store.subscribe(() => {
          const now = store.get();
          // After the user has signed out, drop the signals that are not stored yet. Otherwise they would be stored for the next account.
          if (!now.storedStateLoaded) first.clear();
          const isChanged =
            now.composer !== composer || SAVED_APP_STATE_FIELDS.some((name) => now[name] !== saved[name]);
          if (now.storedStateLoaded && (isChanged || waiting.length)) schedule();
        }),
      ];
      return () => {
        document.removeEventListener('visibilitychange', whenHidden);
        window.removeEventListener('beforeunload', whenClosed);
        window.removeEventListener('pagehide', whenClosed);
        void save().finally(() => {
          clearTimeout(timer);
          for (const stop of undo) stop();
          leave();
        });
      };
    },
  };
}

export type StateSaver = ReturnType<typeof createStateSaver>;

declare module '../../foundation/app' {
  interface Services {
    stateSaver: StateSaver;
  }
}
