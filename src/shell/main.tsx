/** The page's entry: puts the app where the splash is. */
import { createRoot } from 'react-dom/client';
import { LocaleProvider } from '../foundation/LocaleProvider';
import { createOverlays, OverlayRoot, PageHeader } from '../ui';

const root = document.getElementById('root');
if (root) {
  createRoot(root).render(
    <LocaleProvider>
      <OverlayRoot overlays={createOverlays()}>
        <PageHeader title="Halvex" />
      </OverlayRoot>
    </LocaleProvider>,
  );
}
