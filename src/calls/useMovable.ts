import { type CSSProperties, type MouseEvent, type PointerEvent, useRef, useState } from 'react';

/** Less is a tap with an unsteady finger. */
const LEAST_PX = 6;

/** For something that lies over others: whoever needs what is below pulls it away, as far as the edges of the app. */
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
        hasMoved.current ||= Math.hypot(clientX - x, clientY - y) >= LEAST_PX;
        if (!hasMoved.current) return;
        const { offsetWidth: width, offsetHeight: height } = currentTarget.parentElement!;
        // The app may become smaller afterwards, when a keyboard comes.
        const within = (place: number, size: number) => `max(0px, min(${place}px, 100% - ${size}px))`;
        const at = { left: within(left + clientX - x, width), top: within(top + clientY - y, height) };
        setStyle({ ...at, right: 'auto', bottom: 'auto' });
      },
      onLostPointerCapture() {
        pull.current = null;
      },
      /** The end of a pull is no tap. */
      onClickCapture(event: MouseEvent) {
        if (hasMoved.current && event.detail) event.stopPropagation();
      },
    },
  };
}
