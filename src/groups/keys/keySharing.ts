/**
 * Sends the user's sender keys to the members of groups. After somebody has left a group, the user's next message there is encrypted with
 * a new key, so that person cannot read it. All receivers of a message have its key already, or get it right afterwards.
 */
import type { GroupCiphertext } from '../../crypto/actions';
import { normalizeDid, toDidSet, withoutDid } from '../../foundation/did';
import { ErrorForUser } from '../../foundation/ErrorForUser';
import { createQueues } from '../../foundation/queues';
import type { ChatMessage, Did, GroupId, GroupRecord, Time } from '../../foundation/records';
import { absencesFrom } from '../../messaging/absences';
import { findGroup, hasAnswered } from '../../messaging/contactList';
import { messagesOf } from '../../messaging/conversations';
import type { BulkSender } from '../../messaging/sending/bulkSender';
import { isInGap } from '../../protocol/controls/messageControls';
import { senderKeyPayload } from '../../protocol/groups/groupPayloads';
import { isGroupMember } from '../../protocol/groups/roles';
import type { GroupDeps } from '../groupServices';
import { createChainStore, SENDER_KEY_OUTBOX_KEY } from './chainStore';
import { timerToTell } from './groupTimers';
import {
  chainOf,
  isHeldBy,
  type OwnChain,
  onlyForMembers,
  waitingFor,
  wasFor,
  wasHandedOut,
  wasHandedTo,
  withChain,
  withDue,
  withHanded,
  withLost,
  withoutKeyInUse,
  withUse,
} from './ownChains';
import { asService } from './payloadOutbox';

/**
 * The order in which members get the user's key: first those whose DID comes after the user's own, then the others. Members often send
 * each other keys at the same moment. In this order, usually only one of two people begins a new session, and the other person's app uses
 * that session for its own key.
 */
function inSendingOrder(dids: readonly Did[], me: Did): Did[] {
  const sorted = dids.toSorted();
  return [...sorted.filter((did) => did > me), ...sorted.filter((did) => did < me)];
}

/**
 * Members who received one of the user's latest keys are "known". They get the next key without waiting for the other members, who may be
 * invented accounts that never answer. If nobody has received a key yet, all members count as known.
 */
type KeyReceivers = 'known members' | 'other members';
const ALL_KEY_RECEIVERS: readonly KeyReceivers[] = ['known members', 'other members'];
/** Members who received one of this many latest keys get the next key first. */
const LAST_KEYS_WHOSE_HOLDERS_GET_NEXT_KEY_FIRST = 3;
/** If other tabs keep replacing the group's key, a message is encrypted at most this many times. */
const MAX_ENCRYPTION_ATTEMPTS_PER_MESSAGE_IF_GROUP_KEY_IS_REPLACED = 5;
/**
 * If a member cannot use the user's sender key even after it was sent twice, the app creates a new key for everybody, but not more often
 * than this.
 */
const MIN_INTERVAL_BETWEEN_REPLACING_OWN_UNUSABLE_GROUP_KEY_MS = 600_000;

export function createKeySharing({ store, services, kv, now, clock, locks }: GroupDeps, postman: BulkSender) {
  const chains = createChainStore({ services, kv, now, clock });
  const renewals = createQueues();
  const inPasses = createQueues();
  const renewedAt = new Map<GroupId, number>();
  /** Ids of the user's sender keys that this device has lost, so it cannot send them to members any more. */
  const lost = new Set<string>();
  /** For each group, the members who still need a sender key of the user. */
  const unfinished = new Map<GroupId, Did[]>();
  let timer: ReturnType<typeof setTimeout> | undefined;

  const othersIn = (group: Pick<GroupRecord, 'members'>) => withoutDid(group.members, store.get().myIdentity?.did);

  /**
   * When the gateway accepted the user's last message in the group. The gateway's clock may be wrong, but its times can be compared with
   * each other.
   */
  const lastTakenIn = (groupId: GroupId): Time =>
    messagesOf(store.get().conversations, groupId).reduce(
      (last, { isSelf, takenAt = 0 }) => (isSelf ? Math.max(last, takenAt) : last),
      0,
    );

  /**
   * Returns the group if the user is a member and it was not dissolved, and null otherwise. Also null if a stranger added the user and the
   * user has not written there yet: until then, the app sends no keys.
   */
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

  /**
   * Returns the user's sender key for the group. Creates a new key if somebody has left the group since the last one was made, or if
   * members cannot use the last one (`isUseless`).
   */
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
   * Sends the user's keys to the members who still need them. People who have left get none, and new members get theirs once the group's
   * log contains them. If the user has left the group, the members still get the keys of what the user wrote there before.
   */
  async function handOver(groupId: GroupId, share: KeyReceivers): Promise<void> {
    if (findGroup(store.get().groups, groupId)) await services.groupLogs.whenRead(groupId);
    const known = findGroup(store.get().groups, groupId);
    const group = known?.isProvisional || isGroupMember(known, store.get().myIdentity?.did) ? known : undefined;
    if (!postman.isReady() || group?.isProvisional) return;
    const logged = group && toDidSet(services.groupLogs.logged(groupId)?.members);
    const all = group
      ? await chains.update(groupId, (all) => onlyForMembers(all, toDidSet(group.members)))
      : await chains.sealReplaced(groupId, await chains.update(groupId, (all) => withoutKeyInUse(all, now())));
    const timer = group && timerToTell(group, store.get().myIdentity?.did ?? '');
    const told = { seq: services.groupLogs.seqOf(groupId), inviteLink: group?.inviteLink, timer };
    const lately = all.slice(-LAST_KEYS_WHOSE_HOLDERS_GET_NEXT_KEY_FIRST);
    const isFirst = !lately.some(wasHandedOut);
    const isKnown = (did: Did) => isFirst || lately.some((chain) => wasHandedTo(chain, did));
    const isDue = (did: Did) => (!logged || logged.has(did)) && isKnown(did) === (share === 'known members');
    for (const chain of all) {
      const waiting = inSendingOrder(waitingFor(chain).filter(isDue), normalizeDid(store.get().myIdentity?.did ?? ''));
      if (!waiting.length) continue;
      const key = await chains.keyOf(groupId, chain);
      if (!key) {
        lost.add(chain.id);
        continue;
      }
      const reached = await postman.sendToEach(waiting, senderKeyPayload(key, told), asService());
      await chains.update(groupId, (all) => withHanded(all, chain.id, reached));
    }
  }

  const report = (error: unknown) => console.warn('[Groups] keys not shared yet', error);

  /**
   * Runs `work`, which sends the user's keys for a group to one of two sets of its members (`share`, see `KeyReceivers`). Only one call at
   * a time sends keys to the same set, in all tabs together. Calls for different sets can run at the same time.
   */
  function alone(groupId: GroupId, share: KeyReceivers, work: () => Promise<void>): Promise<void> {
    const name = `${groupId} ${share}`;
    return inPasses(name, async () => (locks ? locks.request(`${SENDER_KEY_OUTBOX_KEY}:${name}`, work) : work()));
  }
  /** Sends the keys of one group. After an error, they are sent later. The keys of other groups are sent all the same. */
  const pass = (groupId: GroupId, share: KeyReceivers): Promise<void> =>
    alone(groupId, share, () => handOver(groupId, share)).catch(report);

  const pending = async (groupId: GroupId): Promise<Did[]> =>
    (await chains.read(groupId)).flatMap((chain) => (lost.has(chain.id) ? [] : waitingFor(chain)));

  /** Sends the user's keys to the members who still need them. Retries in the background until all members have them. */
  async function finish(groupIds?: readonly GroupId[]): Promise<void> {
    const ids = groupIds ?? (await chains.cleanUpAllGroups());
    await Promise.all(ids.flatMap((id) => ALL_KEY_RECEIVERS.map((share) => pass(id, share))));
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

  /** Returns the user's sender key that is in use, and notes that all these people need it. */
  async function prepare(group: GroupRecord, dids: readonly Did[]): Promise<OwnChain> {
    for (;;) {
      const { id } = await currentChain(group);
      const all = await chains.update(group.id, (all) => withDue(all, id, dids, { after: lastTakenIn(group.id) }));
      const chain = all.find((one) => one.id === id);
      // If the sender key is gone, another tab has just replaced it. So try again with the new key.
      if (chain) return chain;
    }
  }

  /** Creates a new key for all members although nobody has left the group, because a member cannot use the present one. */
  async function rotateGroupSenderKey(group: GroupRecord): Promise<void> {
    await currentChain(group, true);
    await prepare(group, othersIn(group));
  }

  /** Sends the user's sender key to the members who lack it, but does not wait for people who could not be reached before. */
  async function shareSenderKeyToMembers(group: GroupRecord): Promise<void> {
    const { holders } = await prepare(group, othersIn(group));
    if (Object.values(holders).includes('due')) await finish([group.id]);
  }

  /**
   * Notes that these members need this sender key, because a message is about to be sent with it. Returns false if this device does not
   * know the key.
   */
  async function owe(groupId: GroupId, chainId: string, dids: readonly Did[]): Promise<boolean> {
    const after = lastTakenIn(groupId);
    const known = await chains.update(groupId, (all) =>
      withUse(withDue(all, chainId, dids, { isOwed: true, after }), chainId, after),
    );
    if (known.some(({ id }) => id === chainId)) {
      // Usually all members have the user's sender key already, and nothing has to be sent.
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
    /**
     * Sends the user's new key to the members who have received an earlier one. The others may be invented accounts, and a message must not
     * wait for them.
     */
    finishKnown: (groupId: GroupId): Promise<void> => pass(groupId, 'known members'),

    /**
     * Encrypts a message for all present members, and notes who still needs its key. Meanwhile, this tab does not replace the key.
     * `former`: the envelope of an earlier attempt, which is used again if its key is still valid.
     */
    encrypt: (groupId: GroupId, text: string, id?: string, former?: GroupCiphertext): Promise<GroupCiphertext> =>
      renewals(normalizeDid(groupId), async () => {
        for (let tries = 0; tries < MAX_ENCRYPTION_ATTEMPTS_PER_MESSAGE_IF_GROUP_KEY_IS_REPLACED; tries++) {
          const group = mustBeOpen(groupId);
          await renewed(group, false);
          const isFormer = !tries && former && Number(former.epoch) >= group.epoch;
          const sk = isFormer ? former : await services.session!.crypto.groupEncrypt(groupId, text, id);
          // The crypto worker was restored from an older state, so its key is from before somebody left the group. Create a new key.
          if (Number(sk.epoch) < group.epoch) await renewed(group, true);
          else if (await owe(groupId, String(sk.chain_id), othersIn(group))) return sk;
        }
        throw new Error('Other tabs keep changing the key of the group');
      }),

    /**
     * The recipients of a message that is already encrypted: all present members, even those who joined after it was encrypted. Members who
     * are not in the group's log yet may have its key, but do not get the message, because their apps would drop it.
     */
    async readersOf(groupId: GroupId, { chain_id }: GroupCiphertext): Promise<Did[]> {
      const named = toDidSet(services.groupLogs.logged(groupId)?.members);
      const readers = othersIn(mustBeOpen(groupId)).filter((did) => named.has(normalizeDid(did)));
      await owe(groupId, String(chain_id), readers);
      return readers;
    },

    /**
     * Sends the user's key to the members before the user writes. If no message was sent with the last key, it is not replaced here.
     * Otherwise a member who keeps leaving and joining could fill the storage with keys.
     */
    async shareAhead(group: GroupRecord): Promise<void> {
      const present = (await chains.read(group.id)).at(-1);
      if (!present?.isUnused || present.epoch >= group.epoch) await shareSenderKeyToMembers(group);
    },

    /**
     * Answers a member who cannot decrypt the user's messages and asks for their key. If the member has already got that key twice, sending
     * it again would not help: this device was restored from an older state and uses message numbers a second time. So everybody gets a new
     * key. Returns false if this device does not know the key, because the key was lost with the user's former phone.
     */
    async answer(group: GroupRecord, did: Did, chainId?: string): Promise<boolean> {
      const asker = normalizeDid(did);
      const { id, answered } = await prepare(group, [asker]);
      // Finds the keys that are sent to this member a second time: the requested one, and the one in use, which the member may have lost as
      // well. Keys that the member is still waiting for are sent by `finishSoon` anyway.
      const isWanted = (chain: OwnChain) =>
        chain.id === chainId || (chain.id === id && (!chainId || !answered.includes(asker)));
      const all = await chains.read(group.id);
      const theirs = all.filter((chain) => isHeldBy(chain, asker) && isWanted(chain));
      const isUseless = chainId === id && theirs.length > 0 && answered.includes(asker);
      const lastAt = renewedAt.get(group.id) ?? Number.NEGATIVE_INFINITY;
      if (isUseless && performance.now() - lastAt >= MIN_INTERVAL_BETWEEN_REPLACING_OWN_UNUSABLE_GROUP_KEY_MS) {
        renewedAt.set(group.id, performance.now());
        await rotateGroupSenderKey(group);
      }
      // Send these sender keys once more, because the member may have a new phone, which cannot decrypt older messages without them.
      for (const chain of theirs) await chains.update(group.id, (all) => withLost(all, chain.id, asker));
      postman.tryAgain([asker]);
      finishSoon(group.id);
      return !chainId || all.some((chain) => chain.id === chainId);
    },

    /**
     * Answers a member who asks for a key of a group that the user has left. The member may need the key to read the user's old messages
     * on another device.
     */
    async answerFormer(groupId: GroupId, did: Did, chainId?: string): Promise<void> {
      const asker = normalizeDid(did);
      const isTheirs = (chain: OwnChain) => chain.id === chainId && isHeldBy(chain, asker);
      if (!chainId || !(await chains.read(groupId)).some(isTheirs)) return;
      await chains.update(groupId, (all) => withLost(withoutKeyInUse(all, now()), chainId, asker));
      postman.tryAgain([asker]);
      finishSoon(groupId);
    },

    /**
     * After the user has left a group, deletes the keys of the other members. The user's own keys stay for a while, encrypted, because
     * members may still need them to read what the user wrote.
     */
    forget: (groupId: GroupId): Promise<void> =>
      alone(groupId, 'known members', () =>
        alone(groupId, 'other members', () =>
          // The keys are deleted in the same queue in which messages are encrypted. Otherwise a message could be encrypted after the keys
          // were deleted, and the crypto worker would create a new key for it.
          renewals(normalizeDid(groupId), async () => {
            // Keep the sender keys if somebody has added the user to the group again.
            if (!services.groupLogs.left().includes(normalizeDid(groupId))) return;
            await chains.sealReplaced(groupId, await chains.update(groupId, (all) => withoutKeyInUse(all, now())));
            await services.session?.crypto.groupForget(groupId);
          }),
        ),
      ),

    /**
     * Returns a function that tells whether one of the user's messages was sent to this member. If the message was written on a former
     * phone, this device does not know its key, and uses the chat's notices about who joined and left.
     */
    async messagesFor(groupId: GroupId, did: Did): Promise<(row: ChatMessage) => boolean> {
      const all = await chains.read(groupId);
      const absences = absencesFrom(messagesOf(store.get().conversations, groupId))(did);
      return ({ id, takenAt = 0 }) => wasFor(all, normalizeDid(did), takenAt) ?? !isInGap(absences, id);
    },

    /** How many members still lack a sender key of the user. */
    countPending: async (groupId: GroupId): Promise<number> => new Set(await pending(groupId)).size,

    stop: (): void => clearTimeout(timer),
  };
}
export type KeySharing = ReturnType<typeof createKeySharing>;
