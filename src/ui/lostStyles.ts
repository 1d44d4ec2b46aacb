/** The bundler asks for each style sheet only once; those that did not arrive would be missing for good. */
export function markLostStyles(): () => void {
  const mark = ({ target }: Event) => {
    if (target instanceof HTMLLinkElement) target.dataset.lost = '';
  };
  addEventListener('error', mark, true);
  return () => removeEventListener('error', mark, true);
}

export async function fetchLostStyles(): Promise<void> {
  const lost = [...document.querySelectorAll<HTMLLinkElement>('link[data-lost]')];
  const fetchAgain = (link: HTMLLinkElement) =>
    new Promise((arrived, failed) => {
      const { rel, href } = link;
      link.replaceWith(Object.assign(document.createElement('link'), { rel, href, onload: arrived, onerror: failed }));
    });
  await Promise.all(lost.map(fetchAgain));
}
