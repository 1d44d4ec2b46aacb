import { createContext, useContext, useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react';
import type { LayerLevel, OpenLayer } from './layers';
import { useOverlayContext } from './useOverlayContext';

/** The part of the arguments of Base UI's `onOpenChange` that layers need. */
type ChangeDetails = { reason: string; cancel(): void; allowPropagation(): void };

export const CloseLayerContext = createContext<() => void>(() => {});

/** Returns a function for buttons inside a layer. It closes the layer with its animation, and calls the layer's `onClose` afterwards. */
export const useCloseLayer = (): (() => void) => useContext(CloseLayerContext);

/**
 * The common behaviour of dialogs, sheets and full-screen layers. A layer is open as long as it is mounted, has its place in the stack of
 * layers, and returns the focus when it closes. When the user dismisses it, its closing animation runs first, and then `onClose` is called.
 * Without `onClose`, it cannot be dismissed.
 */
export function useLayer(level: LayerLevel, onClose: (() => void) | undefined) {
  const { layers, container, locked } = useOverlayContext();
  // A layer is mounted closed and opens at once, because only changes are animated.
  const [phase, setPhase] = useState<'coming' | 'open' | 'leaving'>('coming');
  const [zIndex, setZIndex] = useState(0);
  const place = useRef<OpenLayer>(undefined);
  const focusBefore = useRef<Element>(null);
  const [isBelowRestored, setBelowRestored] = useState(false);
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
  // If the screen around a layer is hidden, the layer's closing animation never ends. So `onClose` is then called at once.
  useEffect(() => {
    isInSight.current = true;
    return () => hide();
  }, []);

  useLayoutEffect(() => {
    if (leaving) return;
    // Remember the focused element only the first time, because later it may be inside this layer.
    if (!place.current) focusBefore.current = document.activeElement;
    const before = focusBefore.current;
    const layer = layers.open(level, close, place.current);
    place.current = layer;
    setZIndex(layer.zIndex);
    setPhase('open');
    const look = () => setBelowRestored(layer.isBelowRestored());
    look();
    const stop = layers.subscribe(look);
    return () => {
      stop();
      layer.leave();
      if (popup.current) focusBeforeLayer.set(popup.current, before);
      queueMicrotask(() => returnFocus(before, popup.current));
    };
  }, [layers, level, leaving]);

  return {
    close: leave,
    popup: { ref: popup, finalFocus: false } as const,
    root: {
      open: phase === 'open',
      // A modal layer hides everything else from screen readers. So it is not modal below the lock screen, or below a layer that is shown
      // again.
      modal: !locked && !isBelowRestored,
      onOpenChange(open: boolean, details: ChangeDetails) {
        if (open) return;
        // Ignore Escape here, because the stack of layers handles it and knows the topmost layer. Ignore a lost focus, too, because the
        // focus may move to a layer above this one.
        if (details.reason === 'escape-key' || details.reason === 'focus-out' || details.reason === 'close-watcher') {
          details.cancel();
          details.allowPropagation();
        } else if (onClose && !locked) setPhase('leaving');
        // A press on the lock screen is outside this layer, but must not close it.
        else details.cancel();
      },
      onOpenChangeComplete(open: boolean) {
        if (!open && leaving) end();
      },
    },
    portal: { container, style: { position: 'relative', zIndex } as const },
  };
}

/** For each layer that has closed, the element that had the focus before the layer opened. */
const focusBeforeLayer = new WeakMap<Element, Element | null>();

/**
 * Returns the focus to the element that had it before a layer opened. That element may be in another layer, which has also closed. Then the
 * focus goes to the element that had it before that other layer opened, and so on.
 */
function returnFocus(before: Element | null, popup: Element | null) {
  // Do nothing if the focus has already moved elsewhere, for example to a chat that was opened by a row.
  const now = document.activeElement;
  if (now && now !== document.body && !popup?.contains(now)) return;
  let target = before;
  for (let layer = layerOf(target); layer && focusBeforeLayer.has(layer); layer = layerOf(target))
    target = focusBeforeLayer.get(layer)!;
  if (target instanceof HTMLElement && target.isConnected) target.focus({ preventScroll: true });
}

const layerOf = (element: Element | null) => element?.closest('[role=dialog], [role=alertdialog]');
