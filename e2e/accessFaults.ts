/** What keeps people out of a screen, as far as a program can tell. */
import { createRequire } from 'node:module';
import type axe from 'axe-core';
import type { Page } from 'playwright';

/** Before the page is loaded. */
export const lookForFaults = (page: Page): Promise<unknown> =>
  page.addInitScript({ path: createRequire(import.meta.url).resolve('axe-core/axe.min.js') });

export const accessFaults = (page: Page): Promise<string[]> =>
  page.evaluate(async () => {
    // Half-way through a motion every colour is a mixture.
    const isEndless = (motion: Animation) => motion.effect?.getTiming().iterations === Number.POSITIVE_INFINITY;
    await Promise.allSettled(document.getAnimations().map((motion) => isEndless(motion) || motion.finished));
    // Nobody reads where the good elements stand.
    const { violations } = await (globalThis as unknown as { axe: typeof axe }).axe.run(document.body, {
      resultTypes: ['violations'],
      selectors: false,
    });
    return violations.flatMap(({ id, nodes }) => nodes.map(({ html }) => `${id}: ${html.slice(0, 160)}`));
  });

const CONTROL =
  /^\s*- '?(button|link|textbox|searchbox|checkbox|radio|switch|tab|menuitem|slider)\b(?!.*\[disabled\])/m;

/**
 * What is missing for somebody who knows the page by its accessibility tree alone. Playwright builds it by the rules of ARIA: the tree
 * that Chromium reports still shows hidden elements around the focus, and other browsers don't.
 */
export async function treeFaults(page: Page): Promise<string[]> {
  const tree = await page.locator('body').ariaSnapshot();
  if (!tree.trim()) return ['the accessibility tree is empty'];
  return CONTROL.test(tree) ? [] : [`no way on: ${tree.slice(0, 160)}`];
}
