/**
 * Whatever shows a picture or plays a sound asks here: avatars, bubbles, the gallery. Each file has one running load and one
 * address, however many places show it, and the address goes soon after the last of them.
 */
import { useCallback, useSyncExternalStore } from 'react';
import { useServices } from '../foundation/app';
import type { MediaDescriptor } from '../foundation/records';
import { type AnyMedia, mediaKind, type PendingMediaDescriptor } from '../protocol/media';

export type MediaView =
  | { status: 'waiting' }
  | { status: 'ready'; url: string }
  /** Large, or this device is nearly full: fetched when the user asks for it. */
  | { status: 'onRequest'; load(): void }
  /** Neither a picture nor a sound, or none that is safe to show. */
  | { status: 'file' }
  /** Tried again by itself with the next connection. */
  | { status: 'failed'; error: unknown; load(): void };

export type LoadedMedia = Blob | 'onRequest' | 'file';

type Entry = {
  /** As it can be loaded now: an own file lies elsewhere once the gateway has it. */
  media: AnyMedia;
  readonly keys: string[];
  readonly viewers: Set<() => void>;
  view: MediaView;
  isLoading: boolean;
  /** The user asked for it, however large it is. */
  isWanted: boolean;
  forget?: ReturnType<typeof setTimeout>;
};

const MOST_AT_ONCE = 4;
/** Whoever goes back and forth between two chats sees the pictures at once. */
const KEPT_MS = 10_000;
const WAITING: MediaView = { status: 'waiting' };
const FILE: MediaView = { status: 'file' };

const keyOf = (media: AnyMedia) =>
  media.type === 'media_v1' ? `${media.cid} ${media.key} ${media.iv}` : `waiting ${media.id}`;

type Deps = {
  /** Fails when there is no connection, for example. */
  load(media: AnyMedia, isWanted: boolean): Promise<LoadedMedia>;
};

export function createShownMedia({ load }: Deps) {
  const entries = new Map<string, Entry>();
  /** The last one comes first: below the others in a thread, and what the reader came upon last. */
  let queue: Entry[] = [];
  let running = 0;

  function show(entry: Entry, view: MediaView) {
    entry.view = view;
    for (const tell of [...entry.viewers]) tell();
  }

  async function run(entry: Entry) {
    running++;
    entry.isLoading = true;
    const { media } = entry;
    try {
      const loaded = await load(media, entry.isWanted);
      if (loaded === 'file') show(entry, FILE);
      else if (loaded === 'onRequest') show(entry, { status: 'onRequest', load: () => want(entry) });
      else if (entries.get(entry.keys[0]!) === entry)
        show(entry, { status: 'ready', url: URL.createObjectURL(loaded) });
    } catch (error) {
      if (entry.media === media) show(entry, { status: 'failed', error, load: () => want(entry) });
      // Moved meanwhile.
      else queue.push(entry);
    } finally {
      entry.isLoading = false;
      running--;
      next();
    }
  }

  function next() {
    while (running < MOST_AT_ONCE && queue.length) void run(queue.pop()!);
  }

  function enqueue(entry: Entry) {
    if (entry.isLoading || queue.includes(entry)) return;
    queue.push(entry);
    // After all rows of this drawing have asked.
    queueMicrotask(next);
  }

  function want(entry: Entry) {
    entry.isWanted = true;
    show(entry, WAITING);
    enqueue(entry);
  }

  function drop(entry: Entry) {
    clearTimeout(entry.forget);
    for (const key of entry.keys) entries.delete(key);
    queue = queue.filter((waiting) => waiting !== entry);
    if (entry.view.status === 'ready') URL.revokeObjectURL(entry.view.url);
  }

  function entryOf(media: AnyMedia): Entry {
    const key = keyOf(media);
    const entry = entries.get(key) ?? {
      media,
      keys: [key],
      viewers: new Set(),
      view: WAITING,
      isLoading: false,
      isWanted: false,
    };
    entries.set(key, entry);
    return entry;
  }

  return {
    viewOf: (media: AnyMedia): MediaView =>
      mediaKind(media) === 'file' ? FILE : (entries.get(keyOf(media))?.view ?? WAITING),

    /** Loads it, and tells whenever its view is another. Returns the undo. */
    watch(media: AnyMedia, tell: () => void): () => void {
      if (mediaKind(media) === 'file') return () => {};
      const entry = entryOf(media);
      clearTimeout(entry.forget);
      // Whoever shows it anew tries again.
      if (!entry.viewers.size && entry.view.status === 'failed') entry.view = WAITING;
      entry.viewers.add(tell);
      if (entry.view === WAITING) enqueue(entry);
      return () => {
        entry.viewers.delete(tell);
        if (entry.viewers.size) return;
        // Not begun, and nobody waits for it any more.
        if (queue.includes(entry)) return drop(entry);
        entry.forget = setTimeout(() => drop(entry), KEPT_MS);
      };
    },

    /** An own file has arrived at the gateway: it keeps the address under which it is shown already. */
    hasArrived(pending: PendingMediaDescriptor, media: MediaDescriptor): void {
      const entry = entries.get(keyOf(pending));
      if (!entry || entries.has(keyOf(media))) return;
      entry.media = media;
      entry.keys.push(keyOf(media));
      entries.set(keyOf(media), entry);
    },

    /** With each new connection: what could not be fetched is fetched again. */
    retryFailed(): void {
      for (const entry of new Set(entries.values())) {
        if (entry.view.status !== 'failed') continue;
        show(entry, WAITING);
        enqueue(entry);
      }
    },

    /** When the account ends. */
    clear(): void {
      for (const entry of new Set(entries.values())) drop(entry);
    },
  };
}

export type ShownMedia = ReturnType<typeof createShownMedia>;

declare module '../foundation/app' {
  interface Services {
    shownMedia: ShownMedia;
  }
}

/** Call it where the file is about to be seen: that loads it. */
export function useMedia(media: AnyMedia | null | undefined): MediaView {
  const { shownMedia } = useServices();
  const key = media && keyOf(media);
  // The key stands for the file, which may be a new object with the same content.
  const watch = useCallback(
    (tell: () => void) => (media ? shownMedia.watch(media, tell) : () => {}),
    [shownMedia, key],
  );
  return useSyncExternalStore(watch, () => (media ? shownMedia.viewOf(media) : WAITING));
}

/** The `src` of an Avatar: null until the photo is there. */
export function useAvatarPhoto(photo: MediaDescriptor | null | undefined): string | null {
  const view = useMedia(photo);
  return view.status === 'ready' ? view.url : null;
}
