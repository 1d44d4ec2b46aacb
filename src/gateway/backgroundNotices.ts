/** What the user must hear about the connection's background side: that the phone ended the service. */
import type { KeepAliveBridge } from '../device/keepAliveBridge';
import { atMostEvery } from '../foundation/atMostEvery';
import type { Did } from '../foundation/records';
import { translate } from '../foundation/translate';
import type { GatewayPorts } from './gatewayPorts';

const HEALTH_EVERY_MS = 8_000;

type Deps = Pick<GatewayPorts, 'now' | 'getToken'> & {
  keepAlive: Pick<
    KeepAliveBridge,
    'isSupported' | 'getHealthStats' | 'syncCredentials' | 'getUnacknowledgedKillDelta' | 'acknowledgeKills'
  >;
  toast(text: string, ms?: number): void;
};

export function createBackgroundNotices({ now, getToken, keepAlive, toast }: Deps) {
  const isHealthDue = atMostEvery(HEALTH_EVERY_MS, now);

  return {
    /** After each login of the leading tab, and when the phone's app comes back to the front. */
    async checkKeepAliveHealth({ gatewayWsUrl, myDid }: { gatewayWsUrl: string; myDid: Did }): Promise<void> {
      if (!keepAlive.isSupported() || !isHealthDue()) return;
      const health = await keepAlive.getHealthStats();
      if (!health) return;

      if (health.authFailReason && myDid && gatewayWsUrl.startsWith('wss://')) {
        // Only a token that this gateway issued can help.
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
