/** Where the page begins: theme, language and guards first, then the app. */
import { createRoot } from 'react-dom/client';
import { AppContext } from '../foundation/app';
import { LocaleProvider } from '../foundation/LocaleProvider';
import { applyDocumentLanguage } from '../foundation/translate';
import { AppRoot } from './AppRoot';
import { BootErrorBoundary } from './BootErrorBoundary';
import { installBootReloadGuard } from './bootReloadGuard';
import { startEffects } from './effects/startEffects';
import { createServices } from './services';
import { createAppStore } from './state/createAppStore';
import { followTheme } from './theme';

followTheme();
applyDocumentLanguage();
installBootReloadGuard();

const store = createAppStore();
const services = createServices(store);
// Without its keys, the account can only be opened by its password.
store.set('vaultUnlocked', services.accountVault.hasVault() && !services.accountVault.isSignedOut());
startEffects({ store, services });

createRoot(document.getElementById('root')!).render(
  <LocaleProvider>
    <BootErrorBoundary>
      <AppContext value={{ store, services }}>
        <AppRoot />
      </AppContext>
    </BootErrorBoundary>
  </LocaleProvider>,
);
