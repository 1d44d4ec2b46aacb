/**
 * Keeps what is stored up with the state: a change is written at once, a stream of them a few times a second. A page that is
 * closed has no time left for it. Tabs tell each other what they wrote, so that all show the same.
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

/** From one save to the next. */
const PAUSE_MS = 400;
/** The device may have slept while something was written. */
const LONGEST_PAUSE_MS = 2_000;
const RETRY_DELAY_MS = 5_000;
const CHANNEL_NAME = 'halvex-stored-state-v1';

/** What another tab has just written, deleted, wants back or changed. */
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

const KEPT = ['conversations', 'contacts', 'drafts'] as const;
type Kept = Pick<AppState, (typeof KEPT)[number]>;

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
  /** What stood there at the last save. */
  let { composer } = store.get();
  const staleThreads = new Set<Did>();
  let staleContacts = false;
  let staleDrafts = false;
  let waiting: (() => void)[] = [];
  /** What tells others of something that the state shows, and had no room yet. */
  const first = new Set<() => Promise<unknown>>();
  let timer: ReturnType<typeof setTimeout> | undefined;
  let nextPassAt = Number.NEGATIVE_INFINITY;
  /** What changes meanwhile waits for the pause behind it. */
  let [isPassing, isDue] = [false, false];
  /** Why the last pass could not store everything. */
  let problem: unknown;
  const { post: tell, join } = createTabChannel<Written>(CHANNEL_NAME);

  function schedule() {
    clearTimeout(timer);
    // Timers of hidden pages come late, and the page may be ended meanwhile.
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
    nextPassAt = beganAt + PAUSE_MS;
    if (!store.get().storedStateLoaded) return;
    composer = store.get().composer;
    keepComposer(store);
    const stored = waiting;
    waiting = [];
    // Where there is no room for it, something else may be deleted all the same.
    for (const write of first) await write().catch(() => undefined);
    [isPassing, isDue] = [true, false];
    try {
      await Promise.all([saveConversations(), saveContacts(), saveDrafts()]);
      // The gateway gives up what is reported, and the device may lose its power right then.
      if (stored.length) await historyStore.flush();
      problem = undefined;
      for (const then of stored) then();
    } catch (error) {
      console.error('[StateSaver] not saved, trying again', error);
      problem = error;
      waiting = [...stored, ...waiting];
      timer = setTimeout(save, RETRY_DELAY_MS);
    }
    // Where somebody writes without end into a long conversation, the page has as much time for everything else.
    const endedAt = performance.now();
    nextPassAt = Math.max(nextPassAt, endedAt + Math.min(endedAt - beganAt, LONGEST_PAUSE_MS));
    isPassing = false;
    if (isDue) schedule();
  }

  let queued: Promise<void> | null = null;
  /** Resolves when everything that the state held at the call is stored, or could not be. */
  function save(): Promise<void> {
    queued ??= next(() => {
      queued = null;
      return pass();
    });
    return queued;
  }

  /** At once, here and in what is stored: the page may be closed next. */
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

    /** Whoever is about to say that it is stored calls this: it fails when it is not. */
    async saveOrFail(): Promise<void> {
      await save();
      if (problem) throw problem;
    },

    /**
     * True once the state holds what any tab has stored, and false where the account has left meanwhile. A tab that has just opened, or
     * was frozen, may lack a message: before that, nobody can tell that something is of no more use.
     */
    async caughtUp(): Promise<boolean> {
      await whenLoaded(store);
      await save();
      return store.get().storedStateLoaded;
    },

    /** Shows what was stored beside the state, also in these conversations. */
    reread(threads: readonly Did[] = []): Promise<void> {
      staleContacts = true;
      for (const did of threads) staleThreads.add(normalizeDid(did));
      return save();
    },

    /** The same for everything that any tab has stored. */
    async rereadAll(): Promise<void> {
      staleDrafts = true;
      await this.reread();
      const { contacts, conversations } = store.get();
      await this.reread([...contacts.map(({ did }) => did), ...Object.keys(conversations)]);
    },

    /** Deletes messages from this device, in all tabs: none of them brings back its copy. */
    deleteMessages(did: Did, ids: readonly MessageId[]): Promise<void> {
      tell({ deleted: { did, ids } });
      return remove({ did, ids });
    },

    /** They may come back from a backup: no tab deletes them once more. */
    forgiveDeleted(did: Did, ids: readonly MessageId[]): void {
      tell({ wanted: { did, ids } });
      historyStore.forgiveDeleted(did, ids);
    },

    /** Says of own messages what joining the copies of several tabs would take for older news. */
    changeMessages(changes: readonly RowChange[]): void {
      tell({ changed: changes });
      change(changes);
    },

    /**
     * Stores what tells others of a change that the state shows. Where that fails, it is tried again ahead of each save: if the page ends
     * when there is room once more, the change must not stand here alone.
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

    /** Runs `then` once everything that the state holds now is stored: only then may a delivery be reported as saved. */
    onSaved(then: () => void): void {
      waiting.push(then);
      schedule();
    },

    /** Returns the undo, which leaves nothing unsaved. */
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
      // While the next page is fetched this one still has time.
      window.addEventListener('beforeunload', whenClosed);
      window.addEventListener('pagehide', whenClosed);
      const undo = [
        historyStore.onThreadsWritten((threads) => tell({ threads: Object.keys(threads) })),
        onWindowEvent('halvex:contacts:saved', () => tell({ contacts: true })),
        onWindowEvent('halvex:verified:saved', () => tell({ verified: true })),
        store.subscribe(() => {
          const now = store.get();
          // The account has left: nothing of it may come to the next.
          if (!now.storedStateLoaded) first.clear();
          const isChanged = now.composer !== composer || KEPT.some((name) => now[name] !== saved[name]);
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
