/** Tells the user when the phone has stopped the app's background service, and how to avoid this. */
import type { KeepAliveBridge } from '../device/keepAliveBridge';
import { atMostEvery } from '../foundation/atMostEvery';
import type { Did } from '../foundation/records';
import { translate } from '../foundation/translate';
import type { GatewayPorts } from './gatewayPorts';

const MIN_INTERVAL_BETWEEN_PHONE_BACKGROUND_SERVICE_CHECKS_MS = 8_000;

type Deps = Pick<GatewayPorts, 'now' | 'getToken'> & {
  keepAlive: Pick<
    KeepAliveBridge,
    'isSupported' | 'getHealthStats' | 'syncCredentials' | 'getUnacknowledgedKillDelta' | 'acknowledgeKills'
  >;
  toast(text: string, ms?: number): void;
};

export function createBackgroundNotices({ now, getToken, keepAlive, toast }: Deps) {
  const isHealthDue = atMostEvery(MIN_INTERVAL_BETWEEN_PHONE_BACKGROUND_SERVICE_CHECKS_MS, now);

  return {
    /**
     * Checks whether the phone's background service still works. Call this after each login of the leading tab, and when the phone app
     * returns to the foreground.
     */
    async checkKeepAliveHealth({ gatewayWsUrl, myDid }: { gatewayWsUrl: string; myDid: Did }): Promise<void> {
      if (!keepAlive.isSupported() || !isHealthDue()) return;
      const health = await keepAlive.getHealthStats();
      if (!health) return;

      if (health.authFailReason && myDid && gatewayWsUrl.startsWith('wss://')) {
        // Use the login token that this gateway has issued, because a gateway accepts no others.
        const token = getToken(myDid, gatewayWsUrl);
        if (token) void keepAlive.syncCredentials({ gatewayUrl: gatewayWsUrl, clientPublicKey: myDid, token });
      }

      const { unexpectedKillCount: kills, batteryWhitelisted, exactAlarmAllowed } = health;
      if (keepAlive.getUnacknowledgedKillDelta(kills) <= 0) return;
      keepAlive.acknowledgeKills(kills);
      const hint = translate(
        !batteryWhitelisted
          ? 'network.hintBattery'
          : !exactAlarmAllowed
            ? 'network.hintAlarm'
            : 'network.hintAutostart',
      );
      toast(translate('network.serviceKilled', { n: kills, hint }), 5_500);
    },
  };
}
