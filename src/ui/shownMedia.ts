/**
 * Loads pictures and sounds for all components that show or play them. Each file is loaded once and has one object URL, however many
 * components use it. The URL is revoked shortly after the last of them has gone.
 */
import { useCallback, useSyncExternalStore } from 'react';
import { useServices } from '../foundation/app';
import type { MediaDescriptor } from '../foundation/records';
import { type AnyMedia, mediaKind, type PendingMediaDescriptor } from '../protocol/media';

export type MediaView =
  | { status: 'waiting' }
  | { status: 'ready'; url: string }
  /** The file is large, or this device is nearly full, so it is only loaded when the user asks for it. */
  | { status: 'onRequest'; load(): void }
  /** The file is neither a picture nor a sound, or is not safe to show. */
  | { status: 'file' }
  /** The file could not be loaded. This is tried again after the next login. */
  | { status: 'failed'; error: unknown; load(): void };

export type LoadedMedia = Blob | 'onRequest' | 'file';

type Entry = {
  /** The present reference to the file. A file that the user sends gets a new one after its upload. */
  media: AnyMedia;
  readonly keys: string[];
  readonly viewers: Set<() => void>;
  view: MediaView;
  isLoading: boolean;
  /** Whether the user asked for the file, so that its size does not matter. */
  isWanted: boolean;
  forget?: ReturnType<typeof setTimeout>;
};

const MAX_PARALLEL_MEDIA_LOADS = 4;
/** Files stay loaded for this long after they were last shown, so that they appear at once when the user returns to a chat. */
const KEEP_UNUSED_MEDIA_MS = 10_000;
const WAITING_VIEW: MediaView = { status: 'waiting' };
const FILE_VIEW: MediaView = { status: 'file' };

const keyOf = (media: AnyMedia) =>
  media.type === 'media_v1' ? `${media.cid} ${media.key} ${media.iv}` : `waiting ${media.id}`;

type Deps = {
  /** Loads a file. Fails, for example, if there is no connection. */
  load(media: AnyMedia, isWanted: boolean): Promise<LoadedMedia>;
};

export function createShownMedia({ load }: Deps) {
  const entries = new Map<string, Entry>();
  /**
   * Files that wait to be loaded. The last one is loaded first, because it is the newest in a chat or the one that the user has just
   * scrolled to.
   */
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
      if (loaded === 'file') show(entry, FILE_VIEW);
      else if (loaded === 'onRequest') show(entry, { status: 'onRequest', load: () => want(entry) });
      else if (entries.get(entry.keys[0]!) === entry)
        show(entry, { status: 'ready', url: URL.createObjectURL(loaded) });
    } catch (error) {
      if (entry.media === media) show(entry, { status: 'failed', error, load: () => want(entry) });
      // The upload of the file has ended while it was being loaded, so load it again by its new reference.
      else queue.push(entry);
    } finally {
      entry.isLoading = false;
      running--;
      next();
    }
  }

  function next() {
    while (running < MAX_PARALLEL_MEDIA_LOADS && queue.length) void run(queue.pop()!);
  }

  function enqueue(entry: Entry) {
    if (entry.isLoading || queue.includes(entry)) return;
    queue.push(entry);
    // Wait until all components of this render have asked for their files.
    queueMicrotask(next);
  }

  function want(entry: Entry) {
    entry.isWanted = true;
    show(entry, WAITING_VIEW);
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
      view: WAITING_VIEW,
      isLoading: false,
      isWanted: false,
    };
    entries.set(key, entry);
    return entry;
  }

  return {
    viewOf: (media: AnyMedia): MediaView =>
      mediaKind(media) === 'file' ? FILE_VIEW : (entries.get(keyOf(media))?.view ?? WAITING_VIEW),

    /** Loads a file, and calls `tell` whenever its state changes. Returns a function to unsubscribe. */
    watch(media: AnyMedia, tell: () => void): () => void {
      if (mediaKind(media) === 'file') return () => {};
      const entry = entryOf(media);
      clearTimeout(entry.forget);
      // If the file could not be loaded before, try again when another component shows it.
      if (!entry.viewers.size && entry.view.status === 'failed') entry.view = WAITING_VIEW;
      entry.viewers.add(tell);
      if (entry.view === WAITING_VIEW) enqueue(entry);
      return () => {
        entry.viewers.delete(tell);
        if (entry.viewers.size) return;
        // No component needs the file any more, and its loading has not begun.
        if (queue.includes(entry)) return drop(entry);
        entry.forget = setTimeout(() => drop(entry), KEEP_UNUSED_MEDIA_MS);
      };
    },

    /** Called when a file that the user sends has been uploaded. The file keeps the object URL by which it is already shown. */
    hasArrived(pending: PendingMediaDescriptor, media: MediaDescriptor): void {
      const entry = entries.get(keyOf(pending));
      if (!entry || entries.has(keyOf(media))) return;
      entry.media = media;
      entry.keys.push(keyOf(media));
      entries.set(keyOf(media), entry);
    },

    /** Loads all files again that could not be loaded. Called after each login. */
    retryFailed(): void {
      for (const entry of new Set(entries.values())) {
        if (entry.view.status !== 'failed') continue;
        show(entry, WAITING_VIEW);
        enqueue(entry);
      }
    },

    /** Forgets all files. Called when the account is removed from this device. */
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

/** Loads a file and returns its state. Call this only where the file is about to be seen. */
export function useMedia(media: AnyMedia | null | undefined): MediaView {
  const { shownMedia } = useServices();
  const key = media && keyOf(media);
  // Depend on the key, not on `media`, which may be a new object for the same file.
  const watch = useCallback(
    (tell: () => void) => (media ? shownMedia.watch(media, tell) : () => {}),
    [shownMedia, key],
  );
  return useSyncExternalStore(watch, () => (media ? shownMedia.viewOf(media) : WAITING_VIEW));
}

/** The address of a contact's photo for an `Avatar`, or null until it is loaded. */
export function useAvatarPhoto(photo: MediaDescriptor | null | undefined): string | null {
  const view = useMedia(photo);
  return view.status === 'ready' ? view.url : null;
}
