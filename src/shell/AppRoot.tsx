import { lazy, type ReactNode, Suspense, useEffect } from 'react';
import { BootSplash } from '../accounts/BootSplash';
import { LockScreen } from '../accounts/LockScreen';
import { useApp, useServices, useStore } from '../foundation/app';
import { useT } from '../foundation/LocaleProvider';
import { OverlayRoot, Toast } from '../ui';
import { hasAccountTrace } from './hasAccountTrace';
import { Home } from './home/Home';

const VaultGate = lazy(() => import('../accounts/VaultGate').then((module) => ({ default: module.VaultGate })));

/** Decides what the user sees: the welcome, the vault's gate, the waiting splash, or the app. */
export function AppRoot() {
  const { sessionRunner, overlays } = useServices();
  const isUnlocked = useApp((state) => state.vaultUnlocked);
  const isLocked = useApp((state) => state.appLocked);

  useEffect(() => void (isUnlocked && sessionRunner.start()), [isUnlocked, sessionRunner]);

  return (
    <OverlayRoot overlays={overlays} lock={isLocked && <LockScreen />} above={<AppToast />}>
      <Screen />
    </OverlayRoot>
  );
}

function Screen(): ReactNode {
  const t = useT();
  const store = useStore();
  const services = useServices();
  const isSignedIn = useApp((state) => state.myIdentity !== null);
  const isUnlocked = useApp((state) => state.vaultUnlocked);
  const hasEntered = useApp((state) => state.splashEntered);
  const bootError = useApp((state) => state.bootError);

  if (isSignedIn) return <Home />;
  if (!hasEntered && !hasAccountTrace(services))
    return <BootSplash onEnter={() => store.set('splashEntered', true)} enterLabel={t('splash.createIdentity')} />;
  if (isUnlocked)
    return (
      <BootSplash statusText={t('splash.syncing')} error={bootError ?? undefined} onRetry={() => location.reload()} />
    );
  return (
    <Suspense>
      <VaultGate onOpen={() => store.set('vaultUnlocked', true)} />
    </Suspense>
  );
}

function AppToast() {
  return <Toast text={useApp((state) => state.appToast)} />;
}
