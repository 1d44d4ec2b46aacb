import { useEffect, useLayoutEffect, useState } from 'react';
import { Haptics } from '../../device/haptics';
import { useServices } from '../../foundation/app';
import { errorMessageFor } from '../../foundation/errorMessageFor';
import type { MediaDescriptor } from '../../foundation/records';
import { isPicture } from '../../messaging/media/fileTypes';
import { type ChosenPhoto, type Draft, forgetDraft, keepPhotos, keepWords, loadPhotos, loadWords } from './keptDraft';

export const MOST_PHOTOS = 9;

let lastPhoto = 0;
const asPhoto = (file: File): ChosenPhoto => ({ id: `photo ${++lastPhoto}`, file });

/** What the user is about to post. It is there until it was posted, whatever is closed meanwhile. */
export function useMomentDraft() {
  const { momentsActions } = useServices();
  const [draft, setDraft] = useState<Draft>(() => ({ ...loadWords(), photos: [] }));
  /** Before that, those that were kept would be written over. */
  const [arePhotosThere, setPhotosThere] = useState(false);
  const [isPublishing, setPublishing] = useState(false);
  const [error, setError] = useState('');
  const change = (fields: Partial<Draft>) => setDraft((old) => ({ ...old, ...fields }));

  useEffect(() => {
    if (arePhotosThere) return;
    void loadPhotos().then((files) => {
      setDraft((old) => ({ ...old, photos: [...files.map(asPhoto), ...old.photos].slice(0, MOST_PHOTOS) }));
      setPhotosThere(true);
    });
  }, [arePhotosThere]);
  // Before the next key: the page may end at any moment.
  useLayoutEffect(() => {
    if (arePhotosThere || draft.text) keepWords(draft);
  }, [draft, arePhotosThere]);
  const { photos } = draft;
  useEffect(() => {
    if (arePhotosThere) keepPhotos(photos.map(({ file }) => file));
  }, [photos, arePhotosThere]);

  /** True when it is out. */
  async function publish(): Promise<boolean> {
    setPublishing(true);
    setError('');
    Haptics.trigger('medium');
    const images: MediaDescriptor[] = [];
    try {
      for (const { file } of draft.photos) images.push(await momentsActions.addPhoto(file));
      await momentsActions.publish({ ...draft, images });
      // The feed may have gone by now.
      forgetDraft();
      change({ text: '', photos: [] });
      return true;
    } catch (problem) {
      momentsActions.dropPhotos(images);
      setError(errorMessageFor(problem, 'moments.publishFailed'));
      return false;
    } finally {
      setPublishing(false);
    }
  }

  return {
    draft,
    change,
    isPublishing,
    error,
    publish,

    addPhotos(files: readonly File[]): void {
      const chosen = files
        .slice(0, MOST_PHOTOS - draft.photos.length)
        .filter(isPicture)
        .map(asPhoto);
      if (!chosen.length) return;
      Haptics.trigger('light');
      change({ photos: [...draft.photos, ...chosen] });
    },

    removePhoto(photo: ChosenPhoto): void {
      change({ photos: draft.photos.filter(({ id }) => id !== photo.id) });
    },
  };
}

export type MomentDraftForm = ReturnType<typeof useMomentDraft>;
