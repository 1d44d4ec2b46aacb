/** Resumes the phone's background service after each login, and checks it each time the app comes to the front. */
import { KeepAliveBridge } from '../../device/keepAliveBridge';
import { nativeBridge } from '../../device/nativeBridge';
import type { App } from '../../foundation/app';
import { sharedNow } from '../../foundation/clock';
import { getDaemonToken } from '../../foundation/daemonTokens';
import type { Life } from '../../foundation/features';
import { createBackgroundNotices } from '../../gateway/backgroundNotices';

export function keepAliveLife({ services }: App): Life {
  const notices = createBackgroundNotices({
    now: sharedNow,
    getToken: getDaemonToken,
    keepAlive: KeepAliveBridge,
    toast: services.toast,
  });
  function checkHealth() {
    const { session } = services;
    if (session) void notices.checkKeepAliveHealth({ gatewayWsUrl: session.gateway.url, myDid: session.identity.did });
  }
  return {
    start: () => [
      nativeBridge.listen<{ isActive: boolean }>('App', 'appStateChange', ({ isActive }) => {
        KeepAliveBridge.setAppForeground(isActive);
        if (isActive) checkHealth();
      }),
    ],
    login() {
      KeepAliveBridge.resumeIfEnabled();
      checkHealth();
    },
  };
}
