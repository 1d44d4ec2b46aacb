import { type MouseEvent, type PointerEvent, useEffect, useMemo, useRef } from 'react';

const HOLD_MS = 480;
/** Beyond this a finger is scrolling. */
const SLACK_PX = 10;

/**
 * The handlers for an element that has a menu: holding it down (finger or mouse), the right mouse button and the
 * keyboard's menu key all open it, once. The click that ends the hold is swallowed.
 */
export function useLongPress(onLongPress: (() => void) | undefined) {
  const action = useRef(onLongPress);
  action.current = onLongPress;
  const enabled = Boolean(onLongPress);

  const { cancel, handlers } = useMemo(() => {
    let timer: ReturnType<typeof setTimeout> | undefined;
    let start = { x: 0, y: 0 };
    let fired = false;
    const cancel = () => clearTimeout(timer);
    const fire = () => {
      cancel();
      fired = true;
      action.current?.();
    };
    return {
      cancel,
      handlers: {
        onPointerDown(event: PointerEvent) {
          fired = false;
          cancel();
          if (event.button !== 0 || !event.isPrimary) return;
          start = { x: event.clientX, y: event.clientY };
          timer = setTimeout(fire, HOLD_MS);
        },
        onPointerMove(event: PointerEvent) {
          if (Math.hypot(event.clientX - start.x, event.clientY - start.y) > SLACK_PX) cancel();
        },
        onPointerUp: cancel,
        onPointerLeave: cancel,
        onPointerCancel: cancel,
        /** Phones send this at the end of a hold too. */
        onContextMenu(event: MouseEvent) {
          event.preventDefault();
          if (!fired) fire();
          if (event.button === 2) fired = false;
        },
        onClickCapture(event: MouseEvent) {
          if (!fired) return;
          fired = false;
          event.preventDefault();
          event.stopPropagation();
        },
      },
    };
  }, []);

  useEffect(() => cancel, [cancel]);
  return enabled ? handlers : undefined;
}
