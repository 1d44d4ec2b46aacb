/** The stored contact list and the safety numbers that the user confirmed. */
import type { Kv } from '../../device/kv';
import { normalizeDid } from '../../foundation/did';
import type { Contact, Did, VerifiedPeer } from '../../foundation/records';
import { dispatchWindowEvent } from '../../foundation/windowEvents';
import { inTurn } from '../inTurn';
import { storedContactFields } from './contactFields';
import { mergeContacts } from './mergeContacts';
import { byNormalDid, storedMap } from './storedMap';
import { storedRecords } from './storedRecords';

export const CONTACTS_KEY = 'halvex_contacts_v1';
export const VERIFIED_KEY = 'halvex_verified_v1';

export type VerifiedPeers = Readonly<Record<Did, VerifiedPeer>>;

const records = storedRecords<Contact>(
  storedContactFields,
  (contact) => contact.did,
  // One tab may have seen no more than a message of somebody whom another has just made a friend.
  (joined, mine, theirs) => ({ ...joined, unconfirmed: mine.unconfirmed && theirs.unconfirmed }),
);

export const joinContacts = records.join;

/** Of several records of one DID the newest wins, the last of equally old ones. */
export const normalizeVerifiedPeers = (map: unknown): VerifiedPeers =>
  byNormalDid<VerifiedPeer>(map, (value, earlier) => {
    if (!value || typeof value !== 'object') return earlier;
    const peer = value as VerifiedPeer;
    return earlier && (earlier.verifiedAt || 0) > (peer.verifiedAt || 0) ? earlier : peer;
  });

export const verifiedRecordFor = (verified: VerifiedPeers, did: Did): VerifiedPeer | undefined =>
  verified[normalizeDid(did)];

export function createContactStore({ kv }: { kv: Kv }) {
  /** As this tab first loaded or last wrote it; nothing is written before that. */
  let known: readonly Contact[] | null = null;
  const next = inTurn();
  const verified = storedMap(kv, VERIFIED_KEY, normalizeVerifiedPeers);

  return {
    async loadContacts(): Promise<readonly Contact[]> {
      const stored = await kv.get(CONTACTS_KEY);
      const loaded = mergeContacts(Array.isArray(stored) ? stored : []);
      known ??= loaded;
      return loaded;
    },

    /**
     * Resolves with the list as it is now: the same one, unless another tab changed something.
     * Nothing is written, and no event sent, when nothing changed: each one uploads the account's copy.
     */
    saveContacts: (contacts: readonly Contact[]): Promise<readonly Contact[]> =>
      next(async () => {
        const before = known;
        if (!before) throw new Error('The stored contacts are not loaded');
        const mine = mergeContacts(contacts);
        let joined: readonly Contact[] = mine;
        let written = false;
        await kv.update(CONTACTS_KEY, (stored) => {
          const theirs = mergeContacts(Array.isArray(stored) ? stored : []);
          joined = records.join(before, theirs, mine);
          written = !stored || !records.isAlike(joined, theirs);
          return written ? joined.map(records.toStored) : undefined;
        });
        known &&= joined;
        if (written) dispatchWindowEvent('halvex:contacts:saved');
        return joined === mine ? contacts : joined;
      }),

    loadVerified: verified.load,
    async saveVerified(peers: VerifiedPeers): Promise<void> {
      await verified.save(peers);
      dispatchWindowEvent('halvex:verified:saved');
    },
    async clearVerified(did: Did): Promise<void> {
      await kv.update(VERIFIED_KEY, (stored) => {
        const { [normalizeDid(did)]: peer, ...others } = normalizeVerifiedPeers(stored);
        return peer ? others : undefined;
      });
      dispatchWindowEvent('halvex:verified:saved');
    },

    forget() {
      known = null;
      verified.forget();
    },
  };
}

export type ContactStore = ReturnType<typeof createContactStore>;

declare module '../../foundation/app' {
  interface Services {
    contactStore: ContactStore;
  }
}
