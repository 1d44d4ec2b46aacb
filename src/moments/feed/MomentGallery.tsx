import { ChevronLeft, ChevronRight, X } from 'lucide-react';
import { useEffect, useEffectEvent, useState } from 'react';
import { useT } from '../../foundation/LocaleProvider';
import type { MediaDescriptor } from '../../foundation/records';
import { FullScreenLayer, IconButton, useCloseLayer, useMedia } from '../../ui';
import styles from './MomentGallery.module.css';

type Props = { images: readonly MediaDescriptor[]; initialIndex: number };

/** Shows the photos of one post on the full screen, one at a time. */
export function MomentGallery({ onClose, ...photos }: Props & { onClose(): void }) {
  const t = useT();
  return (
    <FullScreenLayer label={t('moments.gallery')} stage onClose={onClose}>
      <Photos {...photos} />
    </FullScreenLayer>
  );
}

function Photos({ images, initialIndex }: Props) {
  const t = useT();
  const close = useCloseLayer();
  const last = images.length - 1;
  const [index, setIndex] = useState(Math.min(Math.max(0, initialIndex), last));
  const photo = images[index];
  const view = useMedia(photo);
  /** The previous photo stays visible until the next one is loaded. */
  const [shown, setShown] = useState<string | null>(null);
  const url = view.status === 'ready' ? view.url : shown;
  if (view.status === 'ready' && shown !== view.url) setShown(view.url);

  const step = (by: number) => setIndex((old) => Math.min(Math.max(0, old + by), last));
  const onKeyDown = useEffectEvent(({ key }: KeyboardEvent) => {
    if (key === 'ArrowLeft') step(-1);
    if (key === 'ArrowRight') step(1);
  });
  useEffect(() => {
    const listener = (event: KeyboardEvent) => onKeyDown(event);
    // Listens in the capture phase, because the full-screen layer does not pass on arrow keys.
    addEventListener('keydown', listener, true);
    return () => removeEventListener('keydown', listener, true);
  }, []);
  // In the feed, some photos are only loaded when the user taps them. The gallery loads them immediately.
  useEffect(() => {
    if (view.status === 'onRequest') view.load();
  }, [view]);

  return (
    <div className={styles.gallery}>
      <header className={styles.header}>
        <span aria-live="polite">
          {index + 1} / {images.length}
        </span>
        <IconButton label={t('common.close')} variant="filled" onClick={close}>
          <X size={22} />
        </IconButton>
      </header>
      {/* biome-ignore lint/a11y/useKeyWithClickEvents lint/a11y/noStaticElementInteractions: the keyboard has the button above, and Escape */}
      <div className={styles.stage} onClick={close}>
        {url ? (
          <img src={url} alt={photo?.name || t('moments.photo')} draggable={false} />
        ) : (
          t(view.status === 'failed' ? 'media.loadFail' : 'moments.loadingPhoto')
        )}
      </div>
      {last > 0 && (
        <>
          <IconButton
            label={t('moments.previous')}
            variant="filled"
            className={styles.previous}
            disabled={index === 0}
            onClick={() => step(-1)}
          >
            <ChevronLeft size={26} />
          </IconButton>
          <IconButton
            label={t('moments.next')}
            variant="filled"
            className={styles.next}
            disabled={index === last}
            onClick={() => step(1)}
          >
            <ChevronRight size={26} />
          </IconButton>
        </>
      )}
    </div>
  );
}
