import { Check, CloudOff } from 'lucide-react';
import { useEffect, useState } from 'react';
import { Haptics } from '../device/haptics';
import { isNativeShell } from '../device/nativeBridge';
import { useApp, useServices } from '../foundation/app';
import { fetchWithTimeout } from '../foundation/fetchWithTimeout';
import { useT } from '../foundation/LocaleProvider';
import { resolveHttpBase } from '../foundation/origin';
import { selectWaitingCount } from '../messaging/selectWaitingCount';
import styles from './OfflineBanner.module.css';

const RECONNECTED_NOTICE_DURATION_MS = 3_200;
/** The button says "Retrying" for at least this long, so that people can read it. */
const MIN_RECONNECTING_LABEL_DURATION_MS = 800;

/**
 * Whether there is a network: any answer proves it. The page asks its own server. On a phone, the app's files are on the device, so it asks
 * the gateway.
 */
const isReachable = () =>
  fetchWithTimeout(isNativeShell() ? `${resolveHttpBase()}/health` : `/favicon.svg?t=${Date.now()}`, {
    method: 'HEAD',
    cache: 'no-store',
  }).then(
    () => true,
    () => false,
  );

/** A banner that says that the device is offline, and for a moment that the network is back. */
export function OfflineBanner() {
  const t = useT();
  const services = useServices();
  const { networkWatchdog } = services;
  const waiting = useApp(selectWaitingCount);
  const [isRetrying, setRetrying] = useState(false);
  const [state, setState] = useState<'online' | 'offline' | 'back'>(() => (navigator.onLine ? 'online' : 'offline'));

  useEffect(
    () =>
      networkWatchdog.onNetworkChange(({ isOnline }) =>
        setState((old) => (isOnline ? (old === 'offline' ? 'back' : old) : 'offline')),
      ),
    [networkWatchdog],
  );
  useEffect(() => {
    if (state === 'online') return;
    Haptics.trigger(state === 'back' ? 'success' : 'warning');
    if (state === 'offline') return;
    const timer = setTimeout(() => setState('online'), RECONNECTED_NOTICE_DURATION_MS);
    return () => clearTimeout(timer);
  }, [state]);

  // Some devices do not report that the network is back, so the banner has a button with which the user can check it.
  async function retry() {
    Haptics.light();
    setRetrying(true);
    const isBack = await isReachable();
    if (isBack) {
      setState('back');
      services.session?.gateway.resume();
    }
    setTimeout(setRetrying, MIN_RECONNECTING_LABEL_DURATION_MS, false);
  }

  if (state === 'online') return null;
  const isBack = state === 'back';
  return (
    <div className={styles.strip} data-back={isBack || undefined} role={isBack ? 'status' : 'alert'}>
      {isBack ? <Check size={16} aria-hidden="true" /> : <CloudOff size={16} aria-hidden="true" />}
      <span className={styles.text}>
        {t(isBack ? 'network.reconnected' : 'network.offlineMode')}
        {!isBack && waiting > 0 && ` (${waiting} ${t('network.pendingOutbox', { n: waiting })})`}
      </span>
      {!isBack && (
        <button type="button" className={styles.retry} disabled={isRetrying} onClick={() => void retry()}>
          {t(isRetrying ? 'common.retrying' : 'common.retry')}
        </button>
      )}
    </div>
  );
}
