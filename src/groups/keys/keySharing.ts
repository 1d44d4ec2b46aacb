/**
 * Hands the user's own keys to the members of groups, by two rules: the key is as new as the group's epoch, so that whoever has gone
 * cannot read on, and everybody to whom something is sent has been handed the key that it names, or gets it right behind.
 */
import type { GroupCiphertext } from '../../crypto/actions';
import { normalizeDid, toDidSet, withoutDid } from '../../foundation/did';
import { ErrorForUser } from '../../foundation/ErrorForUser';
import { createQueues } from '../../foundation/queues';
import type { ChatMessage, Did, GroupId, GroupRecord, Time } from '../../foundation/records';
import { absencesFrom } from '../../messaging/absences';
import { findGroup, hasAnswered } from '../../messaging/contactList';
import { messagesOf } from '../../messaging/conversations';
import type { Postman } from '../../messaging/sending/postman';
import { isInGap } from '../../protocol/controls/messageControls';
import { senderKeyPayload } from '../../protocol/groups/groupPayloads';
import { isGroupMember } from '../../protocol/groups/roles';
import type { GroupDeps } from '../groupServices';
import { createChainStore, SENDER_KEY_OUTBOX_KEY } from './chainStore';
import { timerToTell } from './groupTimers';
import {
  among,
  chainOf,
  closed,
  isHeldBy,
  type OwnChain,
  waitingFor,
  wasFor,
  wasHandedOut,
  wasHandedTo,
  withChain,
  withDue,
  withHanded,
  withLost,
  withUse,
} from './ownChains';
import { asService } from './payloadOutbox';

/**
 * Members often hand each other keys at the same time, as when all of them write. Each begins with those behind them in one circle, so
 * that of two people only one has to begin a session: the other finds it there.
 */
function inCircle(dids: readonly Did[], me: Did): Did[] {
  const sorted = dids.toSorted();
  return [...sorted.filter((did) => did > me), ...sorted.filter((did) => did < me)];
}

/**
 * Members who had one of the last keys get the next one without waiting for others: these may be invented, and to find that out takes long.
 * Where nobody had one, all are treated alike.
 */
type Share = 'known members' | 'other members';
const SHARES: readonly Share[] = ['known members', 'other members'];
const LATEST_CHAINS = 3;
/** Another tab may renew the key while a message is encrypted. */
const MOST_TRIES = 5;
/** A key that somebody cannot use although they were given it twice. */
const RENEW_EVERY_MS = 600_000;

export function createKeySharing({ store, services, kv, now, clock, locks }: GroupDeps, postman: Postman) {
  const chains = createChainStore({ services, kv, now, clock });
  const renewals = createQueues();
  const inPasses = createQueues();
  const renewedAt = new Map<GroupId, number>();
  /** Chains whose key could not be found: there is nothing to try again soon. */
  const lost = new Set<string>();
  /** Where somebody could not be reached yet. */
  const unfinished = new Map<GroupId, Did[]>();
  let timer: ReturnType<typeof setTimeout> | undefined;

  const othersIn = (group: Pick<GroupRecord, 'members'>) => withoutDid(group.members, store.get().myIdentity?.did);

  /** When the gateway took the last text of the user there. Its clock may be wrong, but not between its own times. */
  const lastTakenIn = (groupId: GroupId): Time =>
    messagesOf(store.get().conversations, groupId).reduce(
      (last, { isSelf, takenAt = 0 }) => (isSelf ? Math.max(last, takenAt) : last),
      0,
    );

  /** The group as shown, if the user may write there. Who has not written to a group of strangers yet gives it nothing. */
  function openGroup(groupId: GroupId): GroupRecord | null {
    const state = store.get();
    const group = findGroup(state.groups, groupId);
    const isOpen = isGroupMember(group, state.myIdentity?.did) && !group?.isClosed && !group?.isProvisional;
    return isOpen && group?.standing !== 'asked' && hasAnswered(state, groupId) ? group! : null;
  }

  function mustBeOpen(groupId: GroupId): GroupRecord {
    const group = openGroup(groupId);
    if (!group) throw new ErrorForUser('sendErr.notInGroup');
    return group;
  }

  /** The chain in use: a new one where somebody has gone since, or where the last one `isUseless`. */
  async function renewed(group: GroupRecord, isUseless: boolean): Promise<OwnChain> {
    const { id, epoch } = group;
    const { crypto } = services.session!;
    const known = (await chains.read(id)).at(-1);
    if (known && known.epoch >= epoch && !isUseless) return known;
    const old = await crypto.groupSenderDistribution(id);
    let present = old;
    while (chainOf(present).epoch < epoch || (isUseless && present.chain_id === old.chain_id)) {
      await chains.keep(id, present);
      const next = Math.max(epoch, chainOf(present).epoch);
      present = await crypto.groupAdvanceEpoch(id, next, present.chain_id);
    }
    return (await chains.update(id, (all) => withChain(all, present, now()))).at(-1)!;
  }
  const currentChain = (group: GroupRecord, isUseless = false): Promise<OwnChain> =>
    renewals(normalizeDid(group.id), () => renewed(mustBeOpen(group.id), isUseless));

  /**
   * Who has gone gets nothing more, and nobody gets a key before the log names them. Whoever has left a group themselves still owes
   * the keys of what they wrote there.
   */
  async function handOver(groupId: GroupId, share: Share): Promise<void> {
    if (findGroup(store.get().groups, groupId)) await services.groupLogs.whenRead(groupId);
    const known = findGroup(store.get().groups, groupId);
    const group = known?.isProvisional || isGroupMember(known, store.get().myIdentity?.did) ? known : undefined;
    if (!postman.isReady() || group?.isProvisional) return;
    const logged = group && toDidSet(services.groupLogs.logged(groupId)?.members);
    const all = group
      ? await chains.update(groupId, (all) => among(all, toDidSet(group.members)))
      : await chains.tidy(groupId, await chains.update(groupId, (all) => closed(all, now())));
    const timer = group && timerToTell(group, store.get().myIdentity?.did ?? '');
    const told = { seq: services.groupLogs.seqOf(groupId), inviteLink: group?.inviteLink, timer };
    const lately = all.slice(-LATEST_CHAINS);
    const isFirst = !lately.some(wasHandedOut);
    const isKnown = (did: Did) => isFirst || lately.some((chain) => wasHandedTo(chain, did));
    const isDue = (did: Did) => (!logged || logged.has(did)) && isKnown(did) === (share === 'known members');
    for (const chain of all) {
      const waiting = inCircle(waitingFor(chain).filter(isDue), normalizeDid(store.get().myIdentity?.did ?? ''));
      if (!waiting.length) continue;
      const key = await chains.keyOf(groupId, chain);
      if (!key) {
        lost.add(chain.id);
        continue;
      }
      const reached = await postman.deliverToEach(waiting, senderKeyPayload(key, told), asService());
      await chains.update(groupId, (all) => withHanded(all, chain.id, reached));
    }
  }

  const report = (error: unknown) => console.warn('[Groups] keys not shared yet', error);

  /** One tab at a time, and in it one pass after the other. */
  function alone(groupId: GroupId, share: Share, work: () => Promise<void>): Promise<void> {
    const name = `${groupId} ${share}`;
    return inPasses(name, async () => (locks ? locks.request(`${SENDER_KEY_OUTBOX_KEY}:${name}`, work) : work()));
  }
  /** What fails here is still due, in this group alone. */
  const pass = (groupId: GroupId, share: Share): Promise<void> =>
    alone(groupId, share, () => handOver(groupId, share)).catch(report);

  const pending = async (groupId: GroupId): Promise<Did[]> =>
    (await chains.read(groupId)).flatMap((chain) => (lost.has(chain.id) ? [] : waitingFor(chain)));

  /** Hands over what is due, and goes on in the background until everybody has it. */
  async function finish(groupIds?: readonly GroupId[]): Promise<void> {
    const ids = groupIds ?? (await chains.lookThrough());
    await Promise.all(ids.flatMap((id) => SHARES.map((share) => pass(id, share))));
    for (const id of ids) {
      const left = await pending(id);
      if (left.length) unfinished.set(id, left);
      else unfinished.delete(id);
    }
    clearTimeout(timer);
    if (!unfinished.size || !postman.isReady()) return;
    const next = () => finish([...unfinished.keys()]).catch(report);
    timer = setTimeout(next, postman.pauseFor([...unfinished.values()].flat()));
  }

  const finishSoon = (groupId: GroupId) => void finish([groupId]).catch(report);

  /** The chain in use, noted as due for all of these. */
  async function prepare(group: GroupRecord, dids: readonly Did[]): Promise<OwnChain> {
    for (;;) {
      const { id } = await currentChain(group);
      const all = await chains.update(group.id, (all) => withDue(all, id, dids, { after: lastTakenIn(group.id) }));
      const chain = all.find((one) => one.id === id);
      // Another tab may have made a newer one in between.
      if (chain) return chain;
    }
  }

  /** A new key for all, though nobody has gone. */
  async function rotateGroupSenderKey(group: GroupRecord): Promise<void> {
    await currentChain(group, true);
    await prepare(group, othersIn(group));
  }

  /** Gives the key to those who have not had it. Whoever could not be reached before is not waited for. */
  async function shareSenderKeyToMembers(group: GroupRecord): Promise<void> {
    const { holders } = await prepare(group, othersIn(group));
    if (Object.values(holders).includes('due')) await finish([group.id]);
  }

  /** What leaves next names this chain: each member who lacks it is owed it. False for one that is not known here. */
  async function owe(groupId: GroupId, chainId: string, dids: readonly Did[]): Promise<boolean> {
    const after = lastTakenIn(groupId);
    const known = await chains.update(groupId, (all) =>
      withUse(withDue(all, chainId, dids, { isOwed: true, after }), chainId, after),
    );
    if (known.some(({ id }) => id === chainId)) {
      // Nearly always everybody has it.
      if (known.some((chain) => waitingFor(chain).length)) finishSoon(groupId);
      return true;
    }
    const distribution = await services.session!.crypto.groupSenderDistribution(groupId);
    await chains.update(groupId, (all) => withChain(all, distribution, now()));
    return false;
  }

  return {
    openGroup,
    mustBeOpen,
    othersIn,
    finish,
    /** The same for members who had one of the last keys. */
    finishKnown: (groupId: GroupId): Promise<void> => pass(groupId, 'known members'),

    /**
     * Encrypts for all present members, who are owed the key from then on. It is as new as the group, and this tab makes no newer one
     * meanwhile. `former`: what was made before, which leaves once more if its key still holds.
     */
    encrypt: (groupId: GroupId, text: string, id?: string, former?: GroupCiphertext): Promise<GroupCiphertext> =>
      renewals(normalizeDid(groupId), async () => {
        for (let tries = 0; tries < MOST_TRIES; tries++) {
          const group = mustBeOpen(groupId);
          await renewed(group, false);
          const isFormer = !tries && former && Number(former.epoch) >= group.epoch;
          const sk = isFormer ? former : await services.session!.crypto.groupEncrypt(groupId, text, id);
          // The worker may have been put back to an older state.
          if (Number(sk.epoch) < group.epoch) await renewed(group, true);
          else if (await owe(groupId, String(sk.chain_id), othersIn(group))) return sk;
        }
        throw new Error('Other tabs keep changing the key of the group');
      }),

    /**
     * To whom it goes by now: nobody who has left since it was encrypted, and also those who have come. Whom the user's app is just letting in
     * would drop it, because it reaches them before the change that makes them members.
     */
    async readersOf(groupId: GroupId, { chain_id }: GroupCiphertext): Promise<Did[]> {
      const named = toDidSet(services.groupLogs.logged(groupId)?.members);
      const readers = othersIn(mustBeOpen(groupId)).filter((did) => named.has(normalizeDid(did)));
      await owe(groupId, String(chain_id), readers);
      return readers;
    },

    /**
     * The same ahead of the next text. Where nothing was sent with the present key, it is not renewed before: whoever comes and goes
     * without end cannot have others fill what is kept of their keys.
     */
    async shareAhead(group: GroupRecord): Promise<void> {
      const present = (await chains.read(group.id)).at(-1);
      if (!present?.isUnused || present.epoch >= group.epoch) await shareSenderKeyToMembers(group);
    },

    /**
     * Somebody cannot read what was sent with a chain. If they were given it once more already, this device has been put back to
     * an older state, and numbers its messages as others before: then everybody needs a new one. False if this device does not know the
     * chain: it was lost with the user's former phone.
     */
    async answer(group: GroupRecord, did: Did, chainId?: string): Promise<boolean> {
      const asker = normalizeDid(did);
      const { id, answered } = await prepare(group, [asker]);
      // What they have not got yet comes anyway. Whoever lacks a former one may lack the present one, too.
      const isWanted = (chain: OwnChain) =>
        chain.id === chainId || (chain.id === id && (!chainId || !answered.includes(asker)));
      const all = await chains.read(group.id);
      const theirs = all.filter((chain) => isHeldBy(chain, asker) && isWanted(chain));
      const isUseless = chainId === id && theirs.length > 0 && answered.includes(asker);
      const lastAt = renewedAt.get(group.id) ?? Number.NEGATIVE_INFINITY;
      if (isUseless && performance.now() - lastAt >= RENEW_EVERY_MS) {
        renewedAt.set(group.id, performance.now());
        await rotateGroupSenderKey(group);
      }
      // Or they have another new phone, and texts wait there that need it.
      for (const chain of theirs) await chains.update(group.id, (all) => withLost(all, chain.id, asker));
      postman.tryAgain([asker]);
      finishSoon(group.id);
      return !chainId || all.some((chain) => chain.id === chainId);
    },

    /** The same where the user writes no more: whoever read their texts there may have to do so on another device. */
    async answerFormer(groupId: GroupId, did: Did, chainId?: string): Promise<void> {
      const asker = normalizeDid(did);
      const isTheirs = (chain: OwnChain) => chain.id === chainId && isHeldBy(chain, asker);
      if (!chainId || !(await chains.read(groupId)).some(isTheirs)) return;
      await chains.update(groupId, (all) => withLost(closed(all, now()), chainId, asker));
      postman.tryAgain([asker]);
      finishSoon(groupId);
    },

    /**
     * Where the user has left, nothing opens what others wrote there. The own keys stay for a while, sealed: somebody may still have to
     * read what was written with them.
     */
    forget: (groupId: GroupId): Promise<void> =>
      alone(groupId, 'known members', () =>
        alone(groupId, 'other members', () =>
          // The worker makes a key where it has none, so a text that is still being encrypted would create a new one after this.
          renewals(normalizeDid(groupId), async () => {
            // They may have been let in again meanwhile.
            if (!services.groupLogs.left().includes(normalizeDid(groupId))) return;
            await chains.tidy(groupId, await chains.update(groupId, (all) => closed(all, now())));
            await services.session?.crypto.groupForget(groupId);
          }),
        ),
      ),

    /** Which of the user's texts were meant for a member. For those that a former phone encrypted, the notices of the chat say who was there. */
    async textsFor(groupId: GroupId, did: Did): Promise<(row: ChatMessage) => boolean> {
      const all = await chains.read(groupId);
      const absences = absencesFrom(messagesOf(store.get().conversations, groupId))(did);
      return ({ id, takenAt = 0 }) => wasFor(all, normalizeDid(did), takenAt) ?? !isInGap(absences, id);
    },

    /** How many members still lack a key. */
    countPending: async (groupId: GroupId): Promise<number> => new Set(await pending(groupId)).size,

    stop: (): void => clearTimeout(timer),
  };
}
export type KeySharing = ReturnType<typeof createKeySharing>;
