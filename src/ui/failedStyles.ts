/**
 * Marks style sheets that could not be loaded, so that `reloadFailedStyles` can load them again. The bundler's own code requests each style
 * sheet only once.
 */
export function markFailedStyles(): () => void {
  const mark = ({ target }: Event) => {
    // Ignore scripts that could not be loaded. They are also preloaded by `link` elements, and Firefox reports an error for each of them
    // that the page did not need after all.
    if (target instanceof HTMLLinkElement && target.rel === 'stylesheet') target.dataset.lost = '';
  };
  addEventListener('error', mark, true);
  return () => removeEventListener('error', mark, true);
}

export async function reloadFailedStyles(): Promise<void> {
  const lost = [...document.querySelectorAll<HTMLLinkElement>('link[data-lost]')];
  const fetchAgain = (link: HTMLLinkElement) =>
    new Promise((arrived, failed) => {
      const { rel, href } = link;
      const onerror = () => failed(new Error(`Failed to fetch ${href}`));
      link.replaceWith(Object.assign(document.createElement('link'), { rel, href, onload: arrived, onerror }));
    });
  await Promise.all(lost.map(fetchAgain));
}
