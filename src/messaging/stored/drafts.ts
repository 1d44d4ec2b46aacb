/**
 * Stores what was begun in each conversation: the text in the composer, the message that it answers, and an edit. Texts of other people are
 * never stored here, because they may be unsent or disappear.
 */
import type { AppState, Store } from '../../foundation/app';
import { sharedNow } from '../../foundation/clock';
import { normalizeDid, sameDid } from '../../foundation/did';
import type { Did, MessageId } from '../../foundation/records';
import { messageContent } from '../../protocol/messageContent';
import { messagesOf, removeDidEntry } from '../conversations';
import { findMessage, sharedIdOf } from '../messageReducers';
import { canEdit } from '../messageRules';
import type { Composer } from '../state';
import { byNormalDid } from './storedMap';

export type Drafts = Readonly<Record<Did, string>>;

/** Reads stored drafts. Texts stay as they were typed; empty ones are left out. */
export const normalizeDrafts = (map: unknown): Drafts =>
  byNormalDid<string>(map, (value, earlier) => (typeof value === 'string' && value.trim() ? value : earlier));
export const draftFor = (drafts: Drafts, did: Did): string =>
  drafts[normalizeDid(did)] || drafts[did] || normalizeDrafts(drafts)[normalizeDid(did)] || '';

/** In the drafts, the value under this key says to which message the user is replying: `<id> <author>`. */
const replyKey = (did: Did): string => `${normalizeDid(did)}#reply`;
/** In the drafts, the value under this key is an unfinished edit: `<id> <new text>`, or only `<id>` if the text is not changed yet. */
const editKey = (did: Did): string => `${normalizeDid(did)}#edit`;

/** The conversation to which a stored draft belongs. */
export const didOfDraft = (key: string): Did => key.replace(/#.*/, '');

const readEntry = (entry = ''): { msgId: MessageId; rest?: string } | undefined => {
  const [, id, rest] = /^(\d{1,15})(?: (.*))?$/s.exec(entry) ?? [];
  return id === undefined ? undefined : { msgId: Number(id), rest };
};

export function beganReply({ drafts }: Pick<AppState, 'drafts'>, did: Did): Composer['replyTo'] {
  const { msgId, rest: author } = readEntry(drafts[replyKey(did)]) ?? {};
  return msgId !== undefined && author ? { msgId, author } : null;
}

/** Puts a text below the text that the draft already has. */
export const joinTexts = (before: string, text: string): string =>
  before.trim() ? `${before.trimEnd()}\n${text}` : text;

/** The new text of an edit; undefined if nothing was changed. */
const newWords = ({ text, editing }: Composer): string | undefined =>
  editing && text !== messageContent(editing).body ? text : undefined;

/**
 * The stored form of what is in the composer: either the edit, or the draft with the message that it answers. So an edit does not change
 * the draft, and a new draft does not change the edit.
 */
function entriesOf(composer: Composer): Record<string, string> {
  const { did, text, replyTo, editing } = composer;
  if (!did) return {};
  if (editing) {
    const words = newWords(composer);
    return { [editKey(did)]: words === undefined ? `${sharedIdOf(editing)}` : `${sharedIdOf(editing)} ${words}` };
  }
  return {
    [normalizeDid(did)]: text.trim() ? text : '',
    [replyKey(did)]: replyTo ? `${replyTo.msgId} ${replyTo.author}` : '',
  };
}

/** Changes entries in the drafts. Empty ones are removed. Returns the same map if nothing changes. */
function withEntries(drafts: Drafts, entries: Drafts): Drafts {
  if (Object.entries(entries).every(([key, entry]) => (drafts[key] ?? '') === entry)) return drafts;
  return Object.fromEntries(Object.entries({ ...drafts, ...entries }).filter(([, entry]) => entry));
}

type State = Pick<AppState, 'drafts' | 'conversations' | 'myIdentity'>;

const draftIn = (state: State, did: Did): Composer => ({
  did,
  text: draftFor(state.drafts, did),
  replyTo: beganReply(state, did),
  editing: null,
});

/** The edit that was begun in this conversation. Null if there is none, or if it is too late to edit the message. */
function editIn({ drafts, conversations, myIdentity }: State, did: Did, now: number): Composer | null {
  const { msgId, rest: words } = readEntry(drafts[editKey(did)]) ?? {};
  const message =
    msgId === undefined ? undefined : findMessage(messagesOf(conversations, did), { msgId, author: myIdentity?.did });
  if (!message || !canEdit(message, now)) return null;
  return { did, text: words ?? messageContent(message).body, replyTo: null, editing: message };
}

/** Stores the content of the composer as a draft. */
export const keepComposer = (store: Store): void =>
  store.set('drafts', (drafts) => withEntries(drafts, entriesOf(store.get().composer)));

/** Changes what is in the composer, and stores it immediately. */
export const setComposer = (store: Store, composer: Composer): void =>
  store.together(() => {
    store.set('composer', composer);
    keepComposer(store);
  });

/** Ends the editing of a message and shows the draft again, with `words` added to it. */
function leaveEdit(store: Store, did: Did, words = ''): void {
  store.together(() => {
    store.set('drafts', (drafts) => withEntries(drafts, { [editKey(did)]: '' }));
    const draft = draftIn(store.get(), did);
    setComposer(store, words.trim() ? { ...draft, text: joinTexts(draft.text, words) } : draft);
  });
}

/** Ends an edit in the composer. 'done': it was sent or given up. 'keep': its new text is added to the draft. */
export function endEdit(store: Store, words: 'done' | 'keep'): void {
  const { composer } = store.get();
  if (composer.editing) leaveEdit(store, composer.did, words === 'keep' ? newWords(composer) : '');
}

/**
 * Fills the composer with what was begun in this conversation. If it is too late for an edit or its message is gone, its text is added to
 * the draft.
 */
export function resumeComposer(store: Store, did: Did, now = sharedNow()): void {
  const state = store.get();
  const edit = editIn(state, did, now);
  // While messages are still loading, the message that the user was editing may not be there yet. So keep the edit.
  if (edit || !state.storedStateLoaded) store.set('composer', edit ?? draftIn(state, did));
  else leaveEdit(store, did, readEntry(state.drafts[editKey(did)])?.rest);
}

/** Whether the stored drafts already have the present content of the composer. */
export const isKept = ({ composer, drafts }: Pick<AppState, 'composer' | 'drafts'>): boolean =>
  Object.entries(entriesOf(composer)).every(([key, entry]) => (drafts[key] ?? '') === entry);

/** Shows in the composer what another tab has written or sent, unless the user is writing here. */
export function followDrafts(store: Store, before: Drafts): void {
  const state = store.get();
  const { composer, drafts } = state;
  const isChanged = Object.keys(entriesOf(composer)).some((key) => drafts[key] !== before[key]);
  if (!isChanged || !isKept({ composer, drafts: before })) return;
  const edit = composer.editing && editIn(state, composer.did, sharedNow());
  store.set('composer', edit ?? draftIn(state, composer.did));
}

/** Changes the draft of a conversation. The draft is in the composer if this conversation is open and no message is being edited. */
function changeDraft(store: Store, did: Did, change: (draft: Composer) => Partial<Composer>): void {
  const { composer } = store.get();
  const isOpen = sameDid(composer.did, did) && !composer.editing;
  const draft = isOpen ? composer : draftIn(store.get(), did);
  const changed = { ...draft, ...change(draft) };
  if (isOpen) setComposer(store, changed);
  else store.set('drafts', (drafts) => withEntries(drafts, entriesOf(changed)));
}

/** Removes a text from the draft, because it was scheduled. Text that was added since stays. */
export const takeDraft = (store: Store, did: Did, text: string): void =>
  changeDraft(store, did, (draft) => {
    const rest = draft.text.startsWith(text) ? draft.text.slice(text.length) : draft.text;
    return { text: /^\S/.test(rest) ? draft.text : rest.trimStart(), replyTo: null };
  });

/**
 * Adds a text to the draft because it is not sent after all. Adding the same text again changes nothing, so a failed attempt can be
 * repeated.
 */
export const returnToDraft = (store: Store, did: Did, text: string, replyTo: Composer['replyTo'] = null): void =>
  changeDraft(store, did, (draft) => {
    if (`\n${draft.text}`.endsWith(`\n${text}`)) return {};
    return { text: joinTexts(draft.text, text), replyTo: draft.text.trim() ? draft.replyTo : replyTo };
  });

/** Removes everything that is unfinished in a conversation: the draft, the note to which message it replies, and an edit that was begun. */
export const withoutDrafts = (drafts: Drafts, did: Did): Drafts =>
  [did, replyKey(did), editKey(did)].reduce<Drafts>(removeDidEntry, drafts);
