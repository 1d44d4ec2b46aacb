import { type CSSProperties, type MouseEvent, type PointerEvent, useRef, useState } from 'react';

/** A movement shorter than this counts as a tap. */
const MIN_DRAG_DISTANCE_OF_CALL_WINDOW_PX = 6;

/** Lets the user drag a floating window within the app, for example to see what is below it. */
export function useMovable() {
  const [style, setStyle] = useState<CSSProperties>();
  const pull = useRef<{ x: number; y: number; left: number; top: number } | null>(null);
  const hasMoved = useRef(false);

  return {
    style,
    handle: {
      onPointerDown({ clientX: x, clientY: y, pointerId, currentTarget }: PointerEvent<HTMLElement>) {
        const { offsetLeft: left, offsetTop: top } = currentTarget.parentElement!;
        currentTarget.setPointerCapture(pointerId);
        hasMoved.current = false;
        pull.current = { x, y, left, top };
      },
      onPointerMove({ clientX, clientY, currentTarget }: PointerEvent<HTMLElement>) {
        if (!pull.current) return;
        const { x, y, left, top } = pull.current;
        hasMoved.current ||= Math.hypot(clientX - x, clientY - y) >= MIN_DRAG_DISTANCE_OF_CALL_WINDOW_PX;
        if (!hasMoved.current) return;
        const { offsetWidth: width, offsetHeight: height } = currentTarget.parentElement!;
        // The window stays within the app, also when the app becomes smaller, for example because a keyboard opens.
        const within = (place: number, size: number) => `max(0px, min(${place}px, 100% - ${size}px))`;
        const at = { left: within(left + clientX - x, width), top: within(top + clientY - y, height) };
        setStyle({ ...at, right: 'auto', bottom: 'auto' });
      },
      onLostPointerCapture() {
        pull.current = null;
      },
      /** Releasing the window after dragging it must not count as a click. */
      onClickCapture(event: MouseEvent) {
        if (hasMoved.current && event.detail) event.stopPropagation();
      },
    },
  };
}
