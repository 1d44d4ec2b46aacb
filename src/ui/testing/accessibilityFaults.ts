import axe from 'axe-core';

/** WCAG 2.2, levels A and AA, and best practices. */
const WCAG_RULES = ['wcag2a', 'wcag2aa', 'wcag21a', 'wcag21aa', 'wcag22aa', 'best-practice'];

const isEndless = (motion: Animation) => motion.effect?.getTiming().iterations === Number.POSITIVE_INFINITY;

/** Returns the accessibility errors of the current page, one line for each element. */
export async function accessibilityFaults(): Promise<string[]> {
  // Wait for all animations to end, because colours are mixed while they run.
  await Promise.allSettled(document.getAnimations().map((motion) => isEndless(motion) || motion.finished));
  // Skip the selectors of elements without errors, which saves time.
  const { violations } = await axe.run(document.body, {
    runOnly: WCAG_RULES,
    resultTypes: ['violations'],
    selectors: false,
  });
  return violations.flatMap(({ id, nodes }) => nodes.map(({ html }) => `${id}: ${html.slice(0, 160)}`));
}
