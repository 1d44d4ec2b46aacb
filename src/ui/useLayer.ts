import { createContext, type RefObject, useContext, useEffectEvent, useLayoutEffect, useRef, useState } from 'react';
import type { LayerLevel } from './layers';
import { useOverlayContext } from './useOverlayContext';

/** The part of Base UI's change details that layers need. */
type ChangeDetails = { reason: string; cancel(): void; allowPropagation(): void };

export const CloseLayerContext = createContext<() => void>(() => {});

/** For a button inside a layer: leaves it with its motion, and then calls its `onClose`. */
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
  const popup = useRef<HTMLDivElement>(null);
  const leaving = phase === 'leaving';
  const close = useEffectEvent(() => {
    if (onClose) setPhase('leaving');
  });

  useLayoutEffect(() => {
    if (leaving) return;
    const before = document.activeElement;
    const layer = layers.open(level, close);
    setZIndex(layer.zIndex);
    setPhase('open');
    return () => {
      layer.leave();
      queueMicrotask(() => returnFocus(before, popup));
    };
  }, [layers, level, leaving]);

  return {
    close: () => onClose && setPhase('leaving'),
    popup,
    root: {
      open: phase === 'open',
      // Under the lock a modal layer would hide the lock from screen readers.
      modal: !locked,
      onOpenChange(open: boolean, details: ChangeDetails) {
        if (open) return;
        // Escape belongs to the stack, which knows the topmost layer; focus may leave for a layer above.
        if (details.reason === 'escape-key' || details.reason === 'focus-out' || details.reason === 'close-watcher') {
          details.cancel();
          details.allowPropagation();
        } else if (onClose) setPhase('leaving');
        else details.cancel();
      },
      onOpenChangeComplete(open: boolean) {
        if (!open && leaving) onClose?.();
      },
    },
    portal: { container, style: { position: 'relative', zIndex } as const },
  };
}

/** Not when the focus has moved on by itself, to the thread that a row opened, say. */
function returnFocus(before: Element | null, popup: RefObject<HTMLElement | null>) {
  const now = document.activeElement;
  if (now && now !== document.body && !popup.current?.contains(now)) return;
  if (before instanceof HTMLElement && before.isConnected) before.focus({ preventScroll: true });
}
