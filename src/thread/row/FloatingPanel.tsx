import { type CSSProperties, type ReactNode, useEffectEvent, useLayoutEffect, useRef, useState } from 'react';
import { createPortal } from 'react-dom';
import { useOverlayContext } from '../../ui/useOverlayContext';

export type FloatingPanelProps = {
  label: string;
  /**
   * The button that opened the panel. A click anywhere else closes the panel, but a click on this button does not, because the button
   * itself closes it.
   */
  anchor: HTMLElement;
  /** CSS that places the panel on the screen. */
  style: CSSProperties;
  className?: string;
  onClose(): void;
  children: ReactNode;
};

/** A small panel beside a button in a message, such as the list of reactions. Escape, Back and a click outside the panel close it. */
export function FloatingPanel({ label, anchor, style, className, onClose, children }: FloatingPanelProps) {
  const { layers, container } = useOverlayContext();
  const panel = useRef<HTMLDivElement>(null);
  const [zIndex, setZIndex] = useState(0);
  const close = useEffectEvent(onClose);

  useLayoutEffect(() => {
    const layer = layers.open('sheet', () => close());
    setZIndex(layer.zIndex);
    panel.current?.focus({ preventScroll: true });
    const onPointerDown = ({ target }: PointerEvent) => {
      if (target instanceof Node && !panel.current?.contains(target) && !anchor.contains(target)) close();
    };
    addEventListener('pointerdown', onPointerDown, true);
    return () => {
      removeEventListener('pointerdown', onPointerDown, true);
      layer.leave();
      if (anchor.isConnected) anchor.focus({ preventScroll: true });
    };
  }, [layers, anchor]);

  return (
    container &&
    createPortal(
      <div
        ref={panel}
        role="dialog"
        aria-label={label}
        tabIndex={-1}
        className={className}
        style={{ ...style, position: 'fixed', zIndex }}
      >
        {children}
      </div>,
      container,
    )
  );
}
