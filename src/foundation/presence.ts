/** Says which contacts are online, and when the other contacts were last seen. */
import { normalizeDid } from './did';
import type { Contact, Did, PresenceState } from './records';
import { translate } from './translate';

const ONLINE_STATUS_TRANSLATION_KEYS = {
  online: 'presence.online',
  '1h': 'presence.withinHour',
  today: 'presence.today',
  '3d': 'presence.within3d',
} as const;

export const presenceLabel = (state: PresenceState | undefined): string =>
  translate(
    state && Object.hasOwn(ONLINE_STATUS_TRANSLATION_KEYS, state)
      ? ONLINE_STATUS_TRANSLATION_KEYS[state]
      : 'common.offline',
  );

type Peer = Pick<Contact, 'did' | 'isAi' | 'isGroup'>;

/** Whether a contact is online. `presenceByDid` has what the gateway says about each person, by normalised DID. */
export const isContactOnline = (
  { did, isAi, isGroup }: Peer,
  presenceByDid: Readonly<Record<Did, PresenceState>>,
): boolean => !isAi && !isGroup && presenceByDid[normalizeDid(did)] === 'online';
