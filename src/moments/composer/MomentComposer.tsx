import { ImagePlus, X } from 'lucide-react';
import { useEffect, useState } from 'react';
import { chooseFiles, PICTURE_FILE_TYPES } from '../../foundation/chooseFile';
import { useT } from '../../foundation/LocaleProvider';
import { Button, FullScreenLayer, TextArea, useCloseLayer } from '../../ui';
import styles from './MomentComposer.module.css';
import { MomentOptionsPanel } from './MomentOptionsPanel';
import { MAX_PHOTOS_PER_POST, type MomentDraftForm } from './useMomentDraft';

const MAX_POST_TEXT_CHARS = 2_000;

type Props = { form: MomentDraftForm; onClose(): void };

/** The editor for a new post. It cannot be closed while the post is being published. */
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
          maxLength={MAX_POST_TEXT_CHARS}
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
      {count < MAX_PHOTOS_PER_POST && (
        <button
          type="button"
          className={styles.add}
          aria-label={`${t('moments.addPhotos')}, ${count}/${MAX_PHOTOS_PER_POST}`}
          onClick={() => void chooseFiles(PICTURE_FILE_TYPES).then(addPhotos)}
        >
          <ImagePlus size={26} />
          {count}/{MAX_PHOTOS_PER_POST}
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
  // If the browser cannot show the format of a photo, such as HEIC, the editor has no preview of it. Publishing the post then fails with an
  // error.
  return url && isShown && <img src={url} alt={file.name} onError={() => setShown(false)} />;
}
