/** Decides who may start a live broadcast in a group, and whether there is room for another listener. */
import { sameDid, toDidSet } from '../../foundation/did';
import type { Did } from '../../foundation/records';
import { translate } from '../../foundation/translate';

/** People who may start live broadcasts in any group. */
export const PRIVILEGED_LIVE_HOST_DIDS: readonly Did[] = [];
export const LIVE_AUDIENCE_LIMIT = 25;

type Host = { myDid: Did; isGroupOwner?: boolean; isKOL?: boolean };
type Answer = { allowed: true } | { allowed: false; reason: string };

export function createLiveRoomPolicy(privileged: readonly Did[] = PRIVILEGED_LIVE_HOST_DIDS) {
  const customAllowedDids = toDidSet(privileged);
  return {
    canStartBroadcast({ myDid, isGroupOwner = false, isKOL = false }: Host): Answer & { isHostPrivileged: boolean } {
      if (!myDid) return { allowed: false, reason: translate('live.needIdentity'), isHostPrivileged: false };
      const isKnown = [...customAllowedDids].some((did) => sameDid(did, myDid));
      if (isKnown || isGroupOwner || isKOL) return { allowed: true, isHostPrivileged: true };
      return { allowed: false, reason: translate('live.hostsOnly'), isHostPrivileged: false };
    },

    canJoinAudience: (audienceCount: number): Answer =>
      audienceCount < LIVE_AUDIENCE_LIMIT
        ? { allowed: true }
        : { allowed: false, reason: translate('live.isFull', { n: LIVE_AUDIENCE_LIMIT }) },

    /** Allows a person to start live broadcasts until the app is closed. */
    grantHostPrivilege(did: Did): void {
      for (const one of toDidSet([did])) customAllowedDids.add(one);
    },
  };
}
