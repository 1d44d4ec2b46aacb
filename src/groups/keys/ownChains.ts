/**
 * Who has which of the user's own keys for a group. A key is a chain, named by each ciphertext. Everybody who is sent something
 * must have been handed its chain; whoever could not be reached stays noted until they have it, though newer chains have followed.
 */
import type { SenderKeyDistribution } from '../../crypto/actions';
import { normalizeDid } from '../../foundation/did';
import type { Did, Time } from '../../foundation/records';

/** As receivers do. */
export const MAX_CHAINS = 100;

/** "owed": something was sent that they cannot read without it. */
export type Holder = 'due' | 'owed' | 'has';
export type OwnChain = {
  id: string;
  epoch: number;
  /**
   * The key itself, as it was when the next chain took its place, sealed by the crypto worker. That of the chain in use lies in the
   * worker alone.
   */
  sealed?: string;
  holders: Readonly<Record<Did, Holder>>;
  /** Who asked for it and was given it once more. If that does not help them, the chain itself is of no use. */
  answered: readonly Did[];
  /** Nothing was sent with it yet. */
  isUnused?: true;
  /** When the next chain took its place, and who had this one by then, in one text: there may be many of both. */
  replacedAt?: number;
  had?: string;
  /** When the gateway took the last text before the first one with this key. */
  after?: Time;
  /** The same for members who came while it was in use: they get nothing older, whoever asks. */
  cameAfter?: Readonly<Record<Did, Time>>;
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

/** The one in use from now on. Only those former keys count with which something was sent. */
export function withChain(chains: OwnChains, distribution: SenderKeyDistribution, now: number): OwnChains {
  const { id, epoch } = chainOf(distribution);
  if (chains.some((chain) => chain.id === id)) return chains;
  const former = chains.filter(({ isUnused }) => !isUnused).map((chain) => replaced(chain, now));
  const added: OwnChain = { id, epoch, holders: {}, answered: [], isUnused: true };
  return [...former, added].slice(-MAX_CHAINS);
}

export const withSealed = (chains: OwnChains, id: string, sealed: string): OwnChains =>
  changed(chains, id, (chain) => ({ ...chain, sealed }));

/** The user writes there no more, and whoever has a former key may still ask for it. */
export const closed = (chains: OwnChains, now: number): OwnChains =>
  chains.every(({ replacedAt }) => replacedAt !== undefined) ? chains : chains.map((chain) => replaced(chain, now));

/** `after`: when the gateway took the last text before that. */
export const withUse = (chains: OwnChains, id: string, after: Time): OwnChains =>
  changed(chains, id, (chain) => (chain.isUnused ? { ...chain, isUnused: undefined, after } : chain));

export const isHeldBy = ({ holders, had }: OwnChain, did: Did): boolean =>
  holders[did] === 'has' || (had?.includes(did) ?? false);

/** They may be given it once more, since they have lost it. */
export const wasHandedTo = (chain: OwnChain, did: Did): boolean => isHeldBy(chain, did) || chain.answered.includes(did);
export const wasHandedOut = ({ holders, had, answered }: OwnChain): boolean =>
  Boolean(had) || answered.length > 0 || Object.values(holders).includes('has');

/**
 * Whether a text was meant for this member, by the time at which the gateway took it. Undefined if its key is not known here, because the
 * user has a new phone since.
 */
export function wasFor(chains: OwnChains, did: Did, takenAt: Time): boolean | undefined {
  const chain = chains.findLast(({ after = Number.POSITIVE_INFINITY }) => after < takenAt);
  if (!chain) return undefined;
  const isKnown = chain.holders[did] !== undefined || isHeldBy(chain, did);
  return isKnown && takenAt > (chain.cameAfter?.[did] ?? 0);
}

/** Notes who has to get a chain and has not got it yet. `after`: when the gateway took the last text so far. */
export const withDue = (
  chains: OwnChains,
  id: string,
  dids: readonly Did[],
  { isOwed = false, after }: { isOwed?: boolean; after: Time },
): OwnChains => {
  const holder = isOwed ? 'owed' : 'due';
  const isNews = (old?: Holder) => !old || (isOwed && old === 'due');
  return changed(chains, id, (chain) => {
    const news = dids.map(normalizeDid).filter((did) => isNews(chain.holders[did]));
    if (!news.length) return chain;
    const holders = { ...chain.holders, ...Object.fromEntries(news.map((did) => [did, holder])) };
    const came = chain.isUnused ? [] : news.filter((did) => !chain.holders[did]);
    if (!came.length) return { ...chain, holders };
    const cameAfter = { ...chain.cameAfter, ...Object.fromEntries(came.map((did) => [did, after])) };
    return { ...chain, holders, cameAfter };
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

/** Nobody waits for a key that is gone. */
export const waitingFor = ({ holders, replacedAt, sealed }: OwnChain): Did[] =>
  replacedAt === undefined || sealed ? Object.keys(holders).filter((did) => holders[did] !== 'has') : [];
