/** Who is online among the contacts, and how that reads. */
import { normalizeDid } from './did';
import type { Contact, Did, PresenceState } from './records';
import { translate } from './translate';

const STATE_KEYS = {
  online: 'presence.online',
  '1h': 'presence.withinHour',
  today: 'presence.today',
  '3d': 'presence.within3d',
} as const;

export const presenceLabel = (state: PresenceState | undefined): string =>
  translate(state && Object.hasOwn(STATE_KEYS, state) ? STATE_KEYS[state] : 'common.offline');

type Peer = Pick<Contact, 'did' | 'isAi' | 'isGroup'>;

/** Whether somebody is online, by what the gateway says of each normalised DID. */
export const isContactOnline = (
  { did, isAi, isGroup }: Peer,
  presenceByDid: Readonly<Record<Did, PresenceState>>,
): boolean => !isAi && !isGroup && presenceByDid[normalizeDid(did)] === 'online';
