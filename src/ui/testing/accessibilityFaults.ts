import axe from 'axe-core';

/** WCAG 2.2, levels A and AA, and what is good practice besides. */
const RULES = ['wcag2a', 'wcag2aa', 'wcag21a', 'wcag21aa', 'wcag22aa', 'best-practice'];

const isEndless = (motion: Animation) => motion.effect?.getTiming().iterations === Number.POSITIVE_INFINITY;

/** What shuts somebody out of the page as it stands, a line for each element. */
export async function accessibilityFaults(): Promise<string[]> {
  // Half-way through a motion every colour is a mixture.
  await Promise.allSettled(document.getAnimations().map((motion) => isEndless(motion) || motion.finished));
  // Nobody reads where the good elements stand.
  const { violations } = await axe.run(document.body, {
    runOnly: RULES,
    resultTypes: ['violations'],
    selectors: false,
  });
  return violations.flatMap(({ id, nodes }) => nodes.map(({ html }) => `${id}: ${html.slice(0, 160)}`));
}
