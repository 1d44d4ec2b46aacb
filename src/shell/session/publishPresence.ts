/** Tells the gateway who may see that the user is online. */
import type { AppState } from '../../foundation/app';
import { presenceAudienceDids } from '../../foundation/presence';
import type { GatewayClient } from '../../gateway/GatewayClient';

type Audience = Pick<AppState, 'contacts' | 'blockedPeers' | 'presenceMode'>;

/** Strangers who merely wrote are no friends yet. */
export const presenceAudience = ({ contacts, blockedPeers, presenceMode }: Audience) =>
  presenceMode === 'hidden'
    ? []
    : presenceAudienceDids(
        contacts.filter((contact) => !contact.unconfirmed),
        blockedPeers.map((blocked) => blocked.did),
      );

export const publishPresence = (state: Audience, gateway: Pick<GatewayClient, 'publishPresence'>): void =>
  gateway.publishPresence(state.presenceMode, presenceAudience(state));
