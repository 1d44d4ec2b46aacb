/** The phone's background service goes on after each login, and is looked after whenever the app is in front. */
import { KeepAliveBridge } from '../../device/keepAliveBridge';
import { nativeBridge } from '../../device/nativeBridge';
import type { App } from '../../foundation/app';
import type { Life } from '../../foundation/features';

export function keepAliveLife({ services }: App): Life {
  function checkHealth() {
    const { session, backgroundNotices } = services;
    if (session)
      void backgroundNotices.checkKeepAliveHealth({ gatewayWsUrl: session.gateway.url, myDid: session.identity.did });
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
