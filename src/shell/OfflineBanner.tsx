import { Check, CloudOff } from 'lucide-react';
import { useEffect, useState } from 'react';
import { Haptics } from '../device/haptics';
import { useApp, useServices } from '../foundation/app';
import { useT } from '../foundation/LocaleProvider';
import { selectWaiting } from '../messaging/selectWaiting';
import styles from './OfflineBanner.module.css';

const RECONNECTED_MS = 3_200;

/** Says that the device has no network, and for a moment that it is back. */
export function OfflineBanner() {
  const t = useT();
  const { networkWatchdog } = useServices();
  const waiting = useApp(selectWaiting);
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
    const timer = setTimeout(() => setState('online'), RECONNECTED_MS);
    return () => clearTimeout(timer);
  }, [state]);

  if (state === 'online') return null;
  const isBack = state === 'back';
  return (
    <div className={styles.strip} data-back={isBack || undefined} role={isBack ? 'status' : 'alert'}>
      {isBack ? <Check size={16} aria-hidden="true" /> : <CloudOff size={16} aria-hidden="true" />}
      {t(isBack ? 'network.reconnected' : 'network.offlineMode')}
      {!isBack && waiting > 0 && ` (${waiting} ${t('network.pendingOutbox')})`}
    </div>
  );
}
