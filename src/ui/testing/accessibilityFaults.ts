import axe from 'axe-core';

/** The accessibility rules that the tests check: levels A and AA of WCAG 2.2, and best practices. */
const WCAG_RULES = ['wcag2a', 'wcag2aa', 'wcag21a', 'wcag21aa', 'wcag22aa', 'best-practice'];

const isEndless = (motion: Animation) => motion.effect?.getTiming().iterations === Number.POSITIVE_INFINITY;

/** Returns the accessibility errors of the current page, one line for each element. */
export async function accessibilityFaults(): Promise<string[]> {
  // Wait until all animations have ended, because elements have other colours while they fade in.
  await Promise.allSettled(document.getAnimations().map((motion) => isEndless(motion) || motion.finished));
  // Don't compute a CSS selector for each element with an error: that takes time, and the selectors are not used.
  const { violations } = await axe.run(document.body, {
    runOnly: WCAG_RULES,
    resultTypes: ['violations'],
    selectors: false,
  });
  return violations.flatMap(({ id, nodes }) => nodes.map(({ html }) => `${id}: ${html.slice(0, 160)}`));
}
