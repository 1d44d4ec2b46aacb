import { useState } from 'react';
import { Haptics } from '../../device/haptics';
import { useServices } from '../../foundation/app';
import { errorMessageFor } from '../../foundation/errorMessageFor';
import type { AnyMedia } from '../../protocol/media';

/** The state of a button that saves an attachment on the device. `problem` says why that failed. */
export function useSaveMedia(media: AnyMedia) {
  const { mediaFiles } = useServices();
  const [isSaving, setSaving] = useState(false);
  const [problem, setProblem] = useState<string | null>(null);

  async function save() {
    if (isSaving) return;
    Haptics.light();
    setProblem(null);
    setSaving(true);
    try {
      await mediaFiles.save(media);
    } catch (error) {
      setProblem(errorMessageFor(error, 'media.loadFail'));
    }
    setSaving(false);
  }

  return { isSaving, problem, save: () => void save() };
}
