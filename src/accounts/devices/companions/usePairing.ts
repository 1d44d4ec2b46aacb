import { useEffect, useRef, useState } from 'react';
import { Haptics } from '../../../device/haptics';
import { sharedNow } from '../../../foundation/clock';
import type { TextKey } from '../../../foundation/texts/catalogs';
import type { CompanionDeviceManager } from './CompanionDeviceManager';
import type { PairingCallbacks, PairingChannel, PairingPeerInfo, PairingStatus } from './PairingChannel';
import { parseInviteUri } from './pairingMessages';

/**
 * A pairing whose six digits the user has to compare. Without `peer`, no other page has answered yet, and the pairing is only simulated.
 */
type Pending = { sessionId: string; sasCode: string; uri?: string; peer?: PairingPeerInfo };

/** Pairs this page with other pages of the browser, one at a time, as if they were other devices. Closing the dialog ends a pairing. */
export function usePairing(manager: CompanionDeviceManager, onListChange: () => void) {
  const channel = useRef<PairingChannel>(undefined);
  const [pending, setPending] = useState<Pending | null>(null);
  const [status, setStatus] = useState<PairingStatus | 'error'>('idle');
  useEffect(() => () => channel.current?.destroy(), []);

  const callbacks: PairingCallbacks = {
    onStatusChange(next) {
      setStatus(next);
      if (next === 'rejected') setPending(null);
    },
    onSasReady: (sasCode, peer) =>
      setPending((now) => ({ sessionId: channel.current?.getSessionId() ?? '', ...now, sasCode, peer })),
    onPairingComplete() {
      onListChange();
      setPending(null);
      Haptics.trigger('success');
    },
    onError() {
      Haptics.warning();
      setStatus('error');
    },
  };

  return {
    pending,
    status,

    invite(): void {
      Haptics.medium();
      channel.current?.destroy();
      const { uri, channel: opened } = manager.generatePairingInvite({ callbacks });
      channel.current = opened;
      opened.start();
      const { sessionId, sasCode } = manager.initiatePairingSession('dev_local_primary', 'dev_remote_pending');
      setPending({ sessionId, sasCode, uri });
    },

    /**
     * Connects this page to another page of the browser, by the link that the other one shows. If the link is invalid, returns the key of
     * the error text.
     */
    join(text: string): TextKey | null {
      Haptics.medium();
      const invite = parseInviteUri(text, sharedNow());
      if (!invite) return 'companion.invalidInvite';
      if (invite.expiresAt < sharedNow()) return 'companion.expiredInvite';
      channel.current?.destroy();
      const { sessionId } = invite;
      const device = { deviceId: 'dev_companion_responder', deviceName: 'Halvex Companion' };
      channel.current = manager.createP2pPairingChannel('responder', { ...device, sessionId, callbacks });
      channel.current.joinWithInvite(invite);
      return null;
    },

    confirm(accepted: boolean): void {
      if (!pending) return;
      if (accepted) Haptics.trigger('success');
      else Haptics.warning();
      channel.current?.confirmSas(accepted);
      if (!pending.peer) manager.confirmSasAndAuthorize(pending.sessionId, accepted);
      onListChange();
      if (!accepted) setPending(null);
    },
  };
}

export type Pairing = ReturnType<typeof usePairing>;
