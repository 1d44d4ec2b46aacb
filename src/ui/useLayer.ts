import { createContext, useContext, useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react';
import type { LayerLevel, OpenLayer } from './layers';
import { useOverlayContext } from './useOverlayContext';

/** The part of Base UI's change details that layers need. */
type ChangeDetails = { reason: string; cancel(): void; allowPropagation(): void };

export const CloseLayerContext = createContext<() => void>(() => {});

/** Serves a button inside a layer: leaves it with its motion, and then calls its `onClose`. */
export const useCloseLayer = (): (() => void) => useContext(CloseLayerContext);

/**
 * The life of one layer, the same for dialogs, sheets and full-screen layers: it is open as long as it is mounted,
 * takes its place in the stack, and gives the focus back where it was. When the user dismisses it, it moves out
 * first, and then `onClose` is called. Without `onClose` it cannot be dismissed.
 */
export function useLayer(level: LayerLevel, onClose: (() => void) | undefined) {
  const { layers, container, locked } = useOverlayContext();
  // It is mounted closed and opens at once, since only a change has a motion.
  const [phase, setPhase] = useState<'coming' | 'open' | 'leaving'>('coming');
  const [zIndex, setZIndex] = useState(0);
  const place = useRef<OpenLayer>(undefined);
  const focusBefore = useRef<Element>(null);
  const [isUnder, setUnder] = useState(false);
  const popup = useRef<HTMLDivElement>(null);
  const leaving = phase === 'leaving';
  const isInSight = useRef(false);
  const hasEnded = useRef(false);

  function end() {
    if (hasEnded.current) return;
    hasEnded.current = true;
    onClose?.();
  }
  function leave() {
    if (!onClose) return;
    if (isInSight.current) setPhase('leaving');
    else end();
  }
  const close = useEffectEvent(leave);
  const hide = useEffectEvent(() => {
    isInSight.current = false;
    if (leaving) end();
  });
  // The user may be led elsewhere while it is closed, before or after. What is out of sight has no motion that could end.
  useEffect(() => {
    isInSight.current = true;
    return () => hide();
  }, []);

  useLayoutEffect(() => {
    if (leaving) return;
    // Later it may be in this layer itself.
    if (!place.current) focusBefore.current = document.activeElement;
    const before = focusBefore.current;
    const layer = layers.open(level, close, place.current);
    place.current = layer;
    setZIndex(layer.zIndex);
    setPhase('open');
    const look = () => setUnder(layer.isUnderReturned());
    look();
    const stop = layers.subscribe(look);
    return () => {
      stop();
      layer.leave();
      if (popup.current) leftFrom.set(popup.current, before);
      queueMicrotask(() => returnFocus(before, popup.current));
    };
  }, [layers, level, leaving]);

  return {
    close: leave,
    popup: { ref: popup, finalFocus: false } as const,
    root: {
      open: phase === 'open',
      // Under the lock a modal layer would hide the lock from screen readers, and below one that was there before, that one.
      modal: !locked && !isUnder,
      onOpenChange(open: boolean, details: ChangeDetails) {
        if (open) return;
        // Escape belongs to the stack, which knows the topmost layer; focus may leave for a layer above.
        if (details.reason === 'escape-key' || details.reason === 'focus-out' || details.reason === 'close-watcher') {
          details.cancel();
          details.allowPropagation();
        } else if (onClose && !locked) setPhase('leaving');
        // A press in the lock lies beside everything that it covers.
        else details.cancel();
      },
      onOpenChangeComplete(open: boolean) {
        if (!open && leaving) end();
      },
    },
    portal: { container, style: { position: 'relative', zIndex } as const },
  };
}

/** Layers that are gone or on their way out, to where the focus was before them. */
const leftFrom = new WeakMap<Element, Element | null>();

/** Out of a layer that was opened from another one, which has gone since, it goes back to where that one was opened. */
function returnFocus(before: Element | null, popup: Element | null) {
  // Not when the focus has moved on by itself, to the thread that a row opened, say.
  const now = document.activeElement;
  if (now && now !== document.body && !popup?.contains(now)) return;
  let target = before;
  for (let layer = layerOf(target); layer && leftFrom.has(layer); layer = layerOf(target))
    target = leftFrom.get(layer)!;
  if (target instanceof HTMLElement && target.isConnected) target.focus({ preventScroll: true });
}

const layerOf = (element: Element | null) => element?.closest('[role=dialog], [role=alertdialog]');
