/**
 * The user's sender keys of a group, with the members who have received each key and those who still need it. Each message names the id of
 * its key (`chain_id`). If a member could not be reached, the key is still sent to them later, even if newer keys have replaced it.
 */
import type { SenderKeyDistribution } from '../../crypto/actions';
import { normalizeDid } from '../../foundation/did';
import type { Did, Time } from '../../foundation/records';

/** How many of the user's sender keys are stored for a group. Receivers also keep this many keys of each sender. */
export const MAX_STORED_OWN_ENCRYPTION_KEYS_PER_GROUP = 100;

/**
 * Whether a member has received a key. "has": yes. "due": not yet. "owed": not yet, and a message that was already sent to the member can
 * only be decrypted with it.
 */
export type Holder = 'due' | 'owed' | 'has';
export type OwnChain = {
  id: string;
  epoch: number;
  /**
   * A copy of the key from the moment at which the next key replaced it, encrypted by the crypto worker. Undefined for the key in use,
   * which only the crypto worker has.
   */
  sealed?: string;
  holders: Readonly<Record<Did, Holder>>;
  /**
   * Members who asked for the key although they had received it, and were sent it again. If one of them asks once more, the key itself is
   * unusable.
   */
  answered: readonly Did[];
  /** Set as long as no message was encrypted with this key. */
  isUnused?: true;
  /** The time at which the next sender key replaced this one. */
  replacedAt?: number;
  /** The members who had received this key when a newer one replaced it, joined in one string to save space. */
  had?: string;
  /** When the gateway accepted the user's last message before this key was first used. */
  after?: Time;
  /**
   * For members who joined while this key was in use: when the gateway accepted the last message that the user sent before they joined.
   * These members are sent neither that message nor older ones.
   */
  cameAfter?: Readonly<Record<Did, Time>>;
};
/** The user's keys for one group, from the oldest to the one in use. */
export type OwnChains = readonly OwnChain[];

export const chainOf = (distribution: SenderKeyDistribution) => ({
  id: distribution.chain_id,
  epoch: Number(distribution.epoch),
});

/** Applies `change` to the sender key with this id. Returns the same list if nothing has changed. */
function changed(chains: OwnChains, id: string, change: (chain: OwnChain) => OwnChain): OwnChains {
  const next = chains.map((chain) => (chain.id === id ? change(chain) : chain));
  return next.some((chain, i) => chain !== chains[i]) ? next : chains;
}

/** Marks a sender key as replaced. Members who have not got it yet still need it only if a message was sent to them with it. */
function replaced(chain: OwnChain, now: number): OwnChain {
  if (chain.replacedAt !== undefined) return chain;
  const holders = Object.entries(chain.holders);
  const had = holders.flatMap(([did, holder]) => (holder === 'has' ? did : []));
  const owed = holders.filter(([, holder]) => holder === 'owed');
  return { ...chain, holders: Object.fromEntries(owed), replacedAt: now, had: had.join(' ') };
}

/** Adds a new sender key, which is in use from now on. Former keys with which nothing was sent are dropped. */
export function withChain(chains: OwnChains, distribution: SenderKeyDistribution, now: number): OwnChains {
  const { id, epoch } = chainOf(distribution);
  if (chains.some((chain) => chain.id === id)) return chains;
  const former = chains.filter(({ isUnused }) => !isUnused).map((chain) => replaced(chain, now));
  const added: OwnChain = { id, epoch, holders: {}, answered: [], isUnused: true };
  return [...former, added].slice(-MAX_STORED_OWN_ENCRYPTION_KEYS_PER_GROUP);
}

export const withSealed = (chains: OwnChains, id: string, sealed: string): OwnChains =>
  changed(chains, id, (chain) => ({ ...chain, sealed }));

/** Marks all keys as replaced, because the user no longer writes in this group. Its members may still ask for these keys. */
export const withoutKeyInUse = (chains: OwnChains, now: number): OwnChains =>
  chains.every(({ replacedAt }) => replacedAt !== undefined) ? chains : chains.map((chain) => replaced(chain, now));

/**
 * Notes that the user's first message with this sender key has been encrypted. `after`: when the gateway accepted the message before that
 * one. Messages that it accepted later are encrypted with this key.
 */
export const withUse = (chains: OwnChains, id: string, after: Time): OwnChains =>
  changed(chains, id, (chain) => (chain.isUnused ? { ...chain, isUnused: undefined, after } : chain));

export const isHeldBy = ({ holders, had }: OwnChain, did: Did): boolean =>
  holders[did] === 'has' || (had?.includes(did) ?? false);

/** Whether this member has ever received the sender key, even if they have lost it since. */
export const wasHandedTo = (chain: OwnChain, did: Did): boolean => isHeldBy(chain, did) || chain.answered.includes(did);
export const wasHandedOut = ({ holders, had, answered }: OwnChain): boolean =>
  Boolean(had) || answered.length > 0 || Object.values(holders).includes('has');

/**
 * Whether one of the user's messages was meant for this member. `takenAt`: when the gateway accepted the message. Returns undefined if
 * this device does not know the message's key, because the user wrote it on a former phone.
 */
export function wasFor(chains: OwnChains, did: Did, takenAt: Time): boolean | undefined {
  const chain = chains.findLast(({ after = Number.POSITIVE_INFINITY }) => after < takenAt);
  if (!chain) return undefined;
  const isKnown = chain.holders[did] !== undefined || isHeldBy(chain, did);
  return isKnown && takenAt > (chain.cameAfter?.[did] ?? 0);
}

/**
 * Notes that these members have yet to get the sender key. `after`: when the gateway accepted the user's latest message. People who have
 * just joined are sent neither that message nor older ones.
 */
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

/** Notes that a member who had received this sender key asks for it again, so that `finishSoon` sends it once more. */
export const withLost = (chains: OwnChains, id: string, did: Did): OwnChains =>
  changed(chains, id, (chain) => ({
    ...chain,
    holders: { ...chain.holders, [did]: 'due' },
    answered: [...new Set([...chain.answered, did])],
  }));

/** Removes former members from the lists of people who have or still need a key, so that no key is sent to them. */
export function onlyForMembers(chains: OwnChains, members: ReadonlySet<Did>): OwnChains {
  const isIn = ([did]: [Did, unknown]) => members.has(did);
  if (chains.every(({ holders }) => Object.entries(holders).every(isIn))) return chains;
  return chains.map((chain) => ({ ...chain, holders: Object.fromEntries(Object.entries(chain.holders).filter(isIn)) }));
}

/** The members who still need this sender key. Empty if the key is lost. */
export const waitingFor = ({ holders, replacedAt, sealed }: OwnChain): Did[] =>
  replacedAt === undefined || sealed ? Object.keys(holders).filter((did) => holders[did] !== 'has') : [];
