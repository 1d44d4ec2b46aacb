import { type MouseEvent, type PointerEvent, type TouchEvent, useEffect, useMemo, useRef } from 'react';

const LONG_PRESS_MS = 480;
/** If the finger moves further than this, it is scrolling. */
const LONG_PRESS_MAX_MOVE_PX = 10;

/**
 * Event handlers for an element that has a menu. A long press by finger or mouse, the right mouse button and the menu key each open it
 * once. The click that ends a long press is ignored.
 */
export function useLongPress(onLongPress: (() => void) | undefined) {
  const action = useRef(onLongPress);
  action.current = onLongPress;
  const enabled = Boolean(onLongPress);

  const { cancel, handlers } = useMemo(() => {
    let timer: ReturnType<typeof setTimeout> | undefined;
    let start = { x: 0, y: 0 };
    let down = false;
    /** Whether the current press has opened the menu. */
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
          timer = setTimeout(open, LONG_PRESS_MS);
        },
        onPointerMove(event: PointerEvent) {
          if (Math.hypot(event.clientX - start.x, event.clientY - start.y) > LONG_PRESS_MAX_MOVE_PX)
            clearTimeout(timer);
        },
        onPointerUp: cancel,
        onPointerLeave: cancel,
        onPointerCancel: cancel,
        onTouchEnd(event: TouchEvent) {
          // Without this, some browsers click the menu that has just opened under the finger.
          if (held) event.preventDefault();
        },
        onContextMenu(event: MouseEvent) {
          event.preventDefault();
          // Phones also send `contextmenu` at the end of a long press, when the menu is already open.
          if (!(down && held)) open();
        },
        onClickCapture(event: MouseEvent) {
          // Clicks by keyboard have the `detail` 0, and are never ignored.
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
