import { CryptoWorkerClient } from '../../crypto/CryptoWorkerClient';
import { resolveWsUrl } from '../../foundation/origin';
import { GatewayClient } from '../../gateway/GatewayClient';
import { browserPorts } from '../../gateway/gatewayPorts';

/**
 * Connects a device that has no account yet, so that it can find the old device through the gateway. Each login has a new random key, and
 * neither the key nor what the gateway issues for it is stored.
 */
export function connectAsGuest() {
  const crypto = new CryptoWorkerClient();
  const gateway = new GatewayClient(resolveWsUrl(), 'direct', {
    ...browserPorts,
    deviceId: () => undefined,
    saveToken() {},
    syncCredentials() {},
  });
  gateway.setAuthSigner(crypto.signGuestAuth);
  gateway.connect();
  return {
    gateway,
    disconnect() {
      gateway.dispose();
      crypto.terminate();
    },
  };
}
