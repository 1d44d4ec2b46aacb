/** One picture over the whole window. */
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
  emptyViewer,
  groundLeft,
  isTurned,
  isZoomed,
  KEY_ZOOM,
  type Point,
  type ViewerEvent,
  viewerGesture,
} from './viewerGesture';

/** The second half of a double tap, or a click that came late, closes nothing. */
const DEAF_MS = 450;
const MARK_MS = 2_000;
const GROUND = 0.96;

/** What a message in this conversation shows. */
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
  const { scale, rotation, position, glides, touch } = state;
  const name = media.name || t('common.preview');
  // Opening it asks for it, whatever its size.
  useEffect(() => {
    if (view.status === 'onRequest') view.load();
  }, [view]);

  return (
    <div className={styles.viewer} style={{ backgroundColor: `rgb(0 0 0 / ${GROUND * groundLeft(state)})` }}>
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
            data-glides={glides || undefined}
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
  const [isSaved, setSaved] = useBriefly<true>(MARK_MS);

  async function save() {
    if (!url) return;
    Haptics.light();
    // What is shown can be saved without a connection.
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
      {/* What comes and goes is first, so that the others stay where they are. */}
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

/** Fingers, mouse, wheel and keys, all led through the one reducer. */
function useGestures() {
  const close = useCloseLayer();
  const latest = useRef(emptyViewer);
  const [, draw] = useReducer((count: number) => count + 1, 0);
  const [openedAt] = useState(() => performance.now());
  const ref = useRef<HTMLDivElement>(null);
  const pointers = useRef(new Map<number, Point>());
  const isOnGround = useRef(false);

  const send = useCallback(
    (event: ViewerEvent) => {
      const step = viewerGesture(latest.current, event);
      latest.current = step.state;
      draw();
      if (step.leaves && performance.now() - openedAt > DEAF_MS) close();
    },
    [close, openedAt],
  );

  useEffect(() => {
    function onKeyDown({ key, ctrlKey, metaKey, altKey }: KeyboardEvent) {
      if (ctrlKey || metaKey || altKey) return;
      if (key === 'q') close();
      else if (key === 'r' || key === 'R') send({ type: 'rotate' });
      else if (key === '+' || key === '=') send({ type: 'zoom', by: KEY_ZOOM });
      else if (key === '-' || key === '_') send({ type: 'zoom', by: -KEY_ZOOM });
      else if (key === '0') send({ type: 'reset' });
    }
    // React's own handler could not keep the browser from zooming the page.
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
    send({ type: 'end', at: event.timeStamp, onGround: isOnGround.current && event.type === 'pointerup' });
  }

  const handlers = {
    onPointerDown(event: PointerEvent<HTMLElement>) {
      if (event.button !== 0) return;
      const { width, height, left, top } = event.currentTarget.getBoundingClientRect();
      event.currentTarget.setPointerCapture(event.pointerId);
      pointers.current.set(event.pointerId, { x: event.clientX - left, y: event.clientY - top });
      isOnGround.current = event.target === event.currentTarget && pointers.current.size === 1;
      send({ type: 'start', points: points(), at: event.timeStamp, room: { width, height } });
    },
    onPointerMove(event: PointerEvent<HTMLElement>) {
      if (!pointers.current.has(event.pointerId)) return;
      const { left, top } = event.currentTarget.getBoundingClientRect();
      pointers.current.set(event.pointerId, { x: event.clientX - left, y: event.clientY - top });
      // Only fingers pull a picture away.
      if (event.pointerType !== 'mouse' || isZoomed(latest.current)) send({ type: 'move', points: points() });
    },
    onPointerUp: release,
    onPointerCancel: release,
    onContextMenu: (event: { preventDefault(): void }) => event.preventDefault(),
  };
  return { state: latest.current, send, room: { ref, handlers } };
}
