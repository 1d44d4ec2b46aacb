/*
 * Checks which callbacks a list row calls, and in what order, for a series of pointer and mouse
 * events. `beforeEach` draws one row whose callbacks add a word to the shared `events`. Each
 * gesture then sends synthetic events to the row's button, while fake timers let the milliseconds
 * of a press pass at once. The whole list is compared, so a callback that runs twice fails the
 * test too.
 */
import { flushSync } from 'react-dom';
import { createRoot } from 'react-dom/client';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { ListRow } from './ListRow';

const events: string[] = [];
let row: HTMLElement;
let root: ReturnType<typeof createRoot>;

beforeEach(() => {
  vi.useFakeTimers();
  events.length = 0;
  const place = document.body.appendChild(document.createElement('div'));
  root = createRoot(place);
  // `flushSync` draws the row before the next statement, which needs the button to exist.
  flushSync(() =>
    root.render(<ListRow title="Ada" onPress={() => events.push('press')} onLongPress={() => events.push('menu')} />),
  );
  row = place.querySelector('button')!;
});
afterEach(() => {
  root.unmount();
  document.body.replaceChildren();
  vi.useRealTimers();
});

const pointer = (type: string, clientX = 0, button = 0) =>
  row.dispatchEvent(new PointerEvent(type, { bubbles: true, isPrimary: true, button, clientX }));
const mouse = (type: string, { button = 0, detail = 1 } = {}) =>
  row.dispatchEvent(new MouseEvent(type, { bubbles: true, cancelable: true, button, detail }));

const gestures: [name: string, act: () => void, expected: string[]][] = [
  [
    'a tap presses the row',
    () => {
      pointer('pointerdown');
      // 479 ms is 1 ms short of a long press. The 1000 ms at the end show that lifting the finger
      // stopped the timer.
      vi.advanceTimersByTime(479);
      pointer('pointerup');
      mouse('click');
      vi.advanceTimersByTime(1000);
    },
    ['press'],
  ],
  [
    'a long press opens the menu only once, although phones also send a `contextmenu` event, and does not press the row',
    () => {
      pointer('pointerdown');
      vi.advanceTimersByTime(480);
      mouse('contextmenu');
      pointer('pointerup');
      mouse('click');
    },
    ['menu'],
  ],
  [
    'a finger that scrolls does nothing',
    () => {
      pointer('pointerdown');
      // 11 px is just beyond the 10 px that a resting finger may move.
      pointer('pointermove', 11);
      vi.advanceTimersByTime(1000);
      pointer('pointercancel');
    },
    [],
  ],
  [
    'the right mouse button opens the menu, and the next click presses the row',
    () => {
      pointer('pointerdown', 0, 2);
      mouse('contextmenu', { button: 2 });
      pointer('pointerup', 0, 2);
      pointer('pointerdown');
      pointer('pointerup');
      mouse('click');
    },
    ['menu', 'press'],
  ],
  [
    'after a long press, the menu key still opens the menu, and Enter still presses the row',
    () => {
      pointer('pointerdown');
      vi.advanceTimersByTime(480);
      pointer('pointerup');
      // No click followed the long press, so the hook still remembers it. The finger is up,
      // however, so this event opens the menu and clears that memory.
      mouse('contextmenu', { detail: 0 });
      mouse('contextmenu', { detail: 0 });
      mouse('click', { detail: 0 });
    },
    ['menu', 'menu', 'menu', 'press'],
  ],
];
test.each(gestures)(
  'in a list whose rows have a menu, a tap presses the row, and a long press opens the menu: %s',
  (_name, act, expected) => {
    act();
    expect(events).toEqual(expected);
  },
);
