/** Tells the gateway who may see that the user is online. */
import { deviceSettings } from '../../device/deviceSettings';
import type { AppState } from '../../foundation/app';
import { normalizeDid } from '../../foundation/did';
import type { Did } from '../../foundation/records';
import type { GatewayClient } from '../../gateway/GatewayClient';
import { selectFriends } from '../../messaging/contacts/selectFriends';

type People = Pick<AppState, 'contacts' | 'blockedPeers' | 'myIdentity'>;

export const presenceAudience = (people: People): Did[] =>
  deviceSettings.presenceMode.get() === 'hidden' ? [] : selectFriends(people).map(({ did }) => normalizeDid(did));

export const publishPresence = (people: People, gateway: Pick<GatewayClient, 'publishPresence'>): void =>
  gateway.publishPresence(deviceSettings.presenceMode.get(), presenceAudience(people));
