import { type ReactNode, useCallback, useEffect, useState } from 'react';
import { AppLockScreen } from '../accounts/AppLockScreen';
import { BootSplash } from '../accounts/BootSplash';
import { isMovingIn } from '../accounts/facetoface/quorSyncState';
import { useApp, useServices, useStore } from '../foundation/app';
import { ErrorForUser } from '../foundation/ErrorForUser';
import { useT } from '../foundation/LocaleProvider';
import { addTexts } from '../foundation/texts/catalogs';
import { lazyScreen, OverlayRoot, QrScannerModal, QuestionHost } from '../ui';
import { removeAppLock, unlockAppWithBiometric, unlockAppWithPassword, verifyAppLockPin } from '../vault/appLock';
import { accountScripts } from '../vault/gateActions';
import { AppToast } from './AppToast';
import { hasAccountTrace } from './hasAccountTrace';
import { Preload } from './Preload';
import { SheetHost, sheetScreen } from './SheetHost';
import { sessionScript } from './session/sessionRunner';
import { selectIsLocked } from './state/selectIsLocked';

/** Decides what the user sees: the welcome screen, the password gate, the splash while the app starts, or the app. */
export function AppRoot() {
  // Without https, browsers cannot make keys. Say so now, and not after a new user has chosen a name and password.
  if (location.protocol === 'http:' && !isSecureContext) throw new ErrorForUser('common.plainHttp');
  const { overlays } = useServices();
  const isLocked = useApp(selectIsLocked);
  const isSignedIn = useApp((state) => state.myIdentity !== null);
  const isArriving = useApp(isMovingIn);

  return (
    <OverlayRoot
      overlays={overlays}
      lock={isLocked && <Lock />}
      above={
        <>
          {isSignedIn && <Above />}
          <AppToast />
        </>
      }
    >
      <Screen />
      {isArriving && <MovingIn />}
    </OverlayRoot>
  );
}

function Screen(): ReactNode {
  const t = useT();
  const services = useServices();
  const isSignedIn = useApp((state) => state.myIdentity !== null);
  const hasEntered = useApp((state) => state.splashEntered);
  const isUnlocked = useApp((state) => state.vaultUnlocked);
  const leaving = useApp((state) => state.leaving);
  const [hasHome, setHasHome] = useState(false);

  const { sessionRunner } = services;
  useEffect(() => {
    if (!isUnlocked) return;
    sessionRunner.start();
    // Loads the first screens while the worker loads the keys. A failed load is retried, and reported, when the screen is drawn.
    const goOn = () => setHasHome(true);
    Promise.all([Home, Above].map((screen) => screen.preload())).then(goOn, goOn);
  }, [isUnlocked, sessionRunner]);

  if (leaving) return <BootSplash statusText={t(leaving === 'clearing' ? 'profile.wiping' : 'profile.heldOpen')} />;
  if (!isSignedIn && !hasEntered && !hasAccountTrace(services)) return <Welcome />;
  if (isSignedIn && hasHome) return <SignedIn />;
  return isSignedIn || isUnlocked ? <Waiting /> : <Gate />;
}

function Waiting() {
  const t = useT();
  const store = useStore();
  const isUnlocked = useApp((state) => state.vaultUnlocked);
  const bootError = useApp((state) => state.bootError);
  const status = t(isUnlocked ? 'splash.syncing' : 'common.loading');
  const openGate = () => {
    store.set('bootError', null);
    store.set('vaultUnlocked', false);
  };
  return <BootSplash statusText={status} error={bootError} onRetry={() => location.reload()} onRestore={openGate} />;
}

const MovingIn = lazyScreen(() => import('../accounts/facetoface/MovingIn').then((module) => module.MovingIn));

const Above = lazyScreen(() => import('./home/Above').then((module) => module.Above));

const Home = lazyScreen(() => import('./home/Home').then((module) => module.Home), Waiting);

const Gate = lazyScreen(async () => {
  const { VaultGate, gateScreenTexts: doorTexts } = await import('../accounts/VaultGate');
  addTexts(doorTexts);
  return function Gate() {
    const store = useStore();
    return (
      <>
        <VaultGate
          onSuccess={() => {
            store.set('appLocked', false);
            store.set('vaultUnlocked', true);
          }}
        >
          <Preload screens={SCREENS_PRELOADED_AT_SIGN_IN} />
        </VaultGate>
        <SheetHost />
      </>
    );
  };
}, Waiting);

const SCREENS_PRELOADED_AT_SIGN_IN = [
  accountScripts,
  sessionScript,
  Home,
  sheetScreen('onboarding'),
  QuestionHost,
  QrScannerModal,
];
const SCREENS_PRELOADED_DURING_WELCOME = [Gate];
/** The screens that appear after signing out. They are loaded while there is a connection, because the user may sign out without one. */
const SCREENS_PRELOADED_FOR_SIGN_OUT = [Gate, accountScripts];

function SignedIn() {
  const isConnected = useApp((state) => state.gatewayStatus === 'ok');
  return (
    <>
      <Home />
      {isConnected && <Preload screens={SCREENS_PRELOADED_FOR_SIGN_OUT} />}
    </>
  );
}

function Welcome() {
  const t = useT();
  const store = useStore();
  const enter = useCallback(() => store.set('splashEntered', true), [store]);
  return (
    <>
      <BootSplash onEnter={enter} enterLabel={t('splash.createIdentity')} />
      <Preload screens={SCREENS_PRELOADED_DURING_WELCOME} />
    </>
  );
}

function Lock() {
  const t = useT();
  const store = useStore();
  const { accountVault, gateActions, toast } = useServices();
  const opens = async (isRight: Promise<boolean>) => {
    const isOpen = await isRight;
    if (isOpen) store.set('appLocked', false);
    return isOpen;
  };
  async function openByPassword(password: string) {
    const isOpen = await unlockAppWithPassword(async () => 'data' in (await gateActions.unlock(password)));
    if (!isOpen) return false;
    // The user has forgotten the PIN, and has entered the password instead. Switch the app lock off, because without the old PIN they could
    // not set a new one.
    removeAppLock();
    toast(t('applock.turnedOff'), 5_000);
    return true;
  }
  return (
    <AppLockScreen
      onUnlock={(pin) => opens(verifyAppLockPin(pin))}
      onBiometricUnlock={() => opens(unlockAppWithBiometric())}
      onPasswordUnlock={accountVault.hasVault() ? (password) => opens(openByPassword(password)) : undefined}
    />
  );
}
