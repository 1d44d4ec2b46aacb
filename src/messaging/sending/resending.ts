/**
 * After a person begins a new session, they can no longer decrypt what was encrypted for the old one. So waiting messages are encrypted
 * again. Some messages were sent, but the person's app has never confirmed them. They are put into the outbox again, before all others for
 * that person.
 */
import type { Store } from '../../foundation/app';
import { isAgentDid, normalizeDid, sameDid } from '../../foundation/did';
import type { ChatMessage, Did, GroupId, MessageId } from '../../foundation/records';
import { encodeEditControl, encodeExpireControl, encodeRecallControl } from '../../protocol/controlMessage';
import type { Gap } from '../../protocol/controls/messageControls';
import { decodeEnvelope } from '../../protocol/messageEnvelope';
import { findContact } from '../contactList';
import { messagesOf } from '../conversations';
import { forgetSentIds, hasLeft } from '../messageGaps';
import { sharedIdOf } from '../messageReducers';
import { messagesToResend } from '../messagesToResend';
import { ownReactionSignal } from '../reactionSignal';
import type { StateSaver } from '../stored/stateSaver';
import { changesOf, envelopeIdOf, type MessageOutboxEntry, next } from './entryState';
import type { Jobs } from './persistentQueue';

const MIN_RESEND_INTERVAL_OF_SAME_MESSAGE_MS = 10_000;
const RESENDS_OF_SAME_MESSAGE_BEFORE_BACKOFF = 3;
/** How many missing messages are sent again together. When these have arrived, the reader's app asks for the next ones. */
const MAX_MESSAGES_RESENT_TOGETHER = 30;

type Entries = Jobs<MessageOutboxEntry>;
type Deps = {
  store: Store;
  services: { stateSaver: Pick<StateSaver, 'changeMessages'> };
  now(): number;
  /** A function that reads and changes the outbox in one transaction. */
  update<T>(change: (entries: Entries) => T): Promise<T>;
};

export function createResending({ store, services, now, update }: Deps) {
  /**
   * Ids of envelopes that were encrypted for an old session. Their readers can no longer decrypt them, but the gateway may still accept
   * them.
   */
  const outdatedEnvelopes = new Set<string>();

  const rowsOf = (did: Did) => messagesOf(store.get().conversations, did).filter(({ isSelf }) => isSelf);
  const isUnconfirmed = ({ status, recalled }: ChatMessage) => status === 'sent' && !recalled;

  /**
   * Whether another tab has just sent this message. Then the outbox has no entry for it any more, although this tab still shows it as
   * "sending".
   */
  const isJustSent = (did: Did, row: ChatMessage, entries: Entries) =>
    row.status === 'sending' && !row.recalled && !entries[row.id] && hasLeft(did, sharedIdOf(row));

  const ownReaction = (did: Did, row: ChatMessage) => ownReactionSignal(did, row, store.get().myIdentity?.did ?? '');

  const editSignal = (row: ChatMessage) =>
    encodeEditControl(sharedIdOf(row), decodeEnvelope(row.text).body, row.editedAt);

  const waitingChanges = (entries: Entries, row: ChatMessage) =>
    Object.values(entries).filter((entry) => changesOf(entry)?.former.id === row.id);

  /**
   * Returns the message as its readers have it, without the unsendings and edits that are still in the outbox, because these may come too
   * late.
   */
  function withoutWaitingChanges(entries: Entries, row: ChatMessage): ChatMessage {
    const changes = waitingChanges(entries, row);
    const [first] = changes.sort((a, b) => a.createdAt - b.createdAt);
    return (first && changesOf(first)?.former) ?? row;
  }

  /** Shows messages as "sending" in all tabs, and removes what earlier receipts said about them. */
  function showWaiting(did: Did, rows: readonly ChatMessage[]) {
    const to = { status: 'sending', reported: undefined, readByDids: undefined } as const;
    if (rows.length) services.stateSaver.changeMessages(rows.map(({ id }) => ({ did, id, to })));
  }

  /** Has an outbox entry encrypted and sent again, because its reader cannot use a copy that is on its way. */
  function renew(entries: Entries, entry: MessageOutboxEntry) {
    const id = entry.state.name === 'asking' ? undefined : envelopeIdOf(entry);
    if (id) outdatedEnvelopes.add(id);
    entries[entry.id] = next(entry, { name: 'new session' })!;
  }

  function forget(entries: Entries, did: Did) {
    for (const entry of Object.values(entries)) if (sameDid(entry.conversationId, did)) renew(entries, entry);
  }

  function putInFront(entries: Entries, did: Did, given: readonly ChatMessage[]) {
    // Send them in the order of their ids, because a receipt covers all lower ones. The conversation can have another order: it shows a file
    // where it was chosen, although the file's id is higher than those of texts that were sent during the upload.
    const rows = [...given].sort((a, b) => sharedIdOf(a) - sharedIdOf(b));
    // If the outbox already has an entry for a message, keep these fields of it, because that entry may be on its way right now. `sessions`
    // shows that it was encrypted for an old session, `leftAt` and `isAgain` when it was first sent and whether its reader may already have
    // it.
    const before = rows.map(({ id }) => {
      const { sessions, leftAt, isAgain } = entries[id] ?? {};
      return { sessions, leftAt, isAgain };
    });
    // If the gateway has only just accepted a message, the outbox still has an entry for it. Replace that entry by the new one.
    for (const row of rows) delete entries[sharedIdOf(row)];
    const first = Math.min(now(), ...Object.values(entries).map(({ createdAt }) => createdAt));
    for (const [i, row] of rows.entries()) {
      const { id } = row;
      const said = withoutWaitingChanges(entries, row);
      // The reader's app ignores an edit of a message that it lacks. So if an edit is already on its way, send it again after the message.
      for (const change of waitingChanges(entries, row)) renew(entries, change);
      const createdAt = first - rows.length + i;
      const common = { conversationId: did, isGroup: false, attempts: 0 };
      entries[id] = { ...common, id, text: said.text, state: { name: 'owed' }, ...before[i], createdAt };
      const addSignalBehind = (part: number, text: string) => {
        const behind = { id: id + part, createdAt: createdAt + part };
        entries[behind.id] = { ...common, ...behind, text, notify: false, state: { name: 'written' } };
      };
      // Send the edit again as well, because the reader may have the message as it was before the edit.
      if (said.isEdited) addSignalBehind(0.25, editSignal(said));
      // Send the user's reaction to this message again, because the reader's app has dropped it while the message was missing.
      const reaction = ownReaction(did, row);
      if (reaction) addSignalBehind(0.5, reaction);
    }
  }

  /** Adds a signal to the end of the outbox. */
  function addSignalLast(entries: Entries, did: Did, id: MessageId, text: string) {
    const createdAt = Math.max(now(), ...Object.values(entries).map((entry) => entry.createdAt + 1));
    // If the outbox already has this signal, keep its count of new sessions (`sessions`). By this count, the app notices if the signal is
    // just being encrypted for an old session.
    const { sessions } = entries[id] ?? {};
    const common = { conversationId: did, isGroup: false, attempts: 0, state: { name: 'written' } } as const;
    entries[id] = { ...common, id, createdAt, sessions, text, notify: false };
  }

  /**
   * Adds the user's timer for disappearing messages to the end of the outbox. If the reader already has this timer, or has chosen another
   * one since, the signal changes nothing. The timer is sent after the messages, because a new phone may not have the user in its contact
   * list before the first message arrives.
   */
  function addTimer(entries: Entries, did: Did) {
    const { expireAfterSec = 0, expireSetAt } = findContact(store.get().contacts, did) ?? {};
    // Send the timer for disappearing messages only if the user chose it, and not the other person. In that case, the chat has a notice
    // with the id `expireSetAt`.
    const own = rowsOf(did).find(({ id, isSystem }) => isSystem && id === expireSetAt);
    if (own) addSignalLast(entries, did, own.id + 0.5, encodeExpireControl(expireAfterSec, own.id));
  }

  /**
   * Sends the user's latest reactions, unsendings and edits again, for messages that the reader has. No receipt confirms such signals, so
   * they may have reached only the reader's old phone. Signals that the reader already has change nothing. The reader's app checks
   * whether an unsending or edit came in time.
   */
  function addOwnChanges(entries: Entries, did: Did, thread: readonly ChatMessage[], lost: readonly ChatMessage[]) {
    const add = (id: MessageId, text: string) => addSignalLast(entries, did, id, text);
    const theirs = thread.filter((row) => !row.isSystem && !isAgentDid(row.senderDid) && !lost.includes(row));
    for (const row of theirs.slice(-MAX_MESSAGES_RESENT_TOGETHER)) {
      const reaction = ownReaction(did, row);
      if (reaction) add(row.id + 0.5, reaction);
      const said = withoutWaitingChanges(entries, row);
      if (said.isSelf && said.recalled) add(row.id + 0.25, encodeRecallControl(sharedIdOf(row)));
      else if (said.isSelf && said.isEdited) add(row.id + 0.25, editSignal(said));
    }
  }

  const resends = new Map<string, { at: number; times: number }>();
  const resendKey = (row: ChatMessage, to = '') => `${sharedIdOf(row)} ${to}`;
  function noteResend(row: ChatMessage, to?: Did) {
    const { times = 0 } = resends.get(resendKey(row, to)) ?? {};
    resends.set(resendKey(row, to), { at: now(), times: times + 1 });
  }
  /**
   * Whether the message was sent again a moment ago. Then it is not sent once more, because the reader's app may have asked for it again
   * before it arrived. With each resend, the least time until the next one grows, because a faulty or modified app may keep asking.
   */
  function wasJustResent(row: ChatMessage, to?: Did): boolean {
    const { at = 0, times = 0 } = resends.get(resendKey(row, to)) ?? {};
    return (
      Math.abs(now() - at) <
      MIN_RESEND_INTERVAL_OF_SAME_MESSAGE_MS * 2 ** Math.max(0, times - RESENDS_OF_SAME_MESSAGE_BEFORE_BACKOFF)
    );
  }

  return {
    /** Sends messages again that a gateway has lost, as their reader's app has noticed. Here they are still shown as sent. */
    async sendMissing(peerDid: Did, gaps: readonly Gap[]): Promise<void> {
      const did = normalizeDid(peerDid);
      const rows = messagesToResend(rowsOf(did), gaps)
        .filter((row) => !wasJustResent(row))
        .slice(0, MAX_MESSAGES_RESENT_TOGETHER);
      for (const row of rows) noteResend(row);
      if (rows.length) await update((entries) => putInFront(entries, did, rows));
    },

    /** Returns the messages of a group that one member lacks, so that they can be sent again to that member only. */
    missedBy(peerDid: Did, gaps: readonly Gap[], groupId: GroupId): ChatMessage[] {
      const thread = messagesOf(store.get().conversations, groupId);
      const rows = messagesToResend(thread, gaps, peerDid)
        .filter((row) => !wasJustResent(row, peerDid))
        .slice(0, MAX_MESSAGES_RESENT_TOGETHER);
      for (const row of rows) noteResend(row, peerDid);
      return rows;
    },

    /**
     * Returns these messages as they were before edits that the gateway has not accepted yet. Such an edit may come too late and is then
     * undone, and only readers who had already got the new text would keep it.
     */
    withoutWaitingEdits: (rows: readonly ChatMessage[]): Promise<ChatMessage[]> =>
      update((entries) => {
        const waiting = Object.fromEntries(Object.entries(entries).filter(([, { state }]) => state.name !== 'taken'));
        return rows.map((row) => withoutWaitingChanges(waiting, row));
      }),

    /**
     * To be called when this device has begun a new session. Waiting messages are encrypted for that session. Envelopes that the gateway
     * already has arrive before the new session, so they can still be decrypted and are not sent again.
     */
    forgetEnvelopes: (did: Did): Promise<void> => update((entries) => forget(entries, did)),

    /**
     * To be called when another person has begun a new session. Puts all messages into the outbox again that the person may lack. Because
     * they are stored there, nothing is lost if the page is closed.
     */
    async resendUnconfirmed(peerDid: Did): Promise<void> {
      const did = normalizeDid(peerDid);
      // Take the messages as they are before the outbox is read. If the user edits one of them meanwhile, that edit is not in the outbox yet.
      // The message would be sent with the new text, and this device could not undo that if the edit itself came too late.
      const thread = messagesOf(store.get().conversations, did);
      const lost = await update((entries) => {
        const rows = thread.filter((row) => row.isSelf && (isUnconfirmed(row) || isJustSent(did, row, entries)));
        forgetSentIds(did);
        forget(entries, did);
        putInFront(entries, did, rows);
        addOwnChanges(entries, did, thread, rows);
        addTimer(entries, did);
        return rows;
      });
      showWaiting(did, lost);
    },

    /**
     * To be called when a message is shown again, because its unsending came too late. If its reader may lack the message, sends it again,
     * encrypted for their new session.
     */
    async sendRestored({ id }: ChatMessage, did: Did): Promise<void> {
      const isLacking = ({ status, recalled }: ChatMessage) => !recalled && status !== 'delivered' && status !== 'read';
      const rows = rowsOf(did).filter((row) => row.id === id && isLacking(row));
      if (!rows.length) return;
      await update((entries) => putInFront(entries, did, rows));
      showWaiting(did, rows);
    },

    isOutdatedEnvelope: (envelopeId: string | undefined): boolean =>
      envelopeId !== undefined && outdatedEnvelopes.delete(envelopeId),

    /**
     * Shows messages as failed, because the device to which the account has moved may send them.
     */
    showHeldBack(held: readonly MessageOutboxEntry[]): void {
      const rows = held.flatMap(({ id, conversationId: did }) => {
        const row = rowsOf(did).find((one) => one.id === id && one.status === 'sending');
        return row ? [{ did, row }] : [];
      });
      services.stateSaver.changeMessages(
        rows.map(({ did, row }) => ({
          did,
          id: row.id,
          to: { status: row.reported ?? 'failed', reported: undefined, mayHaveLeft: true },
        })),
      );
    },

    /**
     * To be called when a message was encrypted again and is about to be sent. If a receipt for a later message has arrived meanwhile, this
     * message counts as delivered. Undoes that, because its reader does not have the new envelope yet.
     */
    resetReceipts({ id, conversationId: did }: MessageOutboxEntry): void {
      showWaiting(
        did,
        rowsOf(did).filter((row) => row.id === id && row.reported),
      );
    },
  };
}

export type Resending = ReturnType<typeof createResending>;
