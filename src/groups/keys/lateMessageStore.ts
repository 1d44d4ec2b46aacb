/** Messages whose key has not come yet: stored with the time at which the gateway took them, each with a row that says so. */
import type { GroupCiphertext } from '../../crypto/actions';
import type { Kv } from '../../device/kv';
import type { KvKey } from '../../device/persistedNames';
import type { SharedClock } from '../../foundation/clock';
import { normalizeDid } from '../../foundation/did';
import { readBoolean, readDid, readFields, readList, readText, readTime } from '../../foundation/readers';
import type { Did, GroupId, MessageId } from '../../foundation/records';
import { withinShare } from '../../foundation/withinShare';
import { parsePeerControl } from '../../protocol/controlMessage';
import { readGroupCiphertext } from '../../protocol/groups/readOfChain';

export const GROUP_RETRY_QUEUE_KEY: KvKey = 'halvex_group_sk_retry_v1';
/** A key that is handed over late opens no more messages than these from before. */
export const GROUP_RETRY_MAX_PER_SENDER = 200;
/** All of a group lie in one record, which is written anew with each change. */
const MOST_CHARACTERS = 8_000_000;
const MOST_ENTRIES = 10_000;
export const GROUP_RETRY_TTL_MS = 14 * 86_400_000;
/** As long as gateways keep mail. */
export const MAIL_LIFETIME_MS = 30 * 86_400_000;
const [BURST_MS, LONGEST_PAUSE_MS] = [10, 2_000];

export type GroupRetryEntry = {
  senderDid: Did;
  sk: GroupCiphertext;
  /** The id of the message's row. */
  msgLocalId: MessageId;
  /** When the gateway took it. */
  receivedAt: number;
  /** When it reached this device, perhaps weeks later: only from then on its key can come. */
  arrivedAt: number;
  /** The gateway knows it by this, where it stays there as well. */
  deliveryId?: string;
  fromMe: boolean;
  /** Opened already, and about a message that waits for its key. */
  text?: string;
  /** Its key opens only later ones, or was lost with its writer's phone: the writer is asked for the text. */
  isOlder?: true;
  /** It has no row, and nobody is asked for it. */
  isSignal?: true;
  /** Its row says so. Remembered as long as the gateway may bring it again. */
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
const readEntries = (stored: unknown): GroupRetryEntry[] => readList(stored, MOST_ENTRIES, readEntry) ?? [];

const shares = {
  ownerOf: ({ senderDid }: GroupRetryEntry) => senderDid,
  // So there are never more than can be read.
  sizeOf: (entry: GroupRetryEntry) => Math.max(MOST_CHARACTERS / MOST_ENTRIES, JSON.stringify(entry).length),
};

/** Without the ciphertext, which opens nowhere. */
export const asOlder = (entry: GroupRetryEntry): GroupRetryEntry => {
  const { id, group_id, chain_id, sender_did } = entry.sk;
  return { ...entry, sk: { id, group_id, chain_id, sender_did }, isOlder: true };
};

/**
 * Keeps the ciphertext of each sender's newest messages. Their key will open no others, so the sender's app is asked for older texts. They
 * cannot wait at the gateway instead, because it deletes them as soon as another device of the user has read them.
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
  return [...withinShare(left.reverse(), MOST_CHARACTERS, shares)];
}

export function createLateMessageStore(kv: Kv, { isOver }: Pick<SharedClock, 'isOver'>) {
  const keyOf = (groupId: GroupId) => `${GROUP_RETRY_QUEUE_KEY}:${normalizeDid(groupId)}` as const;
  /** Where much waits, each write takes long, and members could keep the page busy with it. */
  let pauseMs = BURST_MS;
  /** A burst is written once. */
  const added = new Map<GroupId, { entries: GroupRetryEntry[]; stored: Promise<void> }>();
  /** By name, since each message that comes asks for them. Read again when entries were changed or removed. */
  const present = new Map<GroupId, Promise<Set<string>>>();
  const nameOf = ({ senderDid, sk }: Pick<GroupRetryEntry, 'senderDid' | 'sk'>) =>
    `${normalizeDid(senderDid)} ${sk.id}`;
  /** The message that a reaction or change waits for. */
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

  /** What was asked for may wait for its writer as long as other mail. */
  const isExpired = ({ arrivedAt, isOlder }: GroupRetryEntry): boolean =>
    isOver(arrivedAt + (isOlder ? MAIL_LIFETIME_MS : GROUP_RETRY_TTL_MS));

  function namesIn(groupId: GroupId): Promise<Set<string>> {
    const names = present.get(groupId) ?? list(groupId).then((entries) => new Set(entries.flatMap(namesOf)));
    present.set(groupId, names);
    return names;
  }

  return {
    /** Resolves once it is stored. */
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
        pauseMs = Math.min(Math.max(BURST_MS, 3 * (performance.now() - beganAt)), LONGEST_PAUSE_MS);
      });
      added.set(groupId, { entries, stored });
      return stored;
    },

    list,

    /** Whether this message is among them, or just being stored. */
    has: async (groupId: GroupId, message: Pick<GroupRetryEntry, 'senderDid' | 'sk'>): Promise<boolean> =>
      (await namesIn(groupId)).has(nameOf(message)),

    /** Whether a reaction or change waits for the message with this id. */
    isAwaited: async (groupId: GroupId, id: MessageId): Promise<boolean> => (await namesIn(groupId)).has(`${id}`),

    /** Another tab may have changed it before this one got the connection. */
    beginAnew: (): void => present.clear(),

    async listGroupIdsWithPending(): Promise<GroupId[]> {
      const records = await kv.getMany({ prefix: `${GROUP_RETRY_QUEUE_KEY}:` });
      return [...records.keys()].map((key) => key.slice(GROUP_RETRY_QUEUE_KEY.length + 1));
    },

    isExpired,

    /** Their key has come, and does not open them. */
    async noteOlder(groupId: GroupId, ids: readonly MessageId[]): Promise<void> {
      const older = new Set(ids);
      await change(groupId, (entries) =>
        entries.map((entry) => (older.has(entry.msgLocalId) ? asOlder(entry) : entry)),
      );
    },

    /** They wait no longer. */
    async settle(groupId: GroupId, ids: readonly MessageId[]): Promise<void> {
      const settled = new Set(ids);
      const isRemembered = ({ receivedAt }: GroupRetryEntry) => !isOver(receivedAt + MAIL_LIFETIME_MS);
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
