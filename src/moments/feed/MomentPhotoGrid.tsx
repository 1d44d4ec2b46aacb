import type { CSSProperties } from 'react';
import { useT } from '../../foundation/LocaleProvider';
import type { MediaDescriptor } from '../../foundation/records';
import { useMedia } from '../../ui';
import styles from './MomentPhotoGrid.module.css';

type GridProps = { images: readonly MediaDescriptor[]; onOpenImage(index: number): void };

/** A single photo keeps its proportions, four photos form a square, and all others form rows of three. */
export function MomentPhotoGrid({ images, onOpenImage }: GridProps) {
  if (!images.length) return null;
  return (
    <div className={styles.grid} data-count={images.length === 1 || images.length === 4 ? images.length : 'many'}>
      {images.map((image, index) => (
        <MomentPhotoTile key={`${image.cid} ${index}`} mediaRef={image} onOpen={() => onOpenImage(index)} />
      ))}
    </div>
  );
}

function MomentPhotoTile({ mediaRef, onOpen }: { mediaRef: MediaDescriptor; onOpen(): void }) {
  const t = useT();
  const view = useMedia(mediaRef);
  const { w, h } = mediaRef;
  function press() {
    if (view.status === 'ready') onOpen();
    else if (view.status === 'failed' || view.status === 'onRequest') view.load();
  }
  return (
    <button
      type="button"
      className={styles.tile}
      // Reserves the space of the photo before it is loaded, so that the posts below do not move.
      style={w && h ? ({ '--shape': `${w} / ${h}`, '--width': w / h } as CSSProperties) : undefined}
      aria-label={mediaRef.name || t('moments.photo')}
      onClick={press}
    >
      {view.status === 'ready' ? (
        <img src={view.url} alt="" decoding="async" draggable={false} />
      ) : (
        <span aria-hidden="true">{view.status === 'waiting' ? '…' : '📷'}</span>
      )}
    </button>
  );
}
