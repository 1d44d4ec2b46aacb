/** Checks the connection when the user or the network comes back. One return causes several events, which are merged. */
import { nativeBridge } from '../../device/nativeBridge';
import type { App } from '../../foundation/app';
import { onWindowEvent } from '../../foundation/windowEvents';
import { checkLeadingTab } from './checkLeadingTab';

const RETURN_TO_APP_CONNECTION_CHECK_DEBOUNCE_MS = 100;

/** Starts to check the connection whenever the user or the network comes back. The returned function ends this. */
export function resumeOnReturn(app: App): () => void {
  const { services } = app;
  let timer: ReturnType<typeof setTimeout> | undefined;
  const resume = () => {
    timer ??= setTimeout(() => {
      timer = undefined;
      services.session?.gateway.resume();
      checkLeadingTab(app);
      services.outboxSync.scheduleOutboxFlush();
    }, RETURN_TO_APP_CONNECTION_CHECK_DEBOUNCE_MS);
  };
  const whenSeen = () => void (document.hidden || resume());
  const whenOnline = () => {
    console.info('[App] network online event fired, resuming gateway');
    resume();
  };
  document.addEventListener('visibilitychange', whenSeen);
  addEventListener('pageshow', whenSeen);
  addEventListener('focus', whenSeen);
  addEventListener('online', whenOnline);
  const undo = [
    onWindowEvent('halvex:native-wake', resume),
    services.networkWatchdog.onNetworkChange(({ isOnline }) => {
      if (!isOnline || !services.session) return;
      void services.networkWatchdog.probeAndHeal(services.session.gateway);
      resume();
    }),
    nativeBridge.listen<{ isActive: boolean }>('App', 'appStateChange', ({ isActive }) => {
      if (isActive) resume();
    }),
  ];
  return () => {
    clearTimeout(timer);
    document.removeEventListener('visibilitychange', whenSeen);
    removeEventListener('pageshow', whenSeen);
    removeEventListener('focus', whenSeen);
    removeEventListener('online', whenOnline);
    for (const stop of undo) stop();
  };
}
