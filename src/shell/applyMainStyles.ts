/**
 * Applies the main style sheet. The page only preloads it, so that it does not delay the splash. Resolves once the styles are there.
 * If they do not load, the splash's script (`boot-i18n.js`) reloads the page. In development there is no such link.
 */
export function applyMainStyles(): Promise<unknown> {
  const link = document.querySelector<HTMLLinkElement>('link[rel=preload][as=style]');
  if (!link) return Promise.resolve();
  return new Promise((arrived) => {
    // The preload of the same file may fire `load` here, too, before the styles apply.
    link.addEventListener('load', () => link.sheet && arrived(null));
    link.rel = 'stylesheet';
  });
}
