/** Finds accessibility faults that a program can detect. */
import { createRequire } from 'node:module';
import type axe from 'axe-core';
import type { Page } from 'playwright';

/** Adds the accessibility checker to a page. Call this before the page is loaded. */
export const lookForFaults = (page: Page): Promise<unknown> =>
  page.addInitScript({ path: createRequire(import.meta.url).resolve('axe-core/axe.min.js') });

export const accessFaults = (page: Page): Promise<string[]> =>
  page.evaluate(async () => {
    // Wait for animations to end, because half-faded colours would fail the contrast check.
    const isEndless = (motion: Animation) => motion.effect?.getTiming().iterations === Number.POSITIVE_INFINITY;
    await Promise.allSettled(document.getAnimations().map((motion) => isEndless(motion) || motion.finished));
    // Report only elements with faults. Describing the correct ones takes time, and no test reads it.
    const { violations } = await (globalThis as unknown as { axe: typeof axe }).axe.run(document.body, {
      resultTypes: ['violations'],
      selectors: false,
    });
    return violations.flatMap(({ id, nodes }) => nodes.map(({ html }) => `${id}: ${html.slice(0, 160)}`));
  });

const USABLE_CONTROL =
  /^\s*- '?(button|link|textbox|searchbox|checkbox|radio|switch|tab|menuitem|slider)\b(?!.*\[disabled\])/m;

/**
 * Finds faults for users of screen readers: an empty page, or one without any control. Uses Playwright's accessibility tree, because
 * Chromium's own one still contains hidden elements around the focus.
 */
export async function treeFaults(page: Page): Promise<string[]> {
  const tree = await page.locator('body').ariaSnapshot();
  if (!tree.trim()) return ['the accessibility tree is empty'];
  return USABLE_CONTROL.test(tree) ? [] : [`no way on: ${tree.slice(0, 160)}`];
}
