/** The bundler asks for each style sheet only once; those that did not arrive would be missing for good. */
export function markLostStyles(): () => void {
  const mark = ({ target }: Event) => {
    // Scripts are fetched ahead by links, too, and Firefox tells of each one that the page did not need any more.
    if (target instanceof HTMLLinkElement && target.rel === 'stylesheet') target.dataset.lost = '';
  };
  addEventListener('error', mark, true);
  return () => removeEventListener('error', mark, true);
}

export async function fetchLostStyles(): Promise<void> {
  const lost = [...document.querySelectorAll<HTMLLinkElement>('link[data-lost]')];
  const fetchAgain = (link: HTMLLinkElement) =>
    new Promise((arrived, failed) => {
      const { rel, href } = link;
      const onerror = () => failed(new Error(`Failed to fetch ${href}`));
      link.replaceWith(Object.assign(document.createElement('link'), { rel, href, onload: arrived, onerror }));
    });
  await Promise.all(lost.map(fetchAgain));
}
