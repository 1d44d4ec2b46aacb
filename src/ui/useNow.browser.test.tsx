/*
 * Draws a component that shows the day from `useToday`, and expects another day once the shared
 * clock is told a different time.
 */
import { createRoot } from 'react-dom/client';
import { expect, onTestFinished, test } from 'vitest';
import { sharedClock } from '../foundation/clock';
import { useToday } from './useNow';

test('if the device’s own clock is wrong, the app takes the current day from the gateway’s clock', async () => {
  const Today = () => new Date(useToday()).toDateString();
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  onTestFinished(() => root.unmount());
  root.render(<Today />);
  await expect.poll(() => document.body.textContent?.includes(new Date().toDateString())).toBe(true);
  // Three days ahead, the date differs at any hour, so the test needs no midnight.
  const ts = Date.now() + 3 * 86_400_000;
  sharedClock.ask()({ ts });
  await expect.poll(() => document.body.textContent).toContain(new Date(ts).toDateString());
});
