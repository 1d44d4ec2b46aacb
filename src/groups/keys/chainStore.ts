/**
 * The user's own keys for groups at rest. The one in use lies in the crypto worker alone: its copy would open whatever was written
 * since it began. Those before it are sealed like the worker's own records, for as long as somebody may ask for them. Two records for
 * each group: the first is in the form of former versions, whose tabs may be open beside this one, and who have no use for the second.
 */
import type { SenderKeyDistribution } from '../../crypto/actions';
import type { Kv, KvRecordKey } from '../../device/kv';
import type { KvKey } from '../../device/persistedNames';
import type { SharedClock } from '../../foundation/clock';
import { normalizeDid } from '../../foundation/did';
import { readDid, readFields, readList, readNumber, readText, readTime } from '../../foundation/readers';
import type { GroupId } from '../../foundation/records';
import type { Session } from '../../messaging/session';
import { GROUP_RETRY_TTL_MS, MAIL_LIFETIME_MS } from './lateMessageStore';
import { chainOf, MAX_CHAINS, type OwnChain, type OwnChains, waitingFor, withChain, withSealed } from './ownChains';

export const SENDER_KEY_OUTBOX_KEY: KvKey = 'halvex_sk_outbox_v1';

/** So long after the next one took its place somebody may find a text that needs it, and ask. */
const FORMER_KEPT_MS = MAIL_LIFETIME_MS + GROUP_RETRY_TTL_MS;

function readChain(value: unknown): OwnChain | null {
  const fields = readFields(value);
  const [id, epoch] = [readText(fields?.id), readNumber(fields?.epoch)];
  const [distribution, holders] = [readFields(fields?.distribution), readFields(fields?.holders)];
  if (!id || epoch === undefined || !distribution || !holders) return null;
  return {
    id,
    epoch,
    sealed: readText(distribution.sealed),
    clear: distribution.chain ? (distribution as SenderKeyDistribution) : undefined,
    holders: holders as never,
    answered: readList(fields?.answered, 1_000, readDid) ?? [],
    isUnused: fields?.isUnused === true || undefined,
    replacedAt: readTime(fields?.replacedAt),
    had: readText(fields?.had),
  };
}

/** Former versions drop a chain without a `distribution`, and ask the worker for the key of the one that this names. */
const writeChain = (group_id: GroupId, { sealed, clear, ...chain }: OwnChain) => ({
  ...chain,
  distribution: clear ?? { group_id, chain_id: chain.id, epoch: chain.epoch, sealed },
});

const isPutAway = ({ replacedAt, sealed }: OwnChain) => replacedAt !== undefined && sealed !== undefined;

const isSame = (some: OwnChains, others: OwnChains) =>
  some.length === others.length && some.every((chain, i) => chain === others[i]);

type Deps = {
  services: { session: { crypto: Pick<Session['crypto'], 'seal' | 'unseal' | 'groupSenderDistribution'> } | null };
  kv: Kv;
  clock: Pick<SharedClock, 'isOver' | 'moment'>;
};

export function createChainStore({ services, kv, clock }: Deps) {
  const keysOf = (groupId: GroupId): [inUse: KvRecordKey, former: KvRecordKey] => {
    const id = normalizeDid(groupId);
    return [`${SENDER_KEY_OUTBOX_KEY}:${id}`, `${SENDER_KEY_OUTBOX_KEY}:former:${id}`];
  };
  function readChains(groupId: GroupId, stored: ReadonlyMap<KvRecordKey, unknown>): OwnChains {
    const [inUse, former] = keysOf(groupId);
    const lists = [readFields(stored.get(former))?.chains, stored.get(inUse)];
    return lists.flatMap((list) => readList(list, MAX_CHAINS, readChain) ?? []);
  }

  async function update(groupId: GroupId, change: (chains: OwnChains) => OwnChains): Promise<OwnChains> {
    const [inUse, former] = keysOf(groupId);
    let next: OwnChains = [];
    await kv.updateMany([inUse, former], (stored) => {
      const chains = readChains(groupId, stored);
      next = change(chains);
      const parts: [KvRecordKey, (chain: OwnChain) => boolean, (list: unknown[]) => unknown][] = [
        [inUse, (chain) => !isPutAway(chain), (list) => list],
        // No list: former versions would look for people in it who wait.
        [former, isPutAway, (list) => ({ chains: list })],
      ];
      return parts.flatMap(([key, belongs, write]): [KvRecordKey, unknown][] => {
        const part = next.filter(belongs);
        if (isSame(part, chains.filter(belongs))) return [];
        return [[key, part.length ? write(part.map((chain) => writeChain(groupId, chain))) : null]];
      });
    });
    return next;
  }

  const present = (groupId: GroupId) => services.session!.crypto.groupSenderDistribution(groupId);
  const seal = (key: SenderKeyDistribution) => services.session!.crypto.seal(JSON.stringify(key));

  /** No key lies here in the clear, and each that is not in use any more lies here. */
  async function tidy(groupId: GroupId, chains: OwnChains): Promise<OwnChains> {
    const isUntidy = ({ replacedAt, sealed, clear }: OwnChain) => clear || (replacedAt !== undefined && !sealed);
    if (!services.session || !chains.some(isUntidy)) return chains;
    const inWorker = await present(groupId);
    const isInWorker = ({ id }: OwnChain) => id === chainOf(inWorker).id;
    const sealed = new Map<string, string>();
    for (const chain of chains.filter(isUntidy)) {
      // As the worker has it now, it opens no more than the last messages.
      const key = isInWorker(chain) ? inWorker : chain.clear;
      if (key && (chain.replacedAt !== undefined || !isInWorker(chain))) sealed.set(chain.id, await seal(key));
    }
    return update(groupId, (all) => {
      const next = [...sealed].reduce((some, [id, text]) => withSealed(some, id, text), all);
      const isInUse = (chain: OwnChain) => isInWorker(chain) && chain.replacedAt === undefined;
      return next.map((chain) => (chain.clear && isInUse(chain) ? { ...chain, clear: undefined } : chain));
    });
  }

  return {
    update,
    tidy,
    read: async (groupId: GroupId): Promise<OwnChains> => readChains(groupId, await kv.getMany(keysOf(groupId))),

    /** To be called before the next one begins: from then on the worker has it no more. A power cut must not take it, either. */
    async keep(groupId: GroupId, key: SenderKeyDistribution): Promise<void> {
      const sealed = await seal(key);
      const now = clock.moment().steady;
      await update(groupId, (all) => withSealed(withChain(all, key, now), chainOf(key).id, sealed));
      await kv.flush();
    },

    /** What opens the messages of a chain; null for one that is gone. */
    async keyOf(groupId: GroupId, chain: OwnChain): Promise<SenderKeyDistribution | null> {
      const { id, sealed, clear } = chain;
      // The worker makes a key where it has none.
      const inWorker = isPutAway(chain) ? null : await present(groupId);
      if (inWorker && chainOf(inWorker).id === id) return inWorker;
      const text = sealed && (await services.session!.crypto.unseal(sealed));
      return text ? JSON.parse(text) : (clear ?? null);
    },

    /** Looks through all groups, also those where nobody writes, and answers in which of them somebody still waits for a key. */
    async lookThrough(): Promise<GroupId[]> {
      const records = await kv.getMany({ prefix: `${SENDER_KEY_OUTBOX_KEY}:` });
      const groupIds = new Set([...records.keys()].map((key) => key.slice(key.indexOf('did:'))));
      const isKept = ({ replacedAt = Infinity }: OwnChain) => !clock.isOver(replacedAt + FORMER_KEPT_MS);
      const waiting: GroupId[] = [];
      for (const groupId of groupIds) {
        let chains = readChains(groupId, records);
        try {
          if (!chains.every(isKept)) chains = await update(groupId, (all) => all.filter(isKept));
          chains = await tidy(groupId, chains);
        } catch (error) {
          // The disk may be full: then it stays as it is.
          console.warn('[Groups] own keys not cleared up yet', error);
        }
        if (chains.some((chain) => waitingFor(chain).length)) waiting.push(groupId);
      }
      return waiting;
    },
  };
}
