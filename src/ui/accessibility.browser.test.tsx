/*
 * Draws the component gallery in a browser and expects the accessibility check to report an empty
 * list in each theme, then once more with a sheet open.
 */
import { createRoot } from 'react-dom/client';
import { expect, test } from 'vitest';
import { page } from 'vitest/browser';
import { Gallery } from '../../dev/Gallery';
import { accessibilityFaults } from './testing/accessibilityFaults';

test('all components meet the accessibility rules of WCAG in both themes, and so does an open sheet', async () => {
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  root.render(<Gallery />);
  for (const theme of ['Dark', 'Light']) {
    await page.getByRole('radio', { name: theme }).click();
    expect(await accessibilityFaults(), theme).toEqual([]);
  }
  // The loop ends with the light theme, so the sheet is checked only in that one.
  await page.getByRole('button', { name: 'Sheet', exact: true }).click();
  await expect.element(page.getByRole('dialog')).toBeVisible();
  expect(await accessibilityFaults(), 'sheet').toEqual([]);
  root.unmount();
});
