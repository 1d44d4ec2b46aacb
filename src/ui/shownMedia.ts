/**
 * Loads pictures and sounds for all components that show or play them. Even if several components use the same file, it is loaded only once
 * and has one object URL. Shortly after the last of these components has closed, the URL is revoked.
 */
import { useCallback, useSyncExternalStore } from 'react';
import { useServices } from '../foundation/app';
import type { MediaDescriptor } from '../foundation/records';
import { type AnyMedia, mediaKind, type PendingMediaDescriptor } from '../protocol/media';

export type MediaView =
  | { status: 'waiting' }
  | { status: 'ready'; url: string }
  /** The file is not loaded until the user asks for it, because it is large, or because this device is nearly full. */
  | { status: 'onRequest'; load(): void }
  /** The attachment is only shown as a file with its name, because it is neither a picture nor a sound, or would not be safe to show. */
  | { status: 'file' }
  /** The file could not be loaded. The app tries again after its next login at the gateway. */
  | { status: 'failed'; error: unknown; load(): void };

export type LoadedMedia = Blob | 'onRequest' | 'file';

type Entry = {
  /**
   * Says where the content of the file is. While the user is sending a file, this is on the device. After the upload, it is at the gateway.
   */
  media: AnyMedia;
  readonly keys: string[];
  readonly viewers: Set<() => void>;
  view: MediaView;
  isLoading: boolean;
  /** Whether the user has asked for this file. It is then loaded even if it is large. */
  isWanted: boolean;
  forget?: ReturnType<typeof setTimeout>;
};

const MAX_PARALLEL_MEDIA_LOADS = 4;
/**
 * After the last component that shows a file has closed, the file stays in memory for this long. So it does not have to be loaded again if
 * the user returns to the chat.
 */
const KEEP_UNUSED_MEDIA_IN_MEMORY_MS = 10_000;
const WAITING_VIEW: MediaView = { status: 'waiting' };
const FILE_VIEW: MediaView = { status: 'file' };

const keyOf = (media: AnyMedia) =>
  media.type === 'media_v1' ? `${media.cid} ${media.key} ${media.iv}` : `waiting ${media.id}`;

type Deps = {
  /** Loads the content of a file. Fails, for example, if there is no connection. */
  load(media: AnyMedia, isWanted: boolean): Promise<LoadedMedia>;
};

export function createShownMedia({ load }: Deps) {
  const entries = new Map<string, Entry>();
  /**
   * Files that are waiting to be loaded. The last one in this list is loaded first, because it is the newest in the chat, or the user has
   * just scrolled to it.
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
      // The upload of this file was completed while the file was being loaded from the device. So load it again, from the gateway.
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
    // Several components may ask for files in the same render. Wait for all of them, so that the newest file is loaded first.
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

    /**
     * Loads a file for a component, and calls `tell` whenever the state of the file changes. Returns a function to call when the component
     * no longer needs the file.
     */
    watch(media: AnyMedia, tell: () => void): () => void {
      if (mediaKind(media) === 'file') return () => {};
      const entry = entryOf(media);
      clearTimeout(entry.forget);
      // The file could not be loaded earlier. Now that a component shows it again, make another attempt.
      if (!entry.viewers.size && entry.view.status === 'failed') entry.view = WAITING_VIEW;
      entry.viewers.add(tell);
      if (entry.view === WAITING_VIEW) enqueue(entry);
      return () => {
        entry.viewers.delete(tell);
        if (entry.viewers.size) return;
        // No component needs this file any more, and it is still waiting to be loaded. So do not load it.
        if (queue.includes(entry)) return drop(entry);
        entry.forget = setTimeout(() => drop(entry), KEEP_UNUSED_MEDIA_IN_MEMORY_MS);
      };
    },

    /** Called when a file that the user sends has been uploaded. If the file is already shown, it keeps its object URL. */
    hasArrived(pending: PendingMediaDescriptor, media: MediaDescriptor): void {
      const entry = entries.get(keyOf(pending));
      if (!entry || entries.has(keyOf(media))) return;
      entry.media = media;
      entry.keys.push(keyOf(media));
      entries.set(keyOf(media), entry);
    },

    /** Called after each login at the gateway: tries again to load the files that could not be loaded. */
    retryFailed(): void {
      for (const entry of new Set(entries.values())) {
        if (entry.view.status !== 'failed') continue;
        show(entry, WAITING_VIEW);
        enqueue(entry);
      }
    },

    /** Removes all files from memory. Called when the account is removed from this device. */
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

/**
 * Loads a picture or sound and returns its state. Only call this in components that are visible or about to be, because it starts the
 * download.
 */
export function useMedia(media: AnyMedia | null | undefined): MediaView {
  const { shownMedia } = useServices();
  const key = media && keyOf(media);
  // `media` may be a new object for the same file after each render. So this effect depends on `key`, which stays the same.
  const watch = useCallback(
    (tell: () => void) => (media ? shownMedia.watch(media, tell) : () => {}),
    [shownMedia, key],
  );
  return useSyncExternalStore(watch, () => (media ? shownMedia.viewOf(media) : WAITING_VIEW));
}

/** The address of a contact's profile picture, for an `Avatar`. Null until the picture is loaded. */
export function useAvatarPhoto(photo: MediaDescriptor | null | undefined): string | null {
  const view = useMedia(photo);
  return view.status === 'ready' ? view.url : null;
}
