/** Asks members for keys without which their messages do not open: not sooner and not more often than it helps. */
import { normalizeDid, sameDid } from '../../foundation/did';
import type { Did, GroupId } from '../../foundation/records';
import { findGroup, hasAnswered } from '../../messaging/contactList';
import { skRequestPayload } from '../../protocol/groups/groupPayloads';
import type { GroupDeps } from '../groupServices';
import type { GroupRetryEntry } from './lateMessageStore';
import type { PayloadOutbox } from './payloadOutbox';

/**
 * A key that is just being handed over comes by itself, one member after the other. Where all write at once, asking any sooner would double
 * what everybody has to do. As long as keys of other members keep coming, so may this one, within limits.
 */
const ASK_AFTER_MS = 3_000;
const ASK_AFTER_MS_PER_MEMBER = 200;
const MOST_DELAYS = 20;
/** One member is asked for so many keys at once. The next ones are asked for when these come. */
const MOST_ASKED = 20;
/** A member who has had so long to answer, and writes on, has not got the question. */
const ASK_AGAIN_AFTER_MS = 60_000;

/** That of a member has come, or come once more. */
export type Key = { senderDid: Did; chainId: string };

export function createKeyRequests({ store, services }: Pick<GroupDeps, 'store' | 'services'>, payloads: PayloadOutbox) {
  /** The messages for which a key was asked: an answer that did not help helps no second time. */
  const asked = new Set<string>();
  /** Keys that would open something. The same one again opens no more. */
  const needed = new Set<string>();
  const nameOf = (groupId: GroupId, { senderDid, chainId }: Key) => `${groupId} ${normalizeDid(senderDid)} ${chainId}`;
  /** When the last key came for a group by itself. */
  const cameAt = new Map<GroupId, number>();
  /** Which keys of a member have not come since when, and whether they were asked for any: then what comes of them is an answer. */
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
    if (!services.otherDevice.isOurs() || !hasAnswered(store.get(), groupId)) return;
    if (fromMe || isOlder || text !== undefined || asked.has(message)) return;
    if (!keys.has(chainId) && keys.size >= MOST_ASKED) return;
    asked.add(message);
    if (performance.now() - (keys.get(chainId) ?? -Infinity) < ASK_AGAIN_AFTER_MS) return;
    keys.set(chainId, performance.now());
    const more = { chainId, seq: services.groupLogs.seqOf(groupId) };
    const askUnlessBusy = (delays: number) => {
      if (!keys.has(chainId)) return;
      const isBusy = performance.now() - (cameAt.get(groupId) ?? -Infinity) < ASK_AFTER_MS;
      if (isBusy && delays) return void setTimeout(askUnlessBusy, ASK_AFTER_MS, delays - 1);
      theirs.wasAsked = true;
      void payloads.tell(senderDid, skRequestPayload(groupId, more));
    };
    setTimeout(askUnlessBusy, delayMs, delayMs ? MOST_DELAYS : 0);
  }

  /** It would open this message. */
  const need = (groupId: GroupId, { senderDid, sk }: GroupRetryEntry) =>
    void needed.add(nameOf(groupId, { senderDid, chainId: sk.chain_id }));

  return {
    ask,
    need,

    /** The same, unless it comes by itself. */
    askLater(groupId: GroupId, entry: GroupRetryEntry): void {
      const members = findGroup(store.get().groups, groupId)?.members.length ?? 0;
      need(groupId, entry);
      ask(groupId, entry, ASK_AFTER_MS + members * ASK_AFTER_MS_PER_MEMBER);
    },

    /** What waited for it is tried now. */
    use: (groupId: GroupId, key: Key): void => void needed.delete(nameOf(groupId, key)),

    /** A key has come. Answers whether something here waits for it. */
    answered(groupId: GroupId, { senderDid, chainId }: Key): boolean {
      const { keys, wasAsked } = missingOf(groupId, senderDid);
      if (!wasAsked) cameAt.set(groupId, performance.now());
      keys.delete(chainId);
      return needed.has(nameOf(groupId, { senderDid, chainId }));
    },

    /** Answers which keys of this person have not come though they were asked for. */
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
