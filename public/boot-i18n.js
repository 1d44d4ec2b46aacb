/** The splash of the index page is Chinese and dark. This makes it what the user chose, before the app has loaded. */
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
    for (const [id, text] of Object.entries(texts)) {
      const line = document.getElementById(id);
      if (line) line.textContent = text;
    }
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
  const styles = [...document.querySelectorAll('link[rel=stylesheet]')];
  document.querySelector('script[type=module]')?.addEventListener('error', again);
  addEventListener('load', () => styles.some(({ sheet }) => !sheet) && again());
})();
