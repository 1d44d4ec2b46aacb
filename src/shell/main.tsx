/** The entry of the page. It applies theme and language, sets up guards, and starts the app. */
import { createRoot } from 'react-dom/client';
import { setupServiceWorker } from '../device/serviceWorker';
import { takeTabNumber } from '../device/tabNumber';
import { AppContext } from '../foundation/app';
import { installBootReloadGuard } from '../foundation/bootReloadGuard';
import { LocaleProvider } from '../foundation/LocaleProvider';
import { quorTelemetry } from '../foundation/quorTelemetry';
import { applyDocumentLanguage } from '../foundation/translate';
import { onWindowEvent } from '../foundation/windowEvents';
import { AppRoot } from './AppRoot';
import { applyMainStyles } from './applyMainStyles';
import { BootErrorBoundary } from './BootErrorBoundary';
import { listenToServiceWorker } from './effects/listenToServiceWorker';
import { followChosenGateway } from './followChosenGateway';
import { followSignIn, isSignedIn } from './followSignIn';
import { refuseDroppedFiles } from './refuseDroppedFiles';
import { followScreenProtection } from './screenProtection';
import { createServices } from './services';
import { createAppStore } from './state/createAppStore';
import { followTheme } from './theme';

takeTabNumber();
followChosenGateway();
followTheme();
followScreenProtection();
applyDocumentLanguage();
setupServiceWorker();
quorTelemetry.init();
installBootReloadGuard();
refuseDroppedFiles();

const styles = applyMainStyles();
const root = createRoot(document.getElementById('root')!);
let starts = 0;
let stopFollowing = () => {};

/**
 * Starts the app. Also called after signing out, and when another tab has signed in, in place of a reload, which would show the browser's
 * error page if there is no network.
 */
function begin() {
  const store = createAppStore();
  const services = createServices(store);
  const { accountVault } = services;
  // The account opens without its password unless the user has signed out.
  store.set('vaultUnlocked', isSignedIn(services));
  stopFollowing();
  if (!store.get().vaultUnlocked) stopFollowing = followSignIn({ store, services }, begin);
  if (accountVault.hasRemnants()) {
    store.set('leaving', 'clearing');
    void services.finishSignOut().finally(() => store.set('leaving', null));
  }
  listenToServiceWorker({ store, services });
  // Open the account while the first screen is being drawn. Ignore errors here: that screen tries again, and shows them.
  if (store.get().vaultUnlocked)
    try {
      services.sessionRunner.start();
    } catch {}

  void styles.then(() =>
    root.render(
      <LocaleProvider key={++starts}>
        <BootErrorBoundary>
          <AppContext value={{ store, services }}>
            <AppRoot />
          </AppContext>
        </BootErrorBoundary>
      </LocaleProvider>,
    ),
  );
}
onWindowEvent('halvex:account:ended', begin);
begin();
