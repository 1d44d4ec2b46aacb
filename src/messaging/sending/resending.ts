/**
 * After a new start of the session with a person, nothing can be read there that was encrypted for the former one: what waits is
 * encrypted anew, and what had left without a word that it arrived waits again, ahead of everything else for that person.
 */
import type { Store } from '../../foundation/app';
import { isAgentDid, normalizeDid, sameDid } from '../../foundation/did';
import type { ChatMessage, Did, GroupId, MessageId } from '../../foundation/records';
import { encodeEditControl, encodeExpireControl, encodeRecallControl } from '../../protocol/controlMessage';
import type { Gap } from '../../protocol/controls/messageControls';
import { decodeEnvelope } from '../../protocol/messageEnvelope';
import { findContact } from '../contactList';
import { messagesOf } from '../conversations';
import { beginTexts, hasLeft } from '../formerTexts';
import { sharedIdOf } from '../messageReducers';
import { owedTexts } from '../owedTexts';
import { ownReactionWord } from '../reactionWord';
import type { StateSaver } from '../stored/stateSaver';
import { changesOf, envelopeIdOf, type MessageOutboxEntry, next } from './entryState';
import type { Jobs } from './persistentQueue';

const ON_ITS_WAY_MS = 10_000;
const USUAL_TRIES = 3;
/** So many of the missing messages leave at once. The next ones are asked for when these come. */
const MOST_AT_ONCE = 30;

type Entries = Jobs<MessageOutboxEntry>;
type Deps = {
  store: Store;
  services: { stateSaver: Pick<StateSaver, 'changeMessages'> };
  now(): number;
  /** One write, whole or not at all. */
  update<T>(change: (entries: Entries) => T): Promise<T>;
};

export function createResending({ store, services, now, update }: Deps) {
  /** Ids of envelopes that are of no use, though the gateway may be about to take them. */
  const forgotten = new Set<string>();

  const rowsOf = (did: Did) => messagesOf(store.get().conversations, did).filter(({ isSelf }) => isSelf);
  const isUnreported = ({ status, recalled }: ChatMessage) => status === 'sent' && !recalled;

  /** Another tab has sent it a moment ago, and no longer keeps a record of it. */
  const isJustSent = (did: Did, row: ChatMessage, entries: Entries) =>
    row.status === 'sending' && !row.recalled && !entries[row.id] && hasLeft(did, sharedIdOf(row));

  const ownReaction = (did: Did, row: ChatMessage) => ownReactionWord(did, row, store.get().myIdentity?.did ?? '');

  const editWord = (row: ChatMessage) =>
    encodeEditControl(sharedIdOf(row), decodeEnvelope(row.text).body, row.editedAt);

  /** As others have it, or will: an edit or unsending that waits goes behind it, and may yet come too late. */
  function withoutWaitingChanges(entries: Entries, row: ChatMessage): ChatMessage {
    const changes = Object.values(entries).filter((entry) => changesOf(entry)?.former.id === row.id);
    const [first] = changes.sort((a, b) => a.createdAt - b.createdAt);
    return (first && changesOf(first)?.former) ?? row;
  }

  /** In all tabs. What was said of the former copy says nothing of this one. */
  function showWaiting(did: Did, rows: readonly ChatMessage[]) {
    const to = { status: 'sending', reported: undefined, readByDids: undefined } as const;
    if (rows.length) services.stateSaver.changeMessages(rows.map(({ id }) => ({ did, id, to })));
  }

  function forget(entries: Entries, did: Did) {
    for (const entry of Object.values(entries)) {
      if (!sameDid(entry.conversationId, did)) continue;
      const id = entry.state.name === 'asking' ? undefined : envelopeIdOf(entry);
      if (id) forgotten.add(id);
      entries[entry.id] = next(entry, { name: 'new session' })!;
    }
  }

  function putInFront(entries: Entries, did: Did, rows: readonly ChatMessage[]) {
    // One of them may just be being encrypted, or have left without an answer.
    const before = rows.map(({ id }) => {
      const { sessions, leftAt, isAgain } = entries[id] ?? {};
      return { sessions, leftAt, isAgain };
    });
    // The gateway took these a moment ago, and their record was about to go.
    for (const row of rows) delete entries[sharedIdOf(row)];
    const first = Math.min(now(), ...Object.values(entries).map(({ createdAt }) => createdAt));
    for (const [i, row] of rows.entries()) {
      const { id } = row;
      const said = withoutWaitingChanges(entries, row);
      const createdAt = first - rows.length + i;
      const common = { conversationId: did, isGroup: false, attempts: 0 };
      entries[id] = { ...common, id, text: said.text, state: { name: 'owed' }, ...before[i], createdAt };
      const tellBehind = (part: number, text: string) => {
        const behind = { id: id + part, createdAt: createdAt + part };
        entries[behind.id] = { ...common, ...behind, text, notify: false, state: { name: 'written' } };
      };
      // Its reader may have the first words.
      if (said.isEdited) tellBehind(0.25, editWord(said));
      // The user's own reaction has found nothing there.
      const reaction = ownReaction(did, row);
      if (reaction) tellBehind(0.5, reaction);
    }
  }

  /** Behind all that waits. */
  function tellLast(entries: Entries, did: Did, id: MessageId, text: string) {
    const createdAt = Math.max(now(), ...Object.values(entries).map((entry) => entry.createdAt + 1));
    // It may just be being encrypted for a session that is over.
    const { sessions } = entries[id] ?? {};
    const common = { conversationId: did, isGroup: false, attempts: 0, state: { name: 'written' } } as const;
    entries[id] = { ...common, id, createdAt, sessions, text, notify: false };
  }

  /**
   * The timer that the user has chosen. Where they have it, or chose another one since, it changes nothing. It comes behind the texts: a
   * new phone may not know its friends yet, and notes the user by the first of them.
   */
  function tellTimer(entries: Entries, did: Did) {
    const { expireAfterSec = 0, expireSetAt } = findContact(store.get().contacts, did) ?? {};
    // Its notice tells whose choice it was.
    const own = rowsOf(did).find(({ id, isSystem }) => isSystem && id === expireSetAt);
    if (own) tellLast(entries, did, own.id + 0.5, encodeExpireControl(expireAfterSec, own.id));
  }

  /**
   * What the user did to messages that they have: nobody reports that, and it may have gone to their former phone. Where it is known, it
   * changes nothing. Of an unsending or edit their device knows whether it was taken in time.
   */
  function tellChanges(entries: Entries, did: Did, lost: readonly ChatMessage[]) {
    const tell = (id: MessageId, text: string) => tellLast(entries, did, id, text);
    const theirs = messagesOf(store.get().conversations, did).filter(
      (row) => !row.isSystem && !isAgentDid(row.senderDid) && !lost.includes(row),
    );
    for (const row of theirs.slice(-MOST_AT_ONCE)) {
      const reaction = ownReaction(did, row);
      if (reaction) tell(row.id + 0.5, reaction);
      const said = withoutWaitingChanges(entries, row);
      if (said.isSelf && said.recalled) tell(row.id + 0.25, encodeRecallControl(sharedIdOf(row)));
      else if (said.isSelf && said.isEdited) tell(row.id + 0.25, editWord(said));
    }
  }

  const sentAgain = new Map<string, { at: number; times: number }>();
  const leavingKey = (row: ChatMessage, to = '') => `${sharedIdOf(row)} ${to}`;
  function noteLeaving(row: ChatMessage, to?: Did) {
    const { times = 0 } = sentAgain.get(leavingKey(row, to)) ?? {};
    sentAgain.set(leavingKey(row, to), { at: now(), times: times + 1 });
  }
  /** Not twice in a moment: a receipt that was written before it came may name it again. Some ask without end, and wait longer and longer. */
  function isOnItsWay(row: ChatMessage, to?: Did): boolean {
    const { at = 0, times = 0 } = sentAgain.get(leavingKey(row, to)) ?? {};
    return Math.abs(now() - at) < ON_ITS_WAY_MS * 2 ** Math.max(0, times - USUAL_TRIES);
  }

  return {
    /** A gateway has dropped these, as their reader has found. They keep their tick, and leave once more. */
    async sendMissing(peerDid: Did, gaps: readonly Gap[]): Promise<void> {
      const did = normalizeDid(peerDid);
      const rows = owedTexts(rowsOf(did), gaps)
        .filter((row) => !isOnItsWay(row))
        .slice(0, MOST_AT_ONCE);
      for (const row of rows) noteLeaving(row);
      if (rows.length) await update((entries) => putInFront(entries, did, rows));
    },

    /** The same in a group, for one of its members: the others have them. */
    missedBy(peerDid: Did, gaps: readonly Gap[], groupId: GroupId): ChatMessage[] {
      const thread = messagesOf(store.get().conversations, groupId);
      const rows = owedTexts(thread, gaps, peerDid)
        .filter((row) => !isOnItsWay(row, peerDid))
        .slice(0, MOST_AT_ONCE);
      for (const row of rows) noteLeaving(row, peerDid);
      return rows;
    },

    /** The user's own device began the new session: what had left before is read before that. */
    forgetEnvelopes: (did: Did): Promise<void> => update((entries) => forget(entries, did)),

    /** The peer did. From here on nothing of theirs is lost, whenever the page ends. */
    async waitAgain(peerDid: Did): Promise<void> {
      const did = normalizeDid(peerDid);
      const lost = await update((entries) => {
        const rows = rowsOf(did).filter((row) => isUnreported(row) || isJustSent(did, row, entries));
        beginTexts(did);
        forget(entries, did);
        putInFront(entries, did, rows);
        tellChanges(entries, did, rows);
        tellTimer(entries, did);
        return rows;
      });
      showWaiting(did, lost);
    },

    /** Its unsending came too late, and its reader may have begun a new session before they read it. */
    async sendRestored({ id }: ChatMessage, did: Did): Promise<void> {
      const isLacking = ({ status, recalled }: ChatMessage) => !recalled && status !== 'delivered' && status !== 'read';
      const rows = rowsOf(did).filter((row) => row.id === id && isLacking(row));
      if (!rows.length) return;
      await update((entries) => putInFront(entries, did, rows));
      showWaiting(did, rows);
    },

    isForgotten: (envelopeId: string | undefined): boolean => envelopeId !== undefined && forgotten.delete(envelopeId),

    /** Whoever got it from the other device knows it by this id. */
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

    /** Nobody has had it like this: what was read meanwhile were later ones. */
    leavesAnew({ id, conversationId: did }: MessageOutboxEntry): void {
      showWaiting(
        did,
        rowsOf(did).filter((row) => row.id === id && row.reported),
      );
    },
  };
}

export type Resending = ReturnType<typeof createResending>;
