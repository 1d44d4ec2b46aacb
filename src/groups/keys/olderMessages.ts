/**
 * Handles group messages that no key can decrypt any more: if a key arrives late, it only decrypts the last messages before that, and a
 * key can be lost with its writer's phone. The reader's app asks the writer's app to send such messages again, to this reader only.
 */
import { includesDid, sameDid } from '../../foundation/did';
import type { ChatMessage, Did, GroupId, Time } from '../../foundation/records';
import { hasAnswered } from '../../messaging/contactList';
import { isConfirmedPeer } from '../../messaging/contacts/isConfirmedPeer';
import { messagesOf } from '../../messaging/conversations';
import { sendingDetailsOf } from '../../messaging/messageOrder';
import { reactionSignal } from '../../messaging/reactionSignal';
import { missedPayload, skRequestPayload } from '../../protocol/groups/groupPayloads';
import { MAX_MISSED_GROUP_MESSAGES_PER_REQUEST } from '../../protocol/groups/parseGroupPayload';
import { withSendingDetails } from '../../protocol/messageEnvelope';
import type { GroupDeps } from '../groupServices';
import type { KeySharing } from './keySharing';
import type { GroupRetryEntry, LateMessageStore } from './lateMessageStore';
import type { PayloadOptions, PayloadOutbox } from './payloadOutbox';

/** Many messages that no key can decrypt may arrive together. The app waits this long, and then asks for all of them in one request. */
const REQUEST_RESENDING_OF_UNDECRYPTABLE_MESSAGES_DEBOUNCE_MS = 500;
/** The same message is sent again to the same member at most once in this time. */
const MIN_RESENDING_INTERVAL_PER_MESSAGE_AND_MEMBER_MS = 600_000;
const [MAX_MESSAGES_PER_ENVELOPE, MAX_CHARACTERS_PER_ENVELOPE] = [50, 100_000];
const MAX_EMOJI_REACTIONS_RESENT_PER_MEMBER_REQUEST = 200;
/**
 * How many characters of old messages are sent again per hour to members who are not the user's friends, for all these members together.
 */
const [MAX_RESENT_CHARACTERS_PER_HOUR, HOUR_MS] = [5_000_000, 3_600_000];

/** Splits messages into portions that fit into one envelope. */
function inPortions(texts: readonly string[]): string[][] {
  const portions: string[][] = [];
  let size = 0;
  for (const text of texts) {
    const last = portions.at(-1);
    size += text.length;
    if (last && last.length < MAX_MESSAGES_PER_ENVELOPE && size <= MAX_CHARACTERS_PER_ENVELOPE) last.push(text);
    else {
      portions.push([text]);
      size = text.length;
    }
  }
  return portions;
}

export function createMessageRequests(
  { store, services }: Pick<GroupDeps, 'store' | 'services'>,
  { payloads, waiting }: { payloads: PayloadOutbox; waiting: LateMessageStore },
) {
  /** The messages that this device has requested since the last login, each with its group. */
  const asked = new Map<string, GroupId>();
  const due = new Map<GroupId, ReturnType<typeof setTimeout>>();

  async function ask(groupId: GroupId): Promise<void> {
    due.delete(groupId);
    if (!services.otherDevice.mayActForAccount() || !hasAnswered(store.get(), groupId)) return;
    const nameOf = ({ sk, senderDid }: GroupRetryEntry) => `${senderDid} ${sk.id}`;
    const missing = (await waiting.list(groupId)).filter(
      (entry) => entry.isOlder && !entry.isGivenUp && !entry.fromMe && !asked.has(nameOf(entry)),
    );
    const seq = services.groupLogs.seqOf(groupId);
    for (const writer of new Set(missing.map(({ senderDid }) => senderDid))) {
      const theirs = missing.filter(({ senderDid }) => senderDid === writer);
      for (let i = 0; i < theirs.length; i += MAX_MISSED_GROUP_MESSAGES_PER_REQUEST) {
        const some = theirs.slice(i, i + MAX_MISSED_GROUP_MESSAGES_PER_REQUEST);
        await payloads.tell(writer, skRequestPayload(groupId, { seq, taken: some.map((one) => one.receivedAt) }));
        for (const entry of some) asked.set(nameOf(entry), groupId);
      }
    }
  }

  function askSoon(groupId: GroupId): void {
    clearTimeout(due.get(groupId));
    const run = () => void ask(groupId).catch((error) => console.warn('[Groups] older texts not asked for yet', error));
    due.set(groupId, setTimeout(run, REQUEST_RESENDING_OF_UNDECRYPTABLE_MESSAGES_DEBOUNCE_MS));
  }

  return {
    askSoon,
    /** Asks this person once more for the messages that this device has requested from them before, if they are still missing. */
    askAgain(did: Did): void {
      for (const [name, groupId] of asked) {
        if (!sameDid(name.split(' ')[0], did)) continue;
        asked.delete(name);
        askSoon(groupId);
      }
    },
    beginAnew: (): void => asked.clear(),
  };
}

/**
 * Sends messages again to a member who lacks them. People who are not friends can only get a limited amount, because accounts cost nothing,
 * and hundreds of invented members could ask for everything. An honest member's app asks again after its next login.
 */
export function createMessageResending({ store, now }: Pick<GroupDeps, 'store' | 'now'>, payloads: PayloadOutbox) {
  let [since, characters] = [0, 0];

  function mayLeave(to: Did, texts: readonly string[]): boolean {
    if (isConfirmedPeer(store.get(), to)) return true;
    if (Math.abs(now() - since) >= HOUR_MS) [since, characters] = [now(), 0];
    if (characters >= MAX_RESENT_CHARACTERS_PER_HOUR) return false;
    characters += texts.join('').length;
    return true;
  }

  return async (groupId: GroupId, to: Did, texts: readonly string[], options?: PayloadOptions): Promise<void> => {
    if (!mayLeave(to, texts)) return;
    for (const some of inPortions(texts)) await payloads.tell(to, missedPayload(groupId, { texts: some }), options);
  };
}
export type ResendMessages = ReturnType<typeof createMessageResending>;

export function createMessageAnswers(
  { store, services, now }: GroupDeps,
  { payloads, sharing, sendMissed }: { payloads: PayloadOutbox; sharing: KeySharing; sendMissed: ResendMessages },
) {
  const answeredAt = new Map<string, number>();

  /** Whether a message or reaction may be sent again to a member. False if it was sent to the same member a moment ago. */
  function isDue(name: string): boolean {
    if (Math.abs(now() - (answeredAt.get(name) ?? 0)) < MIN_RESENDING_INTERVAL_PER_MESSAGE_AND_MEMBER_MS) return false;
    answeredAt.set(name, now());
    return true;
  }

  /**
   * Returns the user's reactions to all messages of the group up to the given time. They were encrypted with the same key as the requested
   * messages, and members cannot ask for reactions separately.
   */
  function reactionsUntil(groupId: GroupId, time: Time, isForThem: (row: ChatMessage) => boolean): string[] {
    const { conversations, myIdentity } = store.get();
    const me = myIdentity?.did ?? '';
    const words = messagesOf(conversations, groupId).flatMap((row) => {
      const emoji = row.reactions?.find(({ dids }) => includesDid(dids, me))?.emoji;
      return emoji && row.id <= time && isForThem(row) ? (reactionSignal(groupId, row, emoji, me) ?? []) : [];
    });
    return words.slice(-MAX_EMOJI_REACTIONS_RESENT_PER_MEMBER_REQUEST);
  }

  /**
   * Answers a member who asks for messages that the user has written. `taken` has the times at which the gateway accepted these messages,
   * by which they are found.
   */
  return async (groupId: GroupId, asker: Did, taken: readonly Time[]): Promise<void> => {
    // Read the stored conversation again, because another tab may have just changed it.
    await services.stateSaver.reread([groupId]);
    const isForThem = await sharing.messagesFor(groupId, asker);
    const own = messagesOf(store.get().conversations, groupId).filter(({ isSelf, isSystem }) => isSelf && !isSystem);
    const rowsAt = new Map<Time | undefined, ChatMessage[]>();
    for (const row of own) rowsAt.set(row.takenAt, [...(rowsAt.get(row.takenAt) ?? []), row]);
    const [found, unsent, gone]: [ChatMessage[], Time[], Time[]] = [[], [], []];
    for (const at of new Set(taken)) {
      const there = (rowsAt.get(at) ?? []).filter(isForThem);
      if (there.length && !isDue(`${groupId} ${asker} ${at}`)) continue;
      found.push(...there.filter(({ recalled }) => !recalled));
      if (there.some(({ recalled }) => recalled)) unsent.push(at);
      if (!there.length) gone.push(at);
    }
    const sent = await services.messageOutbox.withoutWaitingEdits(found);
    const texts = sent.map((row) => withSendingDetails(row.text, sendingDetailsOf(row)));
    const reactions = reactionsUntil(groupId, Math.max(...taken), isForThem);
    texts.push(...reactions.filter((word) => isDue(`${groupId} ${asker} ${word}`)));
    await sendMissed(groupId, asker, texts);
    if (unsent.length || gone.length) await payloads.tell(asker, missedPayload(groupId, { unsent, gone }));
  };
}
export type AnswerMessageRequest = ReturnType<typeof createMessageAnswers>;
