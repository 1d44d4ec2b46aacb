/** The splash of the index page is Chinese. This puts it into English for whoever chose that, before the app has loaded. */
(() => {
  try {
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
