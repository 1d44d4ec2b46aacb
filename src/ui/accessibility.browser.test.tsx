import axe from 'axe-core';
import { createRoot } from 'react-dom/client';
import { expect, test } from 'vitest';
import { page } from 'vitest/browser';
import { Gallery } from '../../dev/Gallery';

async function problems() {
  // Half-way through a motion every colour is a mixture.
  await Promise.allSettled(
    document.getAnimations().map((motion) => motion.effect?.getTiming().iterations !== Infinity && motion.finished),
  );
  const { violations } = await axe.run(document.body, {
    runOnly: ['wcag2a', 'wcag2aa', 'wcag21a', 'wcag21aa', 'wcag22aa'],
  });
  return violations.flatMap(({ id, nodes }) => nodes.map((node) => `${id}: ${node.html.slice(0, 160)}`));
}

test('every component passes the rules of WCAG in both themes, and so does an open sheet', async () => {
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  root.render(<Gallery />);
  for (const theme of ['Dark', 'Light']) {
    await page.getByRole('radio', { name: theme }).click();
    expect(await problems(), theme).toEqual([]);
  }
  await page.getByRole('button', { name: 'Sheet', exact: true }).click();
  await expect.element(page.getByRole('dialog')).toBeVisible();
  expect(await problems(), 'sheet').toEqual([]);
  root.unmount();
});
