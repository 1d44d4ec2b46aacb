/** Shows one picture on the full screen. */
import { Check, Download, RotateCw, Scan, X } from 'lucide-react';
import { type PointerEvent, type ReactNode, useCallback, useEffect, useReducer, useRef, useState } from 'react';
import { Haptics } from '../../device/haptics';
import { useServices } from '../../foundation/app';
import { errorMessageFor } from '../../foundation/errorMessageFor';
import { useT } from '../../foundation/LocaleProvider';
import type { ChatMessage, Did } from '../../foundation/records';
import { saveFile } from '../../foundation/saveFile';
import type { AnyMedia } from '../../protocol/media';
import { Button, FullScreenLayer, IconButton, Spinner, useBriefly, useCloseLayer, useMedia } from '../../ui';
import { useStillThere } from '../useStillThere';
import styles from './PictureViewer.module.css';
import {
  backdropFade,
  emptyViewer,
  isTurned,
  isZoomed,
  KEYBOARD_ZOOM_STEP,
  type Point,
  type ViewerEvent,
  viewerGesture,
} from './viewerGesture';

/** For this long after the picture has opened, no tap closes it, because the tap may be the second half of a double tap. */
const IGNORE_TAPS_AFTER_OPENING_PICTURE_MS = 450;
const SHOW_PICTURE_SAVED_CHECKMARK_MS = 2_000;
const PICTURE_VIEWER_BACKDROP_OPACITY = 0.96;

/** An attachment, the message that contains it, and the conversation of that message. */
export type MediaOfMessage = { did: Did; message: ChatMessage; media: AnyMedia };

export function PictureViewer({ did, message, media, onClose }: MediaOfMessage & { onClose(): void }) {
  const t = useT();
  const [isThere] = useStillThere(did, [message], onClose);
  if (!isThere) return null;
  return (
    <FullScreenLayer label={media.name || t('common.preview')} stage clear onClose={onClose}>
      <Viewer media={media} />
    </FullScreenLayer>
  );
}

function Viewer({ media }: { media: AnyMedia }) {
  const t = useT();
  const view = useMedia(media);
  const { state, send, room } = useGestures();
  const { scale, rotation, position, isAnimated, touch } = state;
  const name = media.name || t('common.preview');
  // In the chat, large pictures are only loaded after a tap. The user has opened this picture, so load it now.
  useEffect(() => {
    if (view.status === 'onRequest') view.load();
  }, [view]);

  return (
    <div
      className={styles.viewer}
      style={{ backgroundColor: `rgb(0 0 0 / ${PICTURE_VIEWER_BACKDROP_OPACITY * backdropFade(state)})` }}
    >
      <div
        ref={room.ref}
        className={styles.room}
        data-zoomed={scale > 1 || undefined}
        data-held={touch !== null || undefined}
        {...room.handlers}
      >
        {view.status === 'ready' && (
          <img
            src={view.url}
            alt={name}
            draggable={false}
            data-glides={isAnimated || undefined}
            style={{ transform: `translate(${position.x}px, ${position.y}px) scale(${scale}) rotate(${rotation}deg)` }}
          />
        )}
        {(view.status === 'waiting' || view.status === 'onRequest') && <Spinner size={32} label={t('media.loading')} />}
      </div>
      {view.status === 'failed' && (
        <Problem text={errorMessageFor(view.error, 'media.loadFail')}>
          <Button onClick={view.load}>{t('common.retry')}</Button>
        </Problem>
      )}
      {view.status === 'file' && <Problem text={t('media.loadFail')} />}
      <Toolbar media={media} url={view.status === 'ready' ? view.url : null} send={send}>
        {(isZoomed(state) || isTurned(state)) && (
          <IconButton label={t('media.resetZoom')} variant="filled" onClick={() => send({ type: 'reset' })}>
            <Scan size={20} />
          </IconButton>
        )}
      </Toolbar>
      {(scale !== 1 || isTurned(state)) && (
        <p className={styles.badge}>
          {Math.round(scale * 100)}%{isTurned(state) && ` · ${rotation % 360}°`}
        </p>
      )}
    </div>
  );
}

const Problem = ({ text, children }: { text: string; children?: ReactNode }) => (
  <div className={styles.problem} role="alert">
    <p>{text}</p>
    {children}
  </div>
);

type ToolbarProps = { media: AnyMedia; url: string | null; send(event: ViewerEvent): void; children: ReactNode };

function Toolbar({ media, url, send, children }: ToolbarProps) {
  const t = useT();
  const { toast } = useServices();
  const close = useCloseLayer();
  const [isSaved, setSaved] = useBriefly<true>(SHOW_PICTURE_SAVED_CHECKMARK_MS);

  async function save() {
    if (!url) return;
    Haptics.light();
    // The picture is already loaded, and `url` refers to it in memory. So saving it needs no connection.
    const blob = await (await fetch(url)).blob();
    const name = media.name || `Halvex_${Date.now()}.${/png|webp/.exec(blob.type)?.[0] ?? 'jpg'}`;
    try {
      if (await saveFile(name, blob.type, blob)) setSaved(true);
    } catch (error) {
      toast(errorMessageFor(error, 'media.notSaved'));
    }
  }

  return (
    <div className={styles.tools}>
      {/* Buttons that are only sometimes shown come first, so that the other buttons keep their places. */}
      {children}
      {url && (
        <IconButton
          label={t('media.rotate')}
          variant="filled"
          onClick={() => {
            Haptics.light();
            send({ type: 'rotate' });
          }}
        >
          <RotateCw size={20} />
        </IconButton>
      )}
      {url && (
        <IconButton label={t('media.save')} variant="filled" onClick={() => void save()}>
          {isSaved ? <Check size={20} className={styles.done} /> : <Download size={20} />}
        </IconButton>
      )}
      <IconButton label={t('common.close')} variant="filled" onClick={close}>
        <X size={22} />
      </IconButton>
      <p className={styles.saved} role="status">
        {isSaved && t('media.savedToAlbum')}
      </p>
    </div>
  );
}

/** Passes all touches, mouse movements, wheel turns and keys to the reducer `viewerGesture`, and closes the viewer when it says so. */
function useGestures() {
  const close = useCloseLayer();
  const latest = useRef(emptyViewer);
  const [, draw] = useReducer((count: number) => count + 1, 0);
  const [openedAt] = useState(() => performance.now());
  const ref = useRef<HTMLDivElement>(null);
  const pointers = useRef(new Map<number, Point>());
  const isOnBackdrop = useRef(false);

  const send = useCallback(
    (event: ViewerEvent) => {
      const step = viewerGesture(latest.current, event);
      latest.current = step.state;
      draw();
      if (step.closes && performance.now() - openedAt > IGNORE_TAPS_AFTER_OPENING_PICTURE_MS) close();
    },
    [close, openedAt],
  );

  useEffect(() => {
    function onKeyDown({ key, ctrlKey, metaKey, altKey }: KeyboardEvent) {
      if (ctrlKey || metaKey || altKey) return;
      if (key === 'q') close();
      else if (key === 'r' || key === 'R') send({ type: 'rotate' });
      else if (key === '+' || key === '=') send({ type: 'zoom', by: KEYBOARD_ZOOM_STEP });
      else if (key === '-' || key === '_') send({ type: 'zoom', by: -KEYBOARD_ZOOM_STEP });
      else if (key === '0') send({ type: 'reset' });
    }
    // Without `preventDefault`, the mouse wheel could also zoom the page. React's own `onWheel` is passive, so it could not prevent that.
    function onWheel(event: WheelEvent) {
      event.preventDefault();
      send({ type: 'wheel', deltaY: event.deltaY });
    }
    const room = ref.current;
    addEventListener('keydown', onKeyDown);
    room?.addEventListener('wheel', onWheel, { passive: false });
    return () => {
      removeEventListener('keydown', onKeyDown);
      room?.removeEventListener('wheel', onWheel);
    };
  }, [send, close]);

  const points = () => [...pointers.current.values()];
  function release(event: PointerEvent) {
    if (!pointers.current.delete(event.pointerId)) return;
    send({ type: 'end', at: event.timeStamp, onBackdrop: isOnBackdrop.current && event.type === 'pointerup' });
  }

  const handlers = {
    onPointerDown(event: PointerEvent<HTMLElement>) {
      if (event.button !== 0) return;
      const { width, height, left, top } = event.currentTarget.getBoundingClientRect();
      event.currentTarget.setPointerCapture(event.pointerId);
      pointers.current.set(event.pointerId, { x: event.clientX - left, y: event.clientY - top });
      isOnBackdrop.current = event.target === event.currentTarget && pointers.current.size === 1;
      send({ type: 'start', points: points(), at: event.timeStamp, room: { width, height } });
    },
    onPointerMove(event: PointerEvent<HTMLElement>) {
      if (!pointers.current.has(event.pointerId)) return;
      const { left, top } = event.currentTarget.getBoundingClientRect();
      pointers.current.set(event.pointerId, { x: event.clientX - left, y: event.clientY - top });
      // With a finger, the user can pull the picture down to close it. With the mouse they cannot, so a mouse only moves an enlarged
      // picture.
      if (event.pointerType !== 'mouse' || isZoomed(latest.current)) send({ type: 'move', points: points() });
    },
    onPointerUp: release,
    onPointerCancel: release,
    onContextMenu: (event: { preventDefault(): void }) => event.preventDefault(),
  };
  return { state: latest.current, send, room: { ref, handlers } };
}
