import { type MouseEvent, type PointerEvent, type TouchEvent, useEffect, useMemo, useRef } from 'react';

const LONG_PRESS_MS = 480;
/** If the finger moves farther than this, the user is scrolling, and the menu does not open. */
const MAX_FINGER_MOVE_DURING_LONG_PRESS_PX = 10;

/**
 * Event handlers for an element that has a menu. The user can open the menu by a long press with a finger or the mouse, by the right mouse
 * button, and by the menu key. The click at the end of a long press is ignored.
 */
export function useLongPress(onLongPress: (() => void) | undefined) {
  const action = useRef(onLongPress);
  action.current = onLongPress;
  const enabled = Boolean(onLongPress);

  const { cancel, handlers } = useMemo(() => {
    let timer: ReturnType<typeof setTimeout> | undefined;
    let start = { x: 0, y: 0 };
    let down = false;
    /** Whether the press that is going on has already opened the menu. */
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
          if (Math.hypot(event.clientX - start.x, event.clientY - start.y) > MAX_FINGER_MOVE_DURING_LONG_PRESS_PX)
            clearTimeout(timer);
        },
        onPointerUp: cancel,
        onPointerLeave: cancel,
        onPointerCancel: cancel,
        onTouchEnd(event: TouchEvent) {
          // After a long press, the menu is open under the finger. Prevent the click that some browsers send when the finger is lifted,
          // because it would press an action of the menu.
          if (held) event.preventDefault();
        },
        onContextMenu(event: MouseEvent) {
          event.preventDefault();
          // At the end of a long press, phones also send a `contextmenu` event. The menu is already open then.
          if (!(down && held)) open();
        },
        onClickCapture(event: MouseEvent) {
          // Clicks by keyboard have the `detail` 0. They are never the end of a long press.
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
