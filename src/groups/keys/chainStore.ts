/**
 * The user's own keys for groups at rest. The one in use lies in the crypto worker alone: its copy would open whatever was written
 * since it began. Those before it are sealed like the worker's own records, for as long as somebody may ask for them.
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
  const readChains = (stored: unknown): OwnChains => readList(stored, MAX_CHAINS, readChain) ?? [];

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

  /** Each key that is not in use any more lies here. As the worker has it now, it opens no more than the last messages. */
  async function tidy(groupId: GroupId, chains: OwnChains): Promise<OwnChains> {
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
    tidy,
    read: async (groupId: GroupId): Promise<OwnChains> => readChains(await kv.get(keyFor(groupId))),

    /** To be called before the next one begins: from then on the worker has it no more. A power cut must not take it, either. */
    async keep(groupId: GroupId, key: SenderKeyDistribution): Promise<void> {
      const sealed = await seal(key);
      await update(groupId, (all) => withSealed(withChain(all, key, now()), chainOf(key).id, sealed));
      await kv.flush();
    },

    /** What opens the messages of a chain; null for one that is gone. */
    async keyOf(groupId: GroupId, chain: OwnChain): Promise<SenderKeyDistribution | null> {
      const { id, sealed } = chain;
      // The worker makes a key where it has none.
      const inWorker = isPutAway(chain) ? null : await present(groupId);
      if (inWorker && chainOf(inWorker).id === id) return inWorker;
      const text = sealed && (await services.session!.crypto.unseal(sealed));
      return text ? JSON.parse(text) : null;
    },

    /** Looks through all groups, also those where nobody writes, and answers in which of them somebody still waits for a key. */
    async lookThrough(): Promise<GroupId[]> {
      const records = await kv.getMany({ prefix: `${SENDER_KEY_OUTBOX_KEY}:` });
      const isKept = ({ replacedAt = Infinity }: OwnChain) => !clock.isOver(replacedAt + FORMER_KEPT_MS);
      const waiting: GroupId[] = [];
      for (const [key, stored] of records) {
        const groupId = key.slice(SENDER_KEY_OUTBOX_KEY.length + 1);
        let chains = readChains(stored);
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
