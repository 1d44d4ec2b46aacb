/*
 * Lets the user replace the feed's cover with a built-in gradient or a photo of their own. Both
 * ways end in `momentsActions.changeCover` and then close the sheet. A gradient is applied at
 * once, but a photo must first pass through `addPhoto`, so only that path has a busy state and an
 * error message.
 */
import { ImageUp } from 'lucide-react';
import { useState } from 'react';
import { useApp, useServices } from '../../foundation/app';
import { chooseFile, PICTURE_FILE_TYPES } from '../../foundation/chooseFile';
import { errorMessageFor } from '../../foundation/errorMessageFor';
import { useT } from '../../foundation/LocaleProvider';
import { isPicture } from '../../messaging/media/fileTypes';
import { BottomSheet, Button, useCloseLayer } from '../../ui';
import { COVER_PICTURE_THEMES, type CoverTheme } from '../momentsState';
import { coverGradient } from './coverThemes';
import styles from './MomentsCoverPicker.module.css';

export function MomentsCoverPicker({ onClose }: { onClose(): void }) {
  const t = useT();
  return (
    <BottomSheet title={t('moments.changeCover')} onClose={onClose}>
      <Covers />
    </BottomSheet>
  );
}

function Covers() {
  const t = useT();
  const close = useCloseLayer();
  const { momentsActions } = useServices();
  // A photo outranks the theme: while `coverMedia` is set, no theme button is marked as pressed,
  // not even the one for `coverTheme`.
  const { coverTheme, coverMedia } = useApp((state) => state.moments.profile);
  const [isBusy, setBusy] = useState(false);
  const [problem, setProblem] = useState('');

  function chooseTheme(theme: CoverTheme) {
    momentsActions.changeCover({ coverTheme: theme });
    close();
  }

  async function choosePhoto() {
    const file = await chooseFile(PICTURE_FILE_TYPES);
    // Without a usable picture the function ends before the busy state is set, and an earlier
    // error message stays.
    if (!file || !isPicture(file)) return;
    setBusy(true);
    setProblem('');
    try {
      // `addPhoto` is awaited before `changeCover` is called, so if it rejects, the cover is
      // unchanged and the sheet stays open with the error.
      momentsActions.changeCover({ coverMedia: await momentsActions.addPhoto(file) });
      close();
    } catch (error) {
      setProblem(errorMessageFor(error, 'moments.coverFailed'));
    } finally {
      setBusy(false);
    }
  }

  return (
    <>
      <div className={styles.themes}>
        {COVER_PICTURE_THEMES.map((theme) => (
          <button
            key={theme}
            type="button"
            className={styles.theme}
            style={{ background: coverGradient(theme) }}
            aria-pressed={!coverMedia && theme === coverTheme}
            onClick={() => chooseTheme(theme)}
          >
            {t(`moments.${theme}`)}
          </button>
        ))}
      </div>
      <Button wide icon={<ImageUp size={20} />} busy={isBusy && t('common.loading')} onClick={() => void choosePhoto()}>
        {t('moments.ownCover')}
      </Button>
      {problem && (
        <p role="alert" className={styles.problem}>
          {problem}
        </p>
      )}
    </>
  );
}
