/**
 * After a person begins a new session, they can no longer decrypt what was encrypted for the old one. So waiting messages are encrypted
 * again, and messages that were sent but never confirmed return to the outbox, before all others for that person.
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

const RESEND_PAUSE_MS = 10_000;
const RESENDS_BEFORE_BACKOFF = 3;
/** How many missing messages are sent at once. The reader asks for the next ones when these arrive. */
const MAX_RESENT_AT_ONCE = 30;

type Entries = Jobs<MessageOutboxEntry>;
type Deps = {
  store: Store;
  services: { stateSaver: Pick<StateSaver, 'changeMessages'> };
  now(): number;
  /** Changes the outbox in one transaction. */
  update<T>(change: (entries: Entries) => T): Promise<T>;
};

export function createResending({ store, services, now, update }: Deps) {
  /** Ids of envelopes that their readers can no longer decrypt, though the gateway may still accept them. */
  const outdatedEnvelopes = new Set<string>();

  const rowsOf = (did: Did) => messagesOf(store.get().conversations, did).filter(({ isSelf }) => isSelf);
  const isUnconfirmed = ({ status, recalled }: ChatMessage) => status === 'sent' && !recalled;

  /** Whether another tab has just sent the message and removed its outbox entry, which this tab does not show yet. */
  const isJustSent = (did: Did, row: ChatMessage, entries: Entries) =>
    row.status === 'sending' && !row.recalled && !entries[row.id] && hasLeft(did, sharedIdOf(row));

  const ownReaction = (did: Did, row: ChatMessage) => ownReactionSignal(did, row, store.get().myIdentity?.did ?? '');

  const editSignal = (row: ChatMessage) =>
    encodeEditControl(sharedIdOf(row), decodeEnvelope(row.text).body, row.editedAt);

  /** The message as its readers have it, or will: without unsendings and edits that still wait, and may come too late. */
  function withoutWaitingChanges(entries: Entries, row: ChatMessage): ChatMessage {
    const changes = Object.values(entries).filter((entry) => changesOf(entry)?.former.id === row.id);
    const [first] = changes.sort((a, b) => a.createdAt - b.createdAt);
    return (first && changesOf(first)?.former) ?? row;
  }

  /** Shows messages as "sending" in all tabs. Receipts for an earlier copy no longer count. */
  function showWaiting(did: Did, rows: readonly ChatMessage[]) {
    const to = { status: 'sending', reported: undefined, readByDids: undefined } as const;
    if (rows.length) services.stateSaver.changeMessages(rows.map(({ id }) => ({ did, id, to })));
  }

  function forget(entries: Entries, did: Did) {
    for (const entry of Object.values(entries)) {
      if (!sameDid(entry.conversationId, did)) continue;
      const id = entry.state.name === 'asking' ? undefined : envelopeIdOf(entry);
      if (id) outdatedEnvelopes.add(id);
      entries[entry.id] = next(entry, { name: 'new session' })!;
    }
  }

  function putInFront(entries: Entries, did: Did, rows: readonly ChatMessage[]) {
    // Keep these fields: the earlier entry may be just being encrypted, or may have been sent without an answer.
    const before = rows.map(({ id }) => {
      const { sessions, leftAt, isAgain } = entries[id] ?? {};
      return { sessions, leftAt, isAgain };
    });
    // The gateway has just accepted these messages, and their entries were about to be removed.
    for (const row of rows) delete entries[sharedIdOf(row)];
    const first = Math.min(now(), ...Object.values(entries).map(({ createdAt }) => createdAt));
    for (const [i, row] of rows.entries()) {
      const { id } = row;
      const said = withoutWaitingChanges(entries, row);
      const createdAt = first - rows.length + i;
      const common = { conversationId: did, isGroup: false, attempts: 0 };
      entries[id] = { ...common, id, text: said.text, state: { name: 'owed' }, ...before[i], createdAt };
      const addSignalBehind = (part: number, text: string) => {
        const behind = { id: id + part, createdAt: createdAt + part };
        entries[behind.id] = { ...common, ...behind, text, notify: false, state: { name: 'written' } };
      };
      // The reader may have the message as it was before the edit.
      if (said.isEdited) addSignalBehind(0.25, editSignal(said));
      // The reader has dropped the user's reaction, because this message was missing.
      const reaction = ownReaction(did, row);
      if (reaction) addSignalBehind(0.5, reaction);
    }
  }

  /** Adds a signal to the end of the outbox. */
  function addSignalLast(entries: Entries, did: Did, id: MessageId, text: string) {
    const createdAt = Math.max(now(), ...Object.values(entries).map((entry) => entry.createdAt + 1));
    // Keep the number of sessions, because the earlier entry may be just being encrypted for the old session.
    const { sessions } = entries[id] ?? {};
    const common = { conversationId: did, isGroup: false, attempts: 0, state: { name: 'written' } } as const;
    entries[id] = { ...common, id, createdAt, sessions, text, notify: false };
  }

  /**
   * Sends the timer that the user has chosen. It changes nothing if the reader has it, or has chosen another one since. It comes after the
   * messages, because a new phone may not know its friends yet, and adds the user with the first message.
   */
  function addTimer(entries: Entries, did: Did) {
    const { expireAfterSec = 0, expireSetAt } = findContact(store.get().contacts, did) ?? {};
    // The user chose the present timer if the notice about it is the user's own.
    const own = rowsOf(did).find(({ id, isSystem }) => isSystem && id === expireSetAt);
    if (own) addSignalLast(entries, did, own.id + 0.5, encodeExpireControl(expireAfterSec, own.id));
  }

  /**
   * Sends the user's reactions, unsendings and edits of messages that the reader has: no receipt confirms them, and they may have reached
   * only the reader's old phone. Known changes have no effect, and the reader's device checks whether an unsending or edit came in time.
   */
  function addOwnChanges(entries: Entries, did: Did, lost: readonly ChatMessage[]) {
    const add = (id: MessageId, text: string) => addSignalLast(entries, did, id, text);
    const theirs = messagesOf(store.get().conversations, did).filter(
      (row) => !row.isSystem && !isAgentDid(row.senderDid) && !lost.includes(row),
    );
    for (const row of theirs.slice(-MAX_RESENT_AT_ONCE)) {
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
   * Whether the message was sent again a moment ago: a receipt that was written before it arrived may ask for it once more. The pause
   * grows, because some apps ask without end.
   */
  function wasJustResent(row: ChatMessage, to?: Did): boolean {
    const { at = 0, times = 0 } = resends.get(resendKey(row, to)) ?? {};
    return Math.abs(now() - at) < RESEND_PAUSE_MS * 2 ** Math.max(0, times - RESENDS_BEFORE_BACKOFF);
  }

  return {
    /** Sends messages again that a gateway has lost, as their reader noticed. They are still shown as sent. */
    async sendMissing(peerDid: Did, gaps: readonly Gap[]): Promise<void> {
      const did = normalizeDid(peerDid);
      const rows = messagesToResend(rowsOf(did), gaps)
        .filter((row) => !wasJustResent(row))
        .slice(0, MAX_RESENT_AT_ONCE);
      for (const row of rows) noteResend(row);
      if (rows.length) await update((entries) => putInFront(entries, did, rows));
    },

    /** The messages of a group that one member lacks, to be sent again to that member only. */
    missedBy(peerDid: Did, gaps: readonly Gap[], groupId: GroupId): ChatMessage[] {
      const thread = messagesOf(store.get().conversations, groupId);
      const rows = messagesToResend(thread, gaps, peerDid)
        .filter((row) => !wasJustResent(row, peerDid))
        .slice(0, MAX_RESENT_AT_ONCE);
      for (const row of rows) noteResend(row, peerDid);
      return rows;
    },

    /**
     * For a new session that the user's own device began. Envelopes that are at the gateway arrive before it, so they can still be
     * decrypted.
     */
    forgetEnvelopes: (did: Did): Promise<void> => update((entries) => forget(entries, did)),

    /**
     * Handles a new session that the other person began: all messages that they may lack return to the outbox, so nothing is lost if the
     * page closes.
     */
    async resendUnconfirmed(peerDid: Did): Promise<void> {
      const did = normalizeDid(peerDid);
      const lost = await update((entries) => {
        const rows = rowsOf(did).filter((row) => isUnconfirmed(row) || isJustSent(did, row, entries));
        forgetSentIds(did);
        forget(entries, did);
        putInFront(entries, did, rows);
        addOwnChanges(entries, did, rows);
        addTimer(entries, did);
        return rows;
      });
      showWaiting(did, lost);
    },

    /** Sends a message again whose unsending came too late: its reader may have begun a new session before they read it. */
    async sendRestored({ id }: ChatMessage, did: Did): Promise<void> {
      const isLacking = ({ status, recalled }: ChatMessage) => !recalled && status !== 'delivered' && status !== 'read';
      const rows = rowsOf(did).filter((row) => row.id === id && isLacking(row));
      if (!rows.length) return;
      await update((entries) => putInFront(entries, did, rows));
      showWaiting(did, rows);
    },

    isOutdatedEnvelope: (envelopeId: string | undefined): boolean =>
      envelopeId !== undefined && outdatedEnvelopes.delete(envelopeId),

    /** Readers who got a message from the user's other device know it by its `claimedId`. */
    showHeldBack(held: readonly MessageOutboxEntry[]): void {
      const rows = held.flatMap(({ id, conversationId: did }) => {
        const row = rowsOf(did).find((one) => one.id === id && one.status === 'sending');
        return row ? [{ did, row }] : [];
      });
      services.stateSaver.changeMessages(
        rows.map(({ did, row }) => ({
          did,
          id: row.id,
          to: { status: row.reported ?? 'failed', reported: undefined, claimedId: sharedIdOf(row) },
        })),
      );
    },

    /** The message was encrypted again, and nobody has this copy. Receipts that came meanwhile were about later messages. */
    resetReceipts({ id, conversationId: did }: MessageOutboxEntry): void {
      showWaiting(
        did,
        rowsOf(did).filter((row) => row.id === id && row.reported),
      );
    },
  };
}

export type Resending = ReturnType<typeof createResending>;
