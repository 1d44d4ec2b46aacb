import { ImagePlus, X } from 'lucide-react';
import { useEffect, useState } from 'react';
import { chooseFiles, PICTURE_FILES } from '../../foundation/chooseFile';
import { useT } from '../../foundation/LocaleProvider';
import { Button, FullScreenLayer, TextArea, useCloseLayer } from '../../ui';
import styles from './MomentComposer.module.css';
import { MomentOptionsPanel } from './MomentOptionsPanel';
import { MOST_PHOTOS, type MomentDraftForm } from './useMomentDraft';

const MOST_CHARACTERS = 2_000;

type Props = { form: MomentDraftForm; onClose(): void };

/** A few words and photos, for exactly the people whom the user means. Until a post is out, nothing leads away from here. */
export function MomentComposer({ form, onClose }: Props) {
  const t = useT();
  return (
    <FullScreenLayer label={t('moments.newMoment')} onClose={form.isPublishing ? undefined : onClose}>
      <Form form={form} onPublished={onClose} />
    </FullScreenLayer>
  );
}

function Form({ form, onPublished }: Pick<Props, 'form'> & { onPublished(): void }) {
  const t = useT();
  const close = useCloseLayer();
  const { draft, change, isPublishing, error, publish } = form;
  const isReady = draft.text.trim() !== '' || draft.photos.length > 0;

  return (
    <>
      <header className={styles.header}>
        <Button small disabled={isPublishing} onClick={close}>
          {t('moments.cancel')}
        </Button>
        <h1>{t('moments.post')}</h1>
        <Button
          small
          variant="primary"
          disabled={!isReady}
          busy={isPublishing && t('moments.publishing')}
          onClick={() => void publish().then((isOut) => isOut && onPublished())}
        >
          {t('moments.publish')}
        </Button>
      </header>
      <div className={styles.page} inert={isPublishing}>
        <TextArea
          label={t('moments.placeholder')}
          hideLabel
          placeholder={t('moments.placeholder')}
          value={draft.text}
          onChange={(text) => change({ text })}
          minRows={4}
          maxRows={12}
          maxLength={MOST_CHARACTERS}
          autoFocus
        />
        <Photos form={form} />
        {error && (
          <p role="alert" className={styles.error}>
            {error}
          </p>
        )}
        <MomentOptionsPanel draft={draft} change={change} />
      </div>
    </>
  );
}

function Photos({ form: { draft, addPhotos, removePhoto } }: Pick<Props, 'form'>) {
  const t = useT();
  const count = draft.photos.length;
  return (
    <div className={styles.photos}>
      {draft.photos.map((photo) => (
        <div key={photo.id} className={styles.photo}>
          <Preview file={photo.file} />
          <button
            type="button"
            aria-label={`${t('moments.removePhoto')}: ${photo.file.name}`}
            onClick={() => removePhoto(photo)}
          >
            <X size={16} />
          </button>
        </div>
      ))}
      {count < MOST_PHOTOS && (
        <button
          type="button"
          className={styles.add}
          aria-label={`${t('moments.addPhotos')}, ${count}/${MOST_PHOTOS}`}
          onClick={() => void chooseFiles(PICTURE_FILES).then(addPhotos)}
        >
          <ImagePlus size={26} />
          {count}/{MOST_PHOTOS}
        </button>
      )}
    </div>
  );
}

function Preview({ file }: { file: File }) {
  const [url, setUrl] = useState<string>();
  const [isShown, setShown] = useState(true);
  useEffect(() => {
    const url = URL.createObjectURL(file);
    setUrl(url);
    return () => URL.revokeObjectURL(url);
  }, [file]);
  // Not every browser can show what every phone takes.
  return url && isShown && <img src={url} alt={file.name} onError={() => setShown(false)} />;
}
