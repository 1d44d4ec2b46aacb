/**
 * Applies the main style sheet. The page only preloads it, so that it does not delay the splash. Resolves once the styles are there. If
 * they do not load, the splash's script (`boot-i18n.js`) reloads the page. In development, the page has no such preload, and there is
 * nothing to do.
 */
export function applyMainStyles(): Promise<unknown> {
  const link = document.querySelector<HTMLLinkElement>('link[rel=preload][as=style]');
  if (!link) return Promise.resolve();
  return new Promise((arrived) => {
    // The `load` event of the `<link>` element may also fire when the preload ends, before the styles apply. Then `link.sheet` is still
    // null.
    link.addEventListener('load', () => link.sheet && arrived(null));
    link.rel = 'stylesheet';
  });
}
