/**
 * Stores the user's sender keys of each group. The key in use stays in the crypto worker, because a stored copy of it could decrypt
 * everything that the user writes with it from then on. Replaced keys are stored encrypted, for as long as members may ask for them.
 */
import type { SenderKeyDistribution } from '../../crypto/actions';
import type { Kv, KvRecordKey } from '../../device/kv';
import type { KvKey } from '../../device/persistedNames';
import type { SharedClock } from '../../foundation/clock';
import { normalizeDid } from '../../foundation/did';
import { readDid, readFields, readList, readNumber, readText, readTime } from '../../foundation/readers';
import type { GroupId } from '../../foundation/records';
import type { Session } from '../../messaging/session';
import { ASSUMED_LIFETIME_OF_UNDELIVERED_ENVELOPES_AT_GATEWAY_MS, GROUP_RETRY_TTL_MS } from './lateMessageStore';
import {
  chainOf,
  MAX_STORED_OWN_ENCRYPTION_KEYS_PER_GROUP,
  type OwnChain,
  type OwnChains,
  waitingFor,
  withChain,
  withSealed,
} from './ownChains';

export const SENDER_KEY_OUTBOX_KEY: KvKey = 'halvex_sk_outbox_v1';

/** How long a replaced sender key is kept. Until then, a member may still receive a message that needs the key, and ask for the key. */
const DELETE_OWN_REPLACED_GROUP_KEY_AFTER_MS =
  ASSUMED_LIFETIME_OF_UNDELIVERED_ENVELOPES_AT_GATEWAY_MS + GROUP_RETRY_TTL_MS;

function readChain(value: unknown): OwnChain | null {
  const fields = readFields(value);
  const [id, epoch, holders] = [readText(fields?.id), readNumber(fields?.epoch), readFields(fields?.holders)];
  if (!id || epoch === undefined || !holders) return null;
  return {
    id,
    epoch,
    sealed: readText(fields?.sealed),
    holders: holders as never,
    answered: readList(fields?.answered, 1_000, readDid) ?? [],
    isUnused: fields?.isUnused === true || undefined,
    replacedAt: readTime(fields?.replacedAt),
    had: readText(fields?.had),
    after: readTime(fields?.after),
    cameAfter: readFields(fields?.cameAfter) as OwnChain['cameAfter'],
  };
}

const isPutAway = ({ replacedAt, sealed }: OwnChain) => replacedAt !== undefined && sealed !== undefined;

type Deps = {
  services: { session: { crypto: Pick<Session['crypto'], 'seal' | 'unseal' | 'groupSenderDistribution'> } | null };
  kv: Kv;
  now(): number;
  clock: Pick<SharedClock, 'isOver'>;
};

export function createChainStore({ services, kv, now, clock }: Deps) {
  const keyFor = (groupId: GroupId): KvRecordKey => `${SENDER_KEY_OUTBOX_KEY}:${normalizeDid(groupId)}`;
  const readChains = (stored: unknown): OwnChains =>
    readList(stored, MAX_STORED_OWN_ENCRYPTION_KEYS_PER_GROUP, readChain) ?? [];

  async function update(groupId: GroupId, change: (chains: OwnChains) => OwnChains): Promise<OwnChains> {
    let next: OwnChains = [];
    await kv.update(keyFor(groupId), (stored) => {
      const chains = readChains(stored);
      next = change(chains);
      const isSame = next.length === chains.length && next.every((chain, i) => chain === chains[i]);
      return isSame ? undefined : next.length ? next : null;
    });
    return next;
  }

  const present = (groupId: GroupId) => services.session!.crypto.groupSenderDistribution(groupId);
  const seal = (key: SenderKeyDistribution) => services.session!.crypto.seal(JSON.stringify(key));

  /**
   * If a replaced key has no stored copy yet, stores an encrypted one. The copy can decrypt at most the last 200 messages that were
   * encrypted with this key, because the crypto worker has no older state of it.
   */
  async function sealReplaced(groupId: GroupId, chains: OwnChains): Promise<OwnChains> {
    const isMissing = ({ replacedAt, sealed }: OwnChain) => replacedAt !== undefined && !sealed;
    if (!services.session || !chains.some(isMissing)) return chains;
    const inWorker = await present(groupId);
    const { id } = chainOf(inWorker);
    if (!chains.some((chain) => chain.id === id && isMissing(chain))) return chains;
    const sealed = await seal(inWorker);
    return update(groupId, (all) => withSealed(all, id, sealed));
  }

  return {
    update,
    sealReplaced,
    read: async (groupId: GroupId): Promise<OwnChains> => readChains(await kv.get(keyFor(groupId))),

    /**
     * Stores an encrypted copy of the key in use. Has to be called before a new key replaces it, because the crypto worker then forgets
     * the old one. The copy is written to the disk at once, so that a power cut cannot lose it.
     */
    async keep(groupId: GroupId, key: SenderKeyDistribution): Promise<void> {
      const sealed = await seal(key);
      await update(groupId, (all) => withSealed(withChain(all, key, now()), chainOf(key).id, sealed));
      await kv.flush();
    },

    /** Returns the user's sender key with this chain id. Returns null if the key is lost. */
    async keyOf(groupId: GroupId, chain: OwnChain): Promise<SenderKeyDistribution | null> {
      const { id, sealed } = chain;
      // If a replaced sender key has a stored copy, don't ask the crypto worker: if the worker has no key for the group, it creates a new
      // one.
      const inWorker = isPutAway(chain) ? null : await present(groupId);
      if (inWorker && chainOf(inWorker).id === id) return inWorker;
      const text = sealed && (await services.session!.crypto.unseal(sealed));
      return text ? JSON.parse(text) : null;
    },

    /** Deletes expired keys in all groups, and returns the groups in which members still wait for a key. */
    async cleanUpAllGroups(): Promise<GroupId[]> {
      const records = await kv.getMany({ prefix: `${SENDER_KEY_OUTBOX_KEY}:` });
      const isKept = ({ replacedAt = Infinity }: OwnChain) =>
        !clock.isOver(replacedAt + DELETE_OWN_REPLACED_GROUP_KEY_AFTER_MS);
      const waiting: GroupId[] = [];
      for (const [key, stored] of records) {
        const groupId = key.slice(SENDER_KEY_OUTBOX_KEY.length + 1);
        let chains = readChains(stored);
        try {
          if (!chains.every(isKept)) chains = await update(groupId, (all) => all.filter(isKept));
          chains = await sealReplaced(groupId, chains);
        } catch (error) {
          // To delete expired keys, a shorter list has to be written, which fails if the disk is full. The expired keys then stay stored
          // for now.
          console.warn('[Groups] own keys not cleared up yet', error);
        }
        if (chains.some((chain) => waitingFor(chain).length)) waiting.push(groupId);
      }
      return waiting;
    },
  };
}
