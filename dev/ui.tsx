/** Run `npm run dev` and open /dev/ui.html to see all shared components. `?theme=light` and `?lang=en` choose the theme and language. */
import { createRoot } from 'react-dom/client';
import { LocaleProvider } from '../src/foundation/LocaleProvider';
import { setLocale } from '../src/foundation/translate';
import { Gallery } from './Gallery';

const query = new URLSearchParams(location.search);
if (query.get('theme') === 'light') document.documentElement.dataset.theme = 'light';
if (query.has('lang')) setLocale(query.get('lang') === 'en' ? 'en' : 'zh');

const root = document.getElementById('root');
if (root) {
  createRoot(root).render(
    <LocaleProvider>
      <Gallery />
    </LocaleProvider>,
  );
}
