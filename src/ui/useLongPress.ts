import { type MouseEvent, type PointerEvent, type TouchEvent, useEffect, useMemo, useRef } from 'react';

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
    let down = false;
    /** This press has opened the menu. */
    let held = false;
    const cancel = () => {
      clearTimeout(timer);
      down = false;
    };
    const open = () => {
      clearTimeout(timer);
      held = down;
      action.current?.();
    };
    return {
      cancel,
      handlers: {
        onPointerDown(event: PointerEvent) {
          cancel();
          held = false;
          if (event.button !== 0 || !event.isPrimary) return;
          down = true;
          start = { x: event.clientX, y: event.clientY };
          timer = setTimeout(open, HOLD_MS);
        },
        onPointerMove(event: PointerEvent) {
          if (Math.hypot(event.clientX - start.x, event.clientY - start.y) > SLACK_PX) clearTimeout(timer);
        },
        onPointerUp: cancel,
        onPointerLeave: cancel,
        onPointerCancel: cancel,
        onTouchEnd(event: TouchEvent) {
          // Else some browsers click what has just opened under the finger.
          if (held) event.preventDefault();
        },
        onContextMenu(event: MouseEvent) {
          event.preventDefault();
          // Phones send this at the end of a hold, too.
          if (!(down && held)) open();
        },
        onClickCapture(event: MouseEvent) {
          // The keyboard's clicks count none.
          if (!held || event.detail === 0) return;
          held = false;
          event.preventDefault();
          event.stopPropagation();
        },
      },
    };
  }, []);

  useEffect(() => cancel, [cancel]);
  return enabled ? handlers : undefined;
}
