import { cdp, type Locator } from 'vitest/browser';

type Point = { x: number; y: number };

/** Converts a point of the test's page to a point of the browser's window. */
export function onScreen({ x, y }: Point): Point {
  const frame = window.frameElement!.getBoundingClientRect();
  const scale = frame.width / innerWidth;
  return { x: frame.left + x * scale, y: frame.top + y * scale };
}

/**
 * Clicks at a point. `timestamp` is the time of the click in seconds, which the browser believes. So a test can make a double click even on
 * a slow machine.
 */
export async function clickAt(point: Point, clickCount: number, timestamp: number): Promise<void> {
  const at = { ...onScreen(point), button: 'left', clickCount } as const;
  await cdp().send('Input.dispatchMouseEvent', { type: 'mousePressed', ...at, timestamp });
  await cdp().send('Input.dispatchMouseEvent', { type: 'mouseReleased', ...at, timestamp: timestamp + 0.02 });
}

export async function doubleClick(control: Locator): Promise<void> {
  // `hover` waits until the control is visible, does not move, and is not covered by anything.
  await control.hover();
  const { left, top, width, height } = control.element().getBoundingClientRect();
  const [point, now] = [{ x: left + width / 2, y: top + height / 2 }, Date.now() / 1_000];
  await clickAt(point, 1, now);
  await clickAt(point, 2, now + 0.2);
}
