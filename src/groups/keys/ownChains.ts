/**
 * Who has which of the user's own keys for a group. A key is a chain, named by each ciphertext. Everybody who is sent something
 * must have been handed its chain; whoever could not be reached stays noted until they have it, though newer chains have followed.
 */
import type { SenderKeyDistribution } from '../../crypto/actions';
import type { Kv } from '../../device/kv';
import type { KvKey } from '../../device/persistedNames';
import type { SharedClock } from '../../foundation/clock';
import { normalizeDid } from '../../foundation/did';
import { readDid, readFields, readList, readNumber, readText, readTime } from '../../foundation/readers';
import type { Did, GroupId } from '../../foundation/records';

export const SENDER_KEY_OUTBOX_KEY: KvKey = 'halvex_sk_outbox_v1';
/** As long as gateways keep mail: until then somebody may ask for what opens it, on a new device perhaps all at once. */
const FORMER_KEPT_MS = 30 * 86_400_000;
/** So many are kept whatever the clock says, and never more than that: as receivers do. */
const [MIN_CHAINS, MAX_CHAINS] = [5, 100];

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
  /** Nothing was sent with it yet. */
  isUnused?: true;
  /** When the next chain took its place, and who had this one by then, in one text: there may be many of both. */
  replacedAt?: number;
  had?: string;
};
/** Oldest first: the last one is in use. */
export type OwnChains = readonly OwnChain[];

export const chainOf = (distribution: SenderKeyDistribution) => ({
  id: distribution.chain_id,
  epoch: Number(distribution.epoch),
});

/** The same list when nothing changed. */
function changed(chains: OwnChains, id: string, change: (chain: OwnChain) => OwnChain): OwnChains {
  const next = chains.map((chain) => (chain.id === id ? change(chain) : chain));
  return next.some((chain, i) => chain !== chains[i]) ? next : chains;
}

/** Who has not got it yet, and was sent nothing with it, needs it no longer. */
function replaced(chain: OwnChain, now: number): OwnChain {
  if (chain.replacedAt !== undefined) return chain;
  const holders = Object.entries(chain.holders);
  const had = holders.flatMap(([did, holder]) => (holder === 'has' ? did : []));
  const owed = holders.filter(([, holder]) => holder === 'owed');
  return { ...chain, holders: Object.fromEntries(owed), replacedAt: now, had: had.join(' ') };
}

/** Only those former keys count with which something was sent. */
export function withChain(chains: OwnChains, distribution: SenderKeyDistribution, now: number): OwnChains {
  const { id, epoch } = chainOf(distribution);
  if (chains.some((chain) => chain.id === id)) return changed(chains, id, (chain) => ({ ...chain, distribution }));
  const former = chains
    .filter(({ isUnused }) => !isUnused)
    .map((chain) => replaced(chain, now))
    .filter(({ replacedAt }, i, { length }) => length - i < MIN_CHAINS || now - replacedAt! < FORMER_KEPT_MS);
  const added: OwnChain = { id, epoch, distribution, holders: {}, answered: [], isUnused: true };
  return [...former, added].slice(-MAX_CHAINS);
}

/** The user writes there no more, and whoever has a former key may still ask for it. */
export const closed = (chains: OwnChains, now: number): OwnChains =>
  chains.every(({ replacedAt }) => replacedAt !== undefined) ? chains : chains.map((chain) => replaced(chain, now));

export const withUse = (chains: OwnChains, id: string): OwnChains =>
  changed(chains, id, (chain) => (chain.isUnused ? { ...chain, isUnused: undefined } : chain));

export const isHeldBy = ({ holders, had }: OwnChain, did: Did): boolean =>
  holders[did] === 'has' || (had?.includes(did) ?? false);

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
  return {
    id,
    epoch,
    distribution: distribution as SenderKeyDistribution,
    holders: holders as never,
    answered: readList(fields?.answered, 1_000, readDid) ?? [],
    isUnused: fields?.isUnused === true || undefined,
    replacedAt: readTime(fields?.replacedAt),
    had: readText(fields?.had),
  };
}
const readChains = (stored: unknown): OwnChains => readList(stored, MAX_CHAINS, readChain) ?? [];

export function createOwnChains(kv: Kv, clock: Pick<SharedClock, 'isOver'>) {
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

    /** The groups in which somebody still waits for a key. Those that the user has left are forgotten in the end. */
    async unfinished(): Promise<GroupId[]> {
      const records = await kv.getMany({ prefix: `${SENDER_KEY_OUTBOX_KEY}:` });
      const isOver = ({ replacedAt = Infinity }: OwnChain) => clock.isOver(replacedAt + FORMER_KEPT_MS);
      const waiting: GroupId[] = [];
      for (const [key, stored] of records) {
        const chains = readChains(stored);
        if (chains.length && chains.every(isOver)) await kv.delete(key);
        else if (chains.some((chain) => waitingFor(chain).length))
          waiting.push(key.slice(SENDER_KEY_OUTBOX_KEY.length + 1));
      }
      return waiting;
    },
  };
}
