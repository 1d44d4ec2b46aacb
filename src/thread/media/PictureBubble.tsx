import { Download, ImageOff } from 'lucide-react';
import type { CSSProperties, SyntheticEvent } from 'react';
import { Haptics } from '../../device/haptics';
import { useStore } from '../../foundation/app';
import { errorMessageFor } from '../../foundation/errorMessageFor';
import { useT } from '../../foundation/LocaleProvider';
import type { ChatMessage, Did } from '../../foundation/records';
import { openSheet } from '../../foundation/sheets';
import type { AnyMedia } from '../../protocol/media';
import { type MediaView, Spinner } from '../../ui';
import type { BubbleProps } from './FileCard';
import styles from './PictureBubble.module.css';

const MIN_WIDTH_RESERVED_FOR_PICTURE_IN_CHAT_PX = 120;
const MAX_PICTURE_WIDTH_IN_CHAT_PX = 240;
const MAX_PICTURE_HEIGHT_IN_CHAT_PX = 320;
/**
 * Limits for the shape of a picture in the chat: its width divided by its height. A wider or higher picture is cropped, but the picture
 * viewer shows all of it.
 */
const MIN_PICTURE_ASPECT_RATIO_IN_CHAT = 0.4;
const MAX_PICTURE_ASPECT_RATIO_IN_CHAT = 2.6;

/**
 * The size of the space that is reserved for a picture before it has loaded. Without this, the messages would move when the picture
 * appears.
 */
function placeFor({ w, h }: AnyMedia): CSSProperties {
  if (!w || !h) return { width: MAX_PICTURE_WIDTH_IN_CHAT_PX, minHeight: 120 };
  const aspectRatio = Math.min(MAX_PICTURE_ASPECT_RATIO_IN_CHAT, Math.max(MIN_PICTURE_ASPECT_RATIO_IN_CHAT, w / h));
  const width = Math.min(MAX_PICTURE_WIDTH_IN_CHAT_PX, Math.max(MIN_WIDTH_RESERVED_FOR_PICTURE_IN_CHAT_PX, w));
  return { width: Math.min(width, MAX_PICTURE_HEIGHT_IN_CHAT_PX * aspectRatio), aspectRatio };
}

/**
 * Marks a picture that is much smaller than the space reserved for it. The styles do not enlarge such a picture, because it would be
 * blurred.
 */
function markSmall({ currentTarget: image }: SyntheticEvent<HTMLImageElement>) {
  image.toggleAttribute('data-small', 2 * image.naturalWidth < image.clientWidth);
}

type Props = BubbleProps & { did: Did; message: ChatMessage; view: MediaView; onForeign(): void };

export function PictureBubble({ did, message, media, note, view, onForeign }: Props) {
  const t = useT();
  const store = useStore();
  const name = media.name || t('media.image');
  const style = placeFor(media);

  function open() {
    Haptics.light();
    openSheet(store, 'picture', { did, message, media });
  }

  if (view.status === 'waiting' || view.status === 'file')
    return (
      <span className={styles.picture} style={style}>
        <Spinner label={t('media.loading')} />
        {note && <span className={styles.note}>{note}</span>}
      </span>
    );
  const isReady = view.status === 'ready';
  return (
    <button type="button" className={styles.picture} style={style} tabIndex={-1} onClick={isReady ? open : view.load}>
      {isReady ? (
        <img src={view.url} alt={name} decoding="async" draggable={false} onLoad={markSmall} onError={onForeign} />
      ) : (
        <span className={styles.away}>
          {view.status === 'failed' ? <ImageOff size={24} /> : <Download size={24} />}
          {view.status === 'failed' && <span role="alert">{errorMessageFor(view.error, 'media.loadFail')}</span>}
          <span>{t('media.tapLoad', { name })}</span>
        </span>
      )}
      {note && <span className={styles.note}>{note}</span>}
    </button>
  );
}
