/**
 * The style sheet of the first screens is only fetched at first, so that it does not hold up the splash. From here on it counts, and
 * nothing is drawn before it is there: without it the page begins anew, as the script of the splash has it. In development there is none.
 */
export function applyMainStyles(): Promise<unknown> {
  const link = document.querySelector<HTMLLinkElement>('link[rel=preload][as=style]');
  if (!link) return Promise.resolve();
  return new Promise((arrived) => {
    // What was fetched ahead may tell of its arrival, too.
    link.addEventListener('load', () => link.sheet && arrived(null));
    link.rel = 'stylesheet';
  });
}
