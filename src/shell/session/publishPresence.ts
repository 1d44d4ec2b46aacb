/**
 * Tells the gateway who may see that the user is online, and who the user's other friends are. Calls from any of them ring even while the
 * app is closed.
 */
import { deviceSettings } from '../../device/deviceSettings';
import type { AppState } from '../../foundation/app';
import { normalizeDid } from '../../foundation/did';
import type { GatewayClient } from '../../gateway/GatewayClient';
import { isBlocked } from '../../messaging/contacts/blocklist';
import { selectFriends } from '../../messaging/contacts/selectFriends';

type People = Pick<AppState, 'contacts' | 'blockedPeers' | 'myIdentity' | 'friendReqs'>;

export function presenceOf(people: People): Parameters<GatewayClient['publishPresence']> {
  const mode = deviceSettings.presenceMode.get();
  const friends = selectFriends(people).map(({ did }) => normalizeDid(did));
  // Calls from people to whom the user has sent a friend request ring, too. They may have accepted the request, and call before this device
  // knows that.
  const asked = people.friendReqs
    .filter(({ did, direction }) => direction === 'out' && !isBlocked(people.blockedPeers, did))
    .map(({ did }) => normalizeDid(did));
  return mode === 'hidden' ? [mode, [], [...friends, ...asked]] : [mode, friends, asked];
}

export const publishPresence = (people: People, gateway: Pick<GatewayClient, 'publishPresence'>): void =>
  gateway.publishPresence(...presenceOf(people));
