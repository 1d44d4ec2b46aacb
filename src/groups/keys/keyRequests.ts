/** Asks members for keys that are missing to decrypt their messages, but not too early and not too often. */
import { normalizeDid, sameDid } from '../../foundation/did';
import type { Did, GroupId } from '../../foundation/records';
import { findGroup, hasAnswered } from '../../messaging/contactList';
import { skRequestPayload } from '../../protocol/groups/groupPayloads';
import type { GroupDeps } from '../groupServices';
import type { GroupRetryEntry } from './lateMessageStore';
import type { PayloadOutbox } from './payloadOutbox';

/**
 * A member's key usually arrives without a request soon after the first message that needs it. So the app waits this long before it
 * requests the key: if everybody writes at once, earlier requests would double the work of all apps. The wait is extended, up to a limit,
 * while keys of other members keep arriving.
 */
const MISSING_GROUP_KEY_REQUEST_DELAY_MS = 3_000;
const MISSING_GROUP_KEY_REQUEST_DELAY_PER_MEMBER_MS = 200;
const REQUEST_MISSING_GROUP_KEY_ANYWAY_AFTER_POSTPONEMENTS = 20;
/** How many keys are requested from one member at a time. The next ones are requested when these have arrived. */
const MAX_UNANSWERED_GROUP_KEY_REQUESTS_PER_MEMBER = 20;
/** If a member has not sent the requested key within this time but keeps writing, the request must have been lost, so it is repeated. */
const MIN_INTERVAL_BETWEEN_SAME_GROUP_KEY_REQUESTS_MS = 60_000;

/** What identifies a member's sender key: its owner and its id. */
export type Key = { senderDid: Did; chainId: string };

export function createKeyRequests({ store, services }: Pick<GroupDeps, 'store' | 'services'>, payloads: PayloadOutbox) {
  /** Messages for which a key was already requested. If the key that came did not decrypt a message, requesting it again would not help. */
  const asked = new Set<string>();
  /** Sender keys for which messages are waiting. A key is removed when it arrives, so a duplicate of it causes no work. */
  const needed = new Set<string>();
  const nameOf = (groupId: GroupId, { senderDid, chainId }: Key) => `${groupId} ${normalizeDid(senderDid)} ${chainId}`;
  /** For each group: when a member last sent a key without being asked for it. */
  const cameAt = new Map<GroupId, number>();
  /**
   * `keys`: the sender keys that are missing from one member, each with the time at which it was requested. `wasAsked`: whether any request
   * was sent to this member. If so, a key from the member counts as an answer.
   */
  const missing = new Map<string, { keys: Map<string, number>; wasAsked: boolean }>();
  function missingOf(groupId: GroupId, senderDid: Did) {
    const name = `${groupId} ${senderDid}`;
    const found = missing.get(name) ?? { keys: new Map(), wasAsked: false };
    missing.set(name, found);
    return found;
  }

  function ask(groupId: GroupId, { senderDid, sk, fromMe, text, isOlder }: GroupRetryEntry, delayMs = 0): void {
    const [chainId, message, theirs] = [sk.chain_id, `${senderDid} ${sk.id}`, missingOf(groupId, senderDid)];
    const { keys } = theirs;
    if (!services.otherDevice.mayActForAccount() || !hasAnswered(store.get(), groupId)) return;
    if (fromMe || isOlder || text !== undefined || asked.has(message)) return;
    if (!keys.has(chainId) && keys.size >= MAX_UNANSWERED_GROUP_KEY_REQUESTS_PER_MEMBER) return;
    asked.add(message);
    if (performance.now() - (keys.get(chainId) ?? -Infinity) < MIN_INTERVAL_BETWEEN_SAME_GROUP_KEY_REQUESTS_MS) return;
    keys.set(chainId, performance.now());
    const more = { chainId, seq: services.groupLogs.seqOf(groupId) };
    const askUnlessBusy = (delays: number) => {
      if (!keys.has(chainId)) return;
      const isBusy = performance.now() - (cameAt.get(groupId) ?? -Infinity) < MISSING_GROUP_KEY_REQUEST_DELAY_MS;
      if (isBusy && delays) return void setTimeout(askUnlessBusy, MISSING_GROUP_KEY_REQUEST_DELAY_MS, delays - 1);
      theirs.wasAsked = true;
      void payloads.tell(senderDid, skRequestPayload(groupId, more));
    };
    setTimeout(askUnlessBusy, delayMs, delayMs ? REQUEST_MISSING_GROUP_KEY_ANYWAY_AFTER_POSTPONEMENTS : 0);
  }

  /** Notes that this message cannot be decrypted before its key arrives. */
  const need = (groupId: GroupId, { senderDid, sk }: GroupRetryEntry) =>
    void needed.add(nameOf(groupId, { senderDid, chainId: sk.chain_id }));

  return {
    ask,
    need,

    /** Requests the key of this message after a while, unless the key arrives before that. */
    askLater(groupId: GroupId, entry: GroupRetryEntry): void {
      const members = findGroup(store.get().groups, groupId)?.members.length ?? 0;
      need(groupId, entry);
      ask(groupId, entry, MISSING_GROUP_KEY_REQUEST_DELAY_MS + members * MISSING_GROUP_KEY_REQUEST_DELAY_PER_MEMBER_MS);
    },

    /** Notes that no message waits for this key any more, because the app now tries again to decrypt all of them. */
    use: (groupId: GroupId, key: Key): void => void needed.delete(nameOf(groupId, key)),

    /** Called when a key has arrived. Returns whether messages are waiting for it. */
    answered(groupId: GroupId, { senderDid, chainId }: Key): boolean {
      const { keys, wasAsked } = missingOf(groupId, senderDid);
      if (!wasAsked) cameAt.set(groupId, performance.now());
      keys.delete(chainId);
      return needed.has(nameOf(groupId, { senderDid, chainId }));
    },

    /** Forgets what was requested from this person. Returns which of the requested keys have not arrived. */
    forgetAsked(did: Did): (Key & { groupId: GroupId })[] {
      const lost: (Key & { groupId: GroupId })[] = [];
      for (const [name, { keys, wasAsked }] of missing) {
        const [groupId = '', senderDid = ''] = name.split(' ');
        if (!wasAsked || !sameDid(senderDid, did)) continue;
        for (const chainId of keys.keys()) lost.push({ groupId, senderDid, chainId });
        missing.delete(name);
      }
      for (const message of asked) if (sameDid(message.split(' ')[0], did)) asked.delete(message);
      return lost;
    },

    beginAnew(): void {
      asked.clear();
      for (const { keys } of missing.values()) keys.clear();
      missing.clear();
    },
  };
}
