/** Texts for single members, stored until the gateway has them. */
import type { KvKey } from '../../device/persistedNames';
import { normalizeDid, sameDid } from '../../foundation/did';
import type { Did, GroupId, MessageId } from '../../foundation/records';
import { findGroup } from '../../messaging/contactList';
import { createPersistentQueue, type QueueJob } from '../../messaging/sending/persistentQueue';
import type { HandOver, Postman } from '../../messaging/sending/postman';
import type { GroupDeps } from '../createGroups';

export const GROUP_LETTERS_KEY: KvKey = 'halvex_group_letters_v1';
/** As long as gateways keep mail. */
const LIFETIME_MS = 30 * 86_400_000;

/**
 * `to` shrinks as readers are reached, and the letter is deleted once it is empty. A retry
 * therefore goes only to those who are still missing.
 */
type Letter = QueueJob & {
  to: Did[];
  text: string;
  notify: boolean;
  /** Only for its members. */
  groupId?: GroupId;
};
export type LetterOptions = Partial<Pick<Letter, 'notify' | 'groupId'>>;

/** Others cannot be read without it. It wakes people for `groupId` alone. */
export const asService =
  (groupId?: GroupId): HandOver =>
  (gateway, envelope) => {
    const wakes = groupId ? { notify: true, group_id: groupId } : { notify: false };
    return gateway.deliverEnvelope({ ...envelope, ...wakes, service: true });
  };

export function createLetters({ store, nextMessageId, ...queueDeps }: GroupDeps, postman: Postman) {
  const { now } = queueDeps;
  const queue = createPersistentQueue<Letter>(GROUP_LETTERS_KEY, queueDeps);
  /** On their way from this tab. */
  const underWay = new Set<MessageId>();
  let timer: ReturnType<typeof setTimeout> | undefined;

  /** Whom it is still for. */
  function readersOf({ to, groupId }: Letter): Did[] {
    // If the group is not found, `members` is undefined and the letter keeps all its readers.
    // Otherwise people who have left the group are skipped.
    const members = groupId && findGroup(store.get().groups, groupId)?.members;
    return members ? to.filter((did) => members.includes(did)) : to;
  }

  async function send(letter: Letter): Promise<void> {
    const { id, text, notify, groupId } = letter;
    // `tell` and `flush` can pick up the same letter. No await separates this check from the add,
    // so only one of them sends it.
    if (underWay.has(id)) return;
    underWay.add(id);
    try {
      // A letter without `notify` is still limited to the members of its group, but wakes nobody.
      const handOver = asService(notify ? groupId : undefined);
      const reached = new Set(await postman.deliverToEach(readersOf(letter), text, handOver));
      // The stored letter is read again because it may have changed or gone during delivery. With
      // A, B and C in `to`, if A was reached and C has left the group meanwhile, only B remains.
      await queue.update((letters) => {
        const stored = letters[id];
        if (!stored) return;
        stored.to = readersOf(stored).filter((did) => !reached.has(did));
        // Age is checked after an attempt, so even a letter older than 30 days is tried once more
        // before it is dropped.
        if (!stored.to.length || now() - stored.createdAt > LIFETIME_MS) delete letters[id];
      });
    } finally {
      // Also runs when delivery fails. Otherwise this tab would skip the letter in every later
      // flush.
      underWay.delete(id);
    }
  }

  async function flush(to?: Did): Promise<void> {
    if (!postman.isReady()) return;
    const isWanted = (letter: Letter) => !to || letter.to.some((did) => sameDid(did, to));
    await queue.exclusively(async () => Promise.all((await queue.getAll()).filter(isWanted).map(send)));
    await tryLater();
  }

  async function tryLater() {
    // Letters under way are left out, because `tryLater` runs again after they are sent.
    const left = (await queue.getAll()).filter(({ id }) => !underWay.has(id)).flatMap((letter) => letter.to);
    clearTimeout(timer);
    if (left.length && postman.isReady()) timer = setTimeout(() => void flush(), postman.pauseFor(left));
  }

  return {
    flush,

    /** Stored when this resolves. With `notify` it wakes its readers, who then have something to look at. */
    async tell(to: Did | readonly Did[], text: string, { notify = false, groupId }: LetterOptions = {}): Promise<void> {
      const dids = [to].flat().map(normalizeDid);
      const [conversationId] = dids;
      if (!conversationId) return;
      const letter = await queue.enqueue({ id: nextMessageId(), conversationId, to: dids, text, notify, groupId });
      void send(letter).then(tryLater);
    },

    stop: (): void => clearTimeout(timer),
  };
}
export type Letters = ReturnType<typeof createLetters>;
