/** Tells the gateway who may see that the user is online. */
import { deviceSettings } from '../../device/deviceSettings';
import type { AppState } from '../../foundation/app';
import { presenceAudienceDids } from '../../foundation/presence';
import type { GatewayClient } from '../../gateway/GatewayClient';

type People = Pick<AppState, 'contacts' | 'blockedPeers'>;

/** Strangers who merely wrote are no friends yet. */
export const presenceAudience = ({ contacts, blockedPeers }: People) =>
  deviceSettings.presenceMode.get() === 'hidden'
    ? []
    : presenceAudienceDids(
        contacts.filter((contact) => !contact.unconfirmed),
        blockedPeers.map((blocked) => blocked.did),
      );

export const publishPresence = (people: People, gateway: Pick<GatewayClient, 'publishPresence'>): void =>
  gateway.publishPresence(deviceSettings.presenceMode.get(), presenceAudience(people));
