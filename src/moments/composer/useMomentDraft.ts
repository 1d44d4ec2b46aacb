import { useEffect, useRef, useState } from 'react';
import { Haptics } from '../../device/haptics';
import { useServices } from '../../foundation/app';
import { errorMessageFor } from '../../foundation/errorMessageFor';
import type { Did, MediaDescriptor } from '../../foundation/records';
import { isPicture } from '../../messaging/media/fileTypes';
import type { MomentVisibility } from '../../protocol/moments';

export const MOST_PHOTOS = 9;

export type ChosenPhoto = { id: string; file: File; preview: string };

export type Draft = {
  text: string;
  photos: readonly ChosenPhoto[];
  location: string;
  visibility: MomentVisibility;
  /** One list: who may see it, or who may not. */
  selectedDids: readonly Did[];
  reminderDids: readonly Did[];
};

const EMPTY: Draft = { text: '', photos: [], location: '', visibility: 'all', selectedDids: [], reminderDids: [] };

let lastPhoto = 0;

/** What the user is about to post. It outlives the composer for as long as the feed is open. */
export function useMomentDraft() {
  const { momentsActions } = useServices();
  const [draft, setDraft] = useState(EMPTY);
  const [isPublishing, setPublishing] = useState(false);
  const [error, setError] = useState('');
  const change = (fields: Partial<Draft>) => setDraft((old) => ({ ...old, ...fields }));

  const photos = useRef(draft.photos);
  photos.current = draft.photos;
  useEffect(() => () => release(photos.current), []);

  /** True when it is out. */
  async function publish(): Promise<boolean> {
    setPublishing(true);
    setError('');
    Haptics.trigger('medium');
    const images: MediaDescriptor[] = [];
    try {
      for (const { file } of draft.photos) images.push(await momentsActions.addPhoto(file));
      await momentsActions.publish({ ...draft, images });
      release(draft.photos);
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
        .map((file) => ({ id: `photo ${++lastPhoto}`, file, preview: URL.createObjectURL(file) }));
      if (!chosen.length) return;
      Haptics.trigger('light');
      change({ photos: [...draft.photos, ...chosen] });
    },

    removePhoto(photo: ChosenPhoto): void {
      release([photo]);
      change({ photos: draft.photos.filter(({ id }) => id !== photo.id) });
    },
  };
}

export type MomentDraftForm = ReturnType<typeof useMomentDraft>;

function release(photos: readonly ChosenPhoto[]) {
  for (const { preview } of photos) URL.revokeObjectURL(preview);
}
