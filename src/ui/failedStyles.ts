/**
 * Marks style sheets that could not be loaded. The bundler requests each one only once, so without `reloadFailedStyles` they would be
 * missing for good.
 */
export function markFailedStyles(): () => void {
  const mark = ({ target }: Event) => {
    // Ignore scripts. They are also preloaded by links, and Firefox reports an error for each script that the page did not need after all.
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
