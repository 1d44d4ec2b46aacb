import { useEffect, useLayoutEffect, useState } from 'react';
import { Haptics } from '../../device/haptics';
import { useServices } from '../../foundation/app';
import { errorMessageFor } from '../../foundation/errorMessageFor';
import type { MediaDescriptor } from '../../foundation/records';
import { isPicture } from '../../messaging/media/fileTypes';
import {
  type ChosenPhoto,
  type Draft,
  deleteDraft,
  loadDraftPhotos,
  loadDraftText,
  storeDraftPhotos,
  storeDraftText,
} from './keptDraft';

export const MAX_PHOTOS_PER_POST = 9;

let lastPhoto = 0;
const asPhoto = (file: File): ChosenPhoto => ({ id: `photo ${++lastPhoto}`, file });

/** The draft of a new post. It is kept until it is published, even if the editor or the page is closed. */
export function useMomentDraft() {
  const { momentsActions } = useServices();
  const [draft, setDraft] = useState<Draft>(() => ({ ...loadDraftText(), photos: [] }));
  /** Whether the stored photos of the draft are loaded. Saving the draft before that would overwrite them. */
  const [arePhotosThere, setPhotosThere] = useState(false);
  const [isPublishing, setPublishing] = useState(false);
  const [error, setError] = useState('');
  const change = (fields: Partial<Draft>) => setDraft((old) => ({ ...old, ...fields }));

  useEffect(() => {
    if (arePhotosThere) return;
    void loadDraftPhotos().then((files) => {
      setDraft((old) => ({ ...old, photos: [...files.map(asPhoto), ...old.photos].slice(0, MAX_PHOTOS_PER_POST) }));
      setPhotosThere(true);
    });
  }, [arePhotosThere]);
  // React runs a layout effect immediately after each key press. So the text is saved even if the page is closed at the next moment.
  useLayoutEffect(() => {
    if (arePhotosThere || draft.text) storeDraftText(draft);
  }, [draft, arePhotosThere]);
  const { photos } = draft;
  useEffect(() => {
    if (arePhotosThere) storeDraftPhotos(photos.map(({ file }) => file));
  }, [photos, arePhotosThere]);

  /** Resolves to true if the post was published. */
  async function publish(): Promise<boolean> {
    setPublishing(true);
    setError('');
    Haptics.trigger('medium');
    const images: MediaDescriptor[] = [];
    try {
      for (const { file } of draft.photos) images.push(await momentsActions.addPhoto(file));
      await momentsActions.publish({ ...draft, images });
      // Publishing clears the draft on the screen. Delete the stored draft here as well, because the feed may have been closed meanwhile.
      deleteDraft();
      // Keep the location, audience and mentions: until the feed is closed, the next post starts with them.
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
        .slice(0, MAX_PHOTOS_PER_POST - draft.photos.length)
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
