import { createContext, useContext, useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react';
import type { LayerLevel, OpenLayer } from './layers';
import { useOverlayContext } from './useOverlayContext';

/** Base UI passes these details to `onOpenChange`. The type only contains the fields that layers need. */
type ChangeDetails = { reason: string; cancel(): void; allowPropagation(): void };

export const CloseLayerContext = createContext<() => void>(() => {});

/**
 * Returns a function that closes the layer in which this component is. The closing animation runs first, and then the layer's `onClose` is
 * called.
 */
export const useCloseLayer = (): (() => void) => useContext(CloseLayerContext);

/**
 * What dialogs, sheets and full-screen layers have in common. Such a layer is open as long as its component is on the page, has a place in
 * the stack of layers, and returns the focus when it closes. If the user closes it, the closing animation runs first, and then `onClose` is
 * called. Without `onClose`, the user cannot close the layer.
 */
export function useLayer(level: LayerLevel, onClose: (() => void) | undefined) {
  const { layers, container, locked } = useOverlayContext();
  // The layer is first drawn closed, and opened right after that. Otherwise there would be no opening animation.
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
  // If the screen that contains this layer is hidden while the layer is closing, the closing animation never ends. So call `onClose`
  // without waiting for it.
  useEffect(() => {
    isInSight.current = true;
    return () => hide();
  }, []);

  useLayoutEffect(() => {
    if (leaving) return;
    // Remember which element had the focus before this layer opened. Only do this the first time, because later the focus may be inside
    // this layer.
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
      // A modal layer hides everything else from screen readers. So this layer is not modal while the lock screen, or a layer that was
      // hidden and is shown again, lies above it.
      modal: !locked && !isBelowRestored,
      onOpenChange(open: boolean, details: ChangeDetails) {
        if (open) return;
        // Base UI would close this layer after Escape, and when the focus leaves it. Prevent both: the stack of layers handles Escape,
        // because it knows which layer is the topmost, and the focus may move to a layer above this one.
        if (details.reason === 'escape-key' || details.reason === 'focus-out' || details.reason === 'close-watcher') {
          details.cancel();
          details.allowPropagation();
        } else if (onClose && !locked) setPhase('leaving');
        // The user has pressed something on the lock screen, or beside a layer that they cannot close. Neither must close this layer.
        else details.cancel();
      },
      onOpenChangeComplete(open: boolean) {
        if (!open && leaving) end();
      },
    },
    portal: { container, style: { position: 'relative', zIndex } as const },
  };
}

/** For each closed layer, the element that had the focus before that layer opened. */
const focusBeforeLayer = new WeakMap<Element, Element | null>();

/**
 * Returns the focus to `before`, the element that had it before a layer opened. That element may be in another layer that was closed, too.
 * Then the focus goes to the element that had it before that other layer opened, and so on.
 */
function returnFocus(before: Element | null, popup: Element | null) {
  // Do nothing if another element has got the focus meanwhile, for example in a chat that the user opened from this layer.
  const now = document.activeElement;
  if (now && now !== document.body && !popup?.contains(now)) return;
  let target = before;
  for (let layer = layerOf(target); layer && focusBeforeLayer.has(layer); layer = layerOf(target))
    target = focusBeforeLayer.get(layer)!;
  if (target instanceof HTMLElement && target.isConnected) target.focus({ preventScroll: true });
}

const layerOf = (element: Element | null) => element?.closest('[role=dialog], [role=alertdialog]');
