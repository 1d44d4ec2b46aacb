/** Stores group messages whose key has not arrived yet. In the chat, a placeholder stands for each of them. */
import type { GroupCiphertext } from '../../crypto/actions';
import type { Kv } from '../../device/kv';
import type { KvKey } from '../../device/persistedNames';
import type { SharedClock } from '../../foundation/clock';
import { normalizeDid } from '../../foundation/did';
import { readBoolean, readDid, readFields, readList, readText, readTime } from '../../foundation/readers';
import type { Did, GroupId, MessageId } from '../../foundation/records';
import { trimLargestShares } from '../../foundation/trimLargestShares';
import { parsePeerControl } from '../../protocol/controlMessage';
import { readGroupCiphertext } from '../../protocol/groups/readOfChain';

export const GROUP_RETRY_QUEUE_KEY: KvKey = 'halvex_group_sk_retry_v1';
/** If a member gets a key late, the key can still decrypt this many earlier messages. */
export const GROUP_RETRY_MAX_PER_SENDER = 200;
/** Limits the messages of one group that wait for their key. All of them are in one record, which is written again with each change. */
const MAX_CHARACTERS_OF_MESSAGES_AWAITING_KEY_PER_GROUP = 8_000_000;
const MAX_MESSAGES_AWAITING_KEY_PER_GROUP = 10_000;
/** How long a group message waits for the key that decrypts it, before it is marked as expired. */
export const GROUP_RETRY_TTL_MS = 14 * 86_400_000;
/** How long gateways usually keep the envelopes in a mailbox. */
export const ASSUMED_LIFETIME_OF_UNDELIVERED_ENVELOPES_AT_GATEWAY_MS = 30 * 86_400_000;
const [MIN_WRITE_DELAY_MS, MAX_WRITE_DELAY_MS] = [10, 2_000];

export type GroupRetryEntry = {
  senderDid: Did;
  sk: GroupCiphertext;
  /** The id of the placeholder that stands for this message in the chat. */
  msgLocalId: MessageId;
  /** The time at which the gateway accepted the message. */
  receivedAt: number;
  /**
   * When the message reached this device, perhaps weeks after it was written. How long the message waits for its key is counted from this
   * time.
   */
  arrivedAt: number;
  /** The gateway's id for the envelope, if the gateway still keeps it. */
  deliveryId?: string;
  fromMe: boolean;
  /** The decrypted text of a reaction or edit. Only set while the message to which the reaction or edit belongs is still missing. */
  text?: string;
  /**
   * No key will decrypt this message any more: its key only opens later messages, or was lost with the writer's phone. So the writer's
   * app is asked to send the message again.
   */
  isOlder?: true;
  /**
   * True if the envelope contains a signal and not a message. Then the chat shows no placeholder for it, and its sender is not asked to
   * send it again.
   */
  isSignal?: true;
  /**
   * The app no longer waits for the key of this message, and the placeholder in the chat says so. The entry is kept as long as the gateway
   * may deliver the message again.
   */
  isGivenUp?: true;
};

function readEntry(value: unknown): GroupRetryEntry | null {
  const fields = readFields(value);
  const [senderDid, sk] = [readDid(fields?.senderDid), readGroupCiphertext(fields?.sk)];
  const [msgLocalId, receivedAt, arrivedAt] = [fields?.msgLocalId, fields?.receivedAt, fields?.arrivedAt].map(readTime);
  if (!senderDid || !sk || msgLocalId === undefined || receivedAt === undefined || arrivedAt === undefined) return null;
  return {
    senderDid,
    sk,
    msgLocalId,
    receivedAt,
    arrivedAt,
    deliveryId: readText(fields?.deliveryId),
    fromMe: readBoolean(fields?.fromMe) ?? false,
    text: readText(fields?.text),
    isOlder: fields?.isOlder === true || undefined,
    isSignal: fields?.isSignal === true || undefined,
    isGivenUp: fields?.isGivenUp === true || undefined,
  };
}
const readEntries = (stored: unknown): GroupRetryEntry[] =>
  readList(stored, MAX_MESSAGES_AWAITING_KEY_PER_GROUP, readEntry) ?? [];

const shares = {
  ownerOf: ({ senderDid }: GroupRetryEntry) => senderDid,
  // A small message counts as if it had this size, so that there are never more waiting messages than `readEntries` accepts.
  sizeOf: (entry: GroupRetryEntry) =>
    Math.max(
      MAX_CHARACTERS_OF_MESSAGES_AWAITING_KEY_PER_GROUP / MAX_MESSAGES_AWAITING_KEY_PER_GROUP,
      JSON.stringify(entry).length,
    ),
};

/** Removes the ciphertext of a waiting message, because no key can decrypt it any more. */
export const asOlder = (entry: GroupRetryEntry): GroupRetryEntry => {
  const { id, group_id, chain_id, sender_did } = entry.sk;
  return { ...entry, sk: { id, group_id, chain_id, sender_did }, isOlder: true };
};

/**
 * Of the messages that wait for a sender's key, keeps only the ciphertext of the newest ones, because the key cannot decrypt older ones
 * when it arrives. The sender's app is asked to send the older messages again. They cannot wait at the gateway, because it deletes them
 * once another device of the user has read them.
 */
function withoutSurplus(entries: readonly GroupRetryEntry[]): GroupRetryEntry[] {
  const counts = new Map<Did, number>();
  const left = entries.toReversed().flatMap((entry) => {
    if (entry.isOlder) return entry;
    const count = counts.get(entry.senderDid) ?? 0;
    counts.set(entry.senderDid, count + 1);
    if (count < GROUP_RETRY_MAX_PER_SENDER) return entry;
    return entry.isSignal ? [] : asOlder(entry);
  });
  return [...trimLargestShares(left.reverse(), MAX_CHARACTERS_OF_MESSAGES_AWAITING_KEY_PER_GROUP, shares)];
}

export function createLateMessageStore(kv: Kv, { isOver }: Pick<SharedClock, 'isOver'>) {
  const keyOf = (groupId: GroupId) => `${GROUP_RETRY_QUEUE_KEY}:${normalizeDid(groupId)}` as const;
  /**
   * How long arriving messages are collected before they are written to the disk. Grows with the time that a write takes, so that members
   * cannot keep the page busy with many messages.
   */
  let pauseMs = MIN_WRITE_DELAY_MS;
  /** The messages of each group that are being collected and will be written to the disk together. */
  const added = new Map<GroupId, { entries: GroupRetryEntry[]; stored: Promise<void> }>();
  /**
   * For each group, a cache of what waits in this store: the senders and ids of messages that cannot be decrypted yet, and of reactions and
   * edits whose message is missing, and the ids of those missing messages. Every arriving message is looked up here. Cleared after an entry
   * was changed or removed.
   */
  const present = new Map<GroupId, Promise<Set<string>>>();
  const nameOf = ({ senderDid, sk }: Pick<GroupRetryEntry, 'senderDid' | 'sk'>) =>
    `${normalizeDid(senderDid)} ${sk.id}`;
  /** The id of the message that a reaction or edit is about. */
  function awaitedBy({ text = '' }: GroupRetryEntry): string[] {
    const control = parsePeerControl(text);
    return control && 'msgId' in control ? [`${control.msgId}`] : [];
  }
  const namesOf = (entry: GroupRetryEntry) => [nameOf(entry), ...awaitedBy(entry)];

  const update = (groupId: GroupId, change: (entries: GroupRetryEntry[]) => GroupRetryEntry[]) =>
    kv.update(keyOf(groupId), (stored) => {
      const entries = change(readEntries(stored));
      return entries.length ? entries : null;
    });
  async function change(groupId: GroupId, edit: (entries: GroupRetryEntry[]) => GroupRetryEntry[]): Promise<void> {
    await update(groupId, edit);
    present.delete(groupId);
  }

  async function list(groupId: GroupId): Promise<GroupRetryEntry[]> {
    await added.get(groupId)?.stored;
    return readEntries(await kv.get(keyOf(groupId)));
  }

  /** A message that its writer was asked to send again may take longer to arrive: as long as envelopes stay in a mailbox. */
  const isExpired = ({ arrivedAt, isOlder }: GroupRetryEntry): boolean =>
    isOver(arrivedAt + (isOlder ? ASSUMED_LIFETIME_OF_UNDELIVERED_ENVELOPES_AT_GATEWAY_MS : GROUP_RETRY_TTL_MS));

  function namesIn(groupId: GroupId): Promise<Set<string>> {
    const names = present.get(groupId) ?? list(groupId).then((entries) => new Set(entries.flatMap(namesOf)));
    present.set(groupId, names);
    return names;
  }

  return {
    /** Adds a message, reaction or edit to the list of those that wait to be decrypted or shown. Resolves when the entry is stored. */
    enqueue(groupId: GroupId, entry: GroupRetryEntry): Promise<void> {
      void present.get(groupId)?.then((names) => {
        for (const name of namesOf(entry)) names.add(name);
      });
      const burst = added.get(groupId);
      if (burst) {
        burst.entries.push(entry);
        return burst.stored;
      }
      const entries = [entry];
      const stored = new Promise((done) => setTimeout(done, pauseMs)).then(async () => {
        added.delete(groupId);
        const beganAt = performance.now();
        await update(groupId, (old) => withoutSurplus([...old, ...entries]));
        pauseMs = Math.min(Math.max(MIN_WRITE_DELAY_MS, 3 * (performance.now() - beganAt)), MAX_WRITE_DELAY_MS);
      });
      added.set(groupId, { entries, stored });
      return stored;
    },

    list,

    /** Whether this message is in the list of those that wait for their key, or is about to be added to it. */
    has: async (groupId: GroupId, message: Pick<GroupRetryEntry, 'senderDid' | 'sk'>): Promise<boolean> =>
      (await namesIn(groupId)).has(nameOf(message)),

    /** Whether a reaction or edit waits for the message with this id. */
    isAwaited: async (groupId: GroupId, id: MessageId): Promise<boolean> => (await namesIn(groupId)).has(`${id}`),

    /**
     * Called on a new connection. Clears the cache, because another tab may have changed the stored messages while it had the connection.
     */
    beginAnew: (): void => present.clear(),

    async listGroupIdsWithPending(): Promise<GroupId[]> {
      const records = await kv.getMany({ prefix: `${GROUP_RETRY_QUEUE_KEY}:` });
      return [...records.keys()].map((key) => key.slice(GROUP_RETRY_QUEUE_KEY.length + 1));
    },

    isExpired,

    /** Notes that no key will decrypt these messages any more, so their writers have to send them again. */
    async noteOlder(groupId: GroupId, ids: readonly MessageId[]): Promise<void> {
      const older = new Set(ids);
      await change(groupId, (entries) =>
        entries.map((entry) => (older.has(entry.msgLocalId) ? asOlder(entry) : entry)),
      );
    },

    /**
     * Removes messages that no longer wait for their key. Expired ones are only marked as given up, because the gateway may deliver them
     * again.
     */
    async settle(groupId: GroupId, ids: readonly MessageId[]): Promise<void> {
      const settled = new Set(ids);
      const isRemembered = ({ receivedAt }: GroupRetryEntry) =>
        !isOver(receivedAt + ASSUMED_LIFETIME_OF_UNDELIVERED_ENVELOPES_AT_GATEWAY_MS);
      await change(groupId, (entries) =>
        entries.flatMap((entry) => {
          const isSettled = settled.has(entry.msgLocalId);
          if (!isSettled && !entry.isGivenUp) return entry;
          return (entry.isGivenUp || isExpired(entry)) && isRemembered(entry) ? { ...entry, isGivenUp: true } : [];
        }),
      );
    },
  };
}
export type LateMessageStore = ReturnType<typeof createLateMessageStore>;
