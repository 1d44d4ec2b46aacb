/** The splash of the index page is Chinese and dark. This makes it what the user chose, before it is drawn. */
(() => {
  try {
    const theme = localStorage.getItem('hv_theme_mode');
    const isLight = theme === 'system' ? matchMedia('(prefers-color-scheme: light)').matches : theme === 'light';
    if (isLight) document.documentElement.dataset.theme = 'light';
    if (localStorage.getItem('halvex_locale_v1') !== 'en') return;
    const texts = {
      'hv-boot-title': 'Loading…',
      'hv-boot-hint':
        'First launch downloads crypto modules (~1–2 MB). On a slow network this can take about a minute.',
    };
    const translate = () => {
      for (const [id, text] of Object.entries(texts)) {
        const line = document.getElementById(id);
        if (line && line.textContent !== text) line.textContent = text;
      }
    };
    // The lines come after this script, and an observer hears of them ahead of the next frame.
    const arriving = new MutationObserver(translate);
    arriving.observe(document, { childList: true, subtree: true });
    addEventListener('DOMContentLoaded', () => arriving.disconnect());
  } catch {
    // Storage is blocked: the splash stays as it is.
  }
})();

/** Without its scripts or styles the page would stay as it is for ever, so it tries again once there is a network. */
(() => {
  const AGAIN_MS = 3_000;
  const again = () =>
    setTimeout(
      () =>
        fetch('/', { method: 'HEAD', cache: 'no-store' }).then(({ ok }) => (ok ? location.reload() : again()), again),
      AGAIN_MS,
    );
  addEventListener('error', ({ target }) => target?.type === 'module' && again(), true);
  addEventListener('load', () => {
    const styles = document.querySelector('link[as=style]');
    if (styles && !styles.sheet) again();
  });
})();
