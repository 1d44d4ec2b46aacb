/**
 * Stores the draft of a post, so that it survives closing the feed or the page. The text is stored with each key press, the photos when
 * they change.
 */
import { kv } from '../../device/kv';
import { readLocalJson, removeLocal, writeLocalJson } from '../../device/localStore';
import { readDid, readFields, readList, readOneOf, readText } from '../../foundation/readers';
import type { Did } from '../../foundation/records';
import type { MomentVisibility } from '../../protocol/moments';

export type ChosenPhoto = { id: string; file: File };

export type Draft = {
  text: string;
  photos: readonly ChosenPhoto[];
  location: string;
  visibility: MomentVisibility;
  /** The friends whom the user selected. Depending on `visibility`, the post is shown only to them, or to everybody but them. */
  selectedDids: readonly Did[];
  reminderDids: readonly Did[];
};

const POST_DRAFT_TEXT_STORAGE_KEY = 'halvex_moments_draft_v1';
const POST_DRAFT_PHOTOS_STORAGE_KEY = 'halvex_moments_draft_photos_v1';
const MAX_FRIENDS_SELECTED_IN_POST_DRAFT = 5_000;

type DraftWithoutPhotos = Omit<Draft, 'photos'>;

const readDids = (value: unknown): readonly Did[] => readList(value, MAX_FRIENDS_SELECTED_IN_POST_DRAFT, readDid) ?? [];

export function loadDraftText(): DraftWithoutPhotos {
  const fields = readFields(readLocalJson(POST_DRAFT_TEXT_STORAGE_KEY));
  return {
    text: readText(fields?.text) ?? '',
    location: readText(fields?.location) ?? '',
    visibility: readOneOf(fields?.visibility, ['all', 'private', 'include', 'exclude']) ?? 'all',
    selectedDids: readDids(fields?.selectedDids),
    reminderDids: readDids(fields?.reminderDids),
  };
}

/** An empty draft is deleted, so that after the feed was closed, the next post does not start with the audience of the last one. */
export function storeDraftText({ photos, ...words }: Draft): void {
  if (words.text || photos.length) writeLocalJson(POST_DRAFT_TEXT_STORAGE_KEY, words);
  else removeLocal(POST_DRAFT_TEXT_STORAGE_KEY);
}

export const loadDraftPhotos = (): Promise<readonly File[]> =>
  kv.get(POST_DRAFT_PHOTOS_STORAGE_KEY).then(
    (files) => (Array.isArray(files) ? files.filter((file) => file instanceof File) : []),
    () => [],
  );

/** Errors are ignored: if the disk is full, the photos of the draft are kept only until the feed is closed. */
export function storeDraftPhotos(files: readonly File[]): void {
  const isKept = files.length ? kv.put(POST_DRAFT_PHOTOS_STORAGE_KEY, files) : kv.delete(POST_DRAFT_PHOTOS_STORAGE_KEY);
  isKept.catch(() => undefined);
}

export function deleteDraft(): void {
  removeLocal(POST_DRAFT_TEXT_STORAGE_KEY);
  storeDraftPhotos([]);
}
