/**
 * Who has which of the user's own keys for a group. A key is a chain, named by each ciphertext. Everybody who is sent something
 * must have been handed its chain; whoever could not be reached stays noted until they have it, though newer chains have followed.
 */
import type { SenderKeyDistribution } from '../../crypto/actions';
import type { Kv } from '../../device/kv';
import type { KvKey } from '../../device/persistedNames';
import { normalizeDid } from '../../foundation/did';
import { readFields, readList, readNumber, readText } from '../../foundation/readers';
import type { Did, GroupId } from '../../foundation/records';

export const SENDER_KEY_OUTBOX_KEY: KvKey = 'halvex_sk_outbox_v1';
/** As many as receivers keep of one sender. */
const MOST_CHAINS = 5;

/** "owed": something was sent that they cannot read without it. */
export type Holder = 'due' | 'owed' | 'has';
export type OwnChain = {
  id: string;
  epoch: number;
  /** As it was when the next chain took its place. */
  distribution: SenderKeyDistribution;
  holders: Readonly<Record<Did, Holder>>;
  /** Who asked for it and was given it once more. If that does not help them, the chain itself is of no use. */
  answered: readonly Did[];
};
/** Oldest first: the last one is in use. */
export type OwnChains = readonly OwnChain[];

export const chainOf = (distribution: SenderKeyDistribution) => ({
  id: String(distribution.chain_id),
  epoch: Number(distribution.epoch),
});

/** The same list when nothing changed. */
function changed(chains: OwnChains, id: string, change: (chain: OwnChain) => OwnChain): OwnChains {
  const next = chains.map((chain) => (chain.id === id ? change(chain) : chain));
  return next.some((chain, i) => chain !== chains[i]) ? next : chains;
}

/** Who has not got an older one yet, and was sent nothing with it, needs it no longer. */
export function withChain(chains: OwnChains, distribution: SenderKeyDistribution): OwnChains {
  const { id, epoch } = chainOf(distribution);
  if (chains.some((chain) => chain.id === id)) return changed(chains, id, (chain) => ({ ...chain, distribution }));
  const older = chains.map((chain) => ({
    ...chain,
    holders: Object.fromEntries(Object.entries(chain.holders).filter(([, holder]) => holder !== 'due')),
  }));
  return [...older, { id, epoch, distribution, holders: {}, answered: [] }].slice(-MOST_CHAINS);
}

/** Notes who has to get a chain and has not got it yet. */
export const withDue = (chains: OwnChains, id: string, dids: readonly Did[], { isOwed = false } = {}): OwnChains => {
  const holder = isOwed ? 'owed' : 'due';
  const isNews = (old?: Holder) => !old || (isOwed && old === 'due');
  return changed(chains, id, (chain) => {
    const news = dids.map(normalizeDid).filter((did) => isNews(chain.holders[did]));
    if (!news.length) return chain;
    return { ...chain, holders: { ...chain.holders, ...Object.fromEntries(news.map((did) => [did, holder])) } };
  });
};

export const withHanded = (chains: OwnChains, id: string, dids: readonly Did[]): OwnChains =>
  changed(chains, id, (chain) => ({
    ...chain,
    holders: { ...chain.holders, ...Object.fromEntries(dids.map((did) => [did, 'has' as const])) },
  }));

/** Somebody has it, and asks for it all the same. */
export const withLost = (chains: OwnChains, id: string, did: Did): OwnChains =>
  changed(chains, id, (chain) => ({
    ...chain,
    holders: { ...chain.holders, [did]: 'due' },
    answered: [...new Set([...chain.answered, did])],
  }));

/** Nobody gets a key who does not belong to the group. */
export function among(chains: OwnChains, members: ReadonlySet<Did>): OwnChains {
  const isIn = ([did]: [Did, unknown]) => members.has(did);
  if (chains.every(({ holders }) => Object.entries(holders).every(isIn))) return chains;
  return chains.map((chain) => ({ ...chain, holders: Object.fromEntries(Object.entries(chain.holders).filter(isIn)) }));
}

export const waitingFor = ({ holders }: OwnChain): Did[] =>
  Object.keys(holders).filter((did) => holders[did] !== 'has');

function readChain(value: unknown): OwnChain | null {
  const fields = readFields(value);
  const [id, epoch] = [readText(fields?.id), readNumber(fields?.epoch)];
  const [distribution, holders] = [readFields(fields?.distribution), readFields(fields?.holders)];
  if (!id || epoch === undefined || !distribution || !holders) return null;
  const answered = readList(fields?.answered, 1_000, (did) => readText(did)) ?? [];
  return { id, epoch, distribution: distribution as SenderKeyDistribution, holders: holders as never, answered };
}
const readChains = (stored: unknown): OwnChains => readList(stored, MOST_CHAINS, readChain) ?? [];

export function createOwnChains(kv: Kv) {
  const keyOf = (groupId: GroupId) => `${SENDER_KEY_OUTBOX_KEY}:${normalizeDid(groupId)}` as const;
  return {
    read: async (groupId: GroupId): Promise<OwnChains> => readChains(await kv.get(keyOf(groupId))),

    async update(groupId: GroupId, change: (chains: OwnChains) => OwnChains): Promise<OwnChains> {
      let result: OwnChains = [];
      await kv.update(keyOf(groupId), (stored) => {
        const chains = readChains(stored);
        result = change(chains);
        return result === chains ? undefined : result;
      });
      return result;
    },

    /** The groups in which somebody still waits for a key. */
    async unfinished(): Promise<GroupId[]> {
      const records = await kv.getMany({ prefix: `${SENDER_KEY_OUTBOX_KEY}:` });
      return [...records]
        .filter(([, chains]) => readChains(chains).some((chain) => waitingFor(chain).length))
        .map(([key]) => key.slice(SENDER_KEY_OUTBOX_KEY.length + 1));
    },

    forget: (groupId: GroupId): Promise<void> => kv.delete(keyOf(groupId)),
  };
}
export type OwnChainStore = ReturnType<typeof createOwnChains>;
