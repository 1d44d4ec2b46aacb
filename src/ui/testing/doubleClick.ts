import { cdp, type Locator } from 'vitest/browser';

type Point = { x: number; y: number };

/** Where a point of the test's page lies in the browser's window. */
export function onScreen({ x, y }: Point): Point {
  const frame = window.frameElement!.getBoundingClientRect();
  const scale = frame.width / innerWidth;
  return { x: frame.left + x * scale, y: frame.top + y * scale };
}

/** The browser takes our word for when it was, in seconds: no machine is too slow for a double click. */
export async function clickAt(point: Point, clickCount: number, timestamp: number): Promise<void> {
  const at = { ...onScreen(point), button: 'left', clickCount } as const;
  await cdp().send('Input.dispatchMouseEvent', { type: 'mousePressed', ...at, timestamp });
  await cdp().send('Input.dispatchMouseEvent', { type: 'mouseReleased', ...at, timestamp: timestamp + 0.02 });
}

export async function doubleClick(control: Locator): Promise<void> {
  // It is there, lies still, and nothing lies above it.
  await control.hover();
  const { left, top, width, height } = control.element().getBoundingClientRect();
  const [point, now] = [{ x: left + width / 2, y: top + height / 2 }, Date.now() / 1_000];
  await clickAt(point, 1, now);
  await clickAt(point, 2, now + 0.2);
}
