/**
 * What was begun and not posted outlives the feed and the page. The words are stored with each key, which local storage does at once;
 * the photos whenever others are chosen.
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
  /** One list: who may see it, or who may not. */
  selectedDids: readonly Did[];
  reminderDids: readonly Did[];
};

const WORDS_KEY = 'halvex_moments_draft_v1';
const PHOTOS_KEY = 'halvex_moments_draft_photos_v1';
const MOST_DIDS = 5_000;

type Words = Omit<Draft, 'photos'>;

const readDids = (value: unknown): readonly Did[] => readList(value, MOST_DIDS, readDid) ?? [];

export function loadWords(): Words {
  const fields = readFields(readLocalJson(WORDS_KEY));
  return {
    text: readText(fields?.text) ?? '',
    location: readText(fields?.location) ?? '',
    visibility: readOneOf(fields?.visibility, ['all', 'private', 'include', 'exclude']) ?? 'all',
    selectedDids: readDids(fields?.selectedDids),
    reminderDids: readDids(fields?.reminderDids),
  };
}

/** Who may see the last post says nothing about one that nobody has begun. */
export function keepWords({ photos, ...words }: Draft): void {
  if (words.text || photos.length) writeLocalJson(WORDS_KEY, words);
  else removeLocal(WORDS_KEY);
}

export const loadPhotos = (): Promise<readonly File[]> =>
  kv.get(PHOTOS_KEY).then(
    (files) => (Array.isArray(files) ? files.filter((file) => file instanceof File) : []),
    () => [],
  );

/** Where there is no room for them, they last as long as the feed is open. */
export function keepPhotos(files: readonly File[]): void {
  const isKept = files.length ? kv.put(PHOTOS_KEY, files) : kv.delete(PHOTOS_KEY);
  isKept.catch(() => undefined);
}

export function forgetDraft(): void {
  removeLocal(WORDS_KEY);
  keepPhotos([]);
}
