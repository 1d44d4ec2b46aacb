/**
 * What was begun in each conversation and not sent: a text, the message that it answers, and an edit with its words so far. Words of
 * others are never kept here: they may be unsent or disappear meanwhile.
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

/** Texts stay as typed; blank ones are none. */
export const normalizeDrafts = (map: unknown): Drafts =>
  byNormalDid<string>(map, (value, earlier) => (typeof value === 'string' && value.trim() ? value : earlier));
export const draftFor = (drafts: Drafts, did: Did): string =>
  drafts[normalizeDid(did)] || drafts[did] || normalizeDrafts(drafts)[normalizeDid(did)] || '';

/** `<id> <author>` */
const replyKey = (did: Did): string => `${normalizeDid(did)}#reply`;
/** `<id> <words>`, or the id alone while they are those of the message. */
const editKey = (did: Did): string => `${normalizeDid(did)}#edit`;

/** The conversation in which an entry was begun. */
export const didOfDraft = (key: string): Did => key.replace(/#.*/, '');

const readEntry = (entry = ''): { msgId: MessageId; rest?: string } | undefined => {
  const [, id, rest] = /^(\d{1,15})(?: (.*))?$/s.exec(entry) ?? [];
  return id === undefined ? undefined : { msgId: Number(id), rest };
};

export function beganReply({ drafts }: Pick<AppState, 'drafts'>, did: Did): Composer['replyTo'] {
  const { msgId, rest: author } = readEntry(drafts[replyKey(did)]) ?? {};
  return msgId !== undefined && author ? { msgId, author } : null;
}

/** Two texts that were written for one message. */
export const joinTexts = (before: string, text: string): string =>
  before.trim() ? `${before.trimEnd()}\n${text}` : text;

/** What an edit changed so far. */
const newWords = ({ text, editing }: Composer): string | undefined =>
  editing && text !== messageContent(editing).body ? text : undefined;

/** A text and its answer are one thing, an edit another: whoever writes the one leaves the other alone. */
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

/** An empty one goes. The same map where nothing changes. */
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

/** Null where there is none, or its time is over. */
function editIn({ drafts, conversations, myIdentity }: State, did: Did, now: number): Composer | null {
  const { msgId, rest: words } = readEntry(drafts[editKey(did)]) ?? {};
  const message =
    msgId === undefined ? undefined : findMessage(messagesOf(conversations, did), { msgId, author: myIdentity?.did });
  if (!message || !canEdit(message, now)) return null;
  return { did, text: words ?? messageContent(message).body, replyTo: null, editing: message };
}

/** With what stands in the composer. */
export const keepComposer = (store: Store): void =>
  store.set('drafts', (drafts) => withEntries(drafts, entriesOf(store.get().composer)));

/** Changes what is being written, and keeps it at once. */
export const setComposer = (store: Store, composer: Composer): void =>
  store.together(() => {
    store.set('composer', composer);
    keepComposer(store);
  });

/** The draft comes back. What was written for the message joins it, if `words` are given. */
function leaveEdit(store: Store, did: Did, words = ''): void {
  store.together(() => {
    store.set('drafts', (drafts) => withEntries(drafts, { [editKey(did)]: '' }));
    const draft = draftIn(store.get(), did);
    setComposer(store, words.trim() ? { ...draft, text: joinTexts(draft.text, words) } : draft);
  });
}

/** Ends an edit: it is given up or sent, or its new words are kept for another message. */
export function endEdit(store: Store, words: 'done' | 'keep'): void {
  const { composer } = store.get();
  if (composer.editing) leaveEdit(store, composer.did, words === 'keep' ? newWords(composer) : '');
}

/** Goes on with what was begun there. The words of an edit whose time is over, or whose message is gone, join the draft. */
export function resumeComposer(store: Store, did: Did, now = sharedNow()): void {
  const state = store.get();
  const edit = editIn(state, did, now);
  // Until all messages are there, the one that was edited may be to come.
  if (edit || !state.storedStateLoaded) store.set('composer', edit ?? draftIn(state, did));
  else leaveEdit(store, did, readEntry(state.drafts[editKey(did)])?.rest);
}

/** Whether all that stands in the composer was kept. */
export const isKept = ({ composer, drafts }: Pick<AppState, 'composer' | 'drafts'>): boolean =>
  Object.entries(entriesOf(composer)).every(([key, entry]) => (drafts[key] ?? '') === entry);

/** What another tab has sent, given up or written on, unless somebody is writing here. */
export function followDrafts(store: Store, before: Drafts): void {
  const state = store.get();
  const { composer, drafts } = state;
  const isChanged = Object.keys(entriesOf(composer)).some((key) => drafts[key] !== before[key]);
  if (!isChanged || !isKept({ composer, drafts: before })) return;
  const edit = composer.editing && editIn(state, composer.did, sharedNow());
  store.set('composer', edit ?? draftIn(state, composer.did));
}

/** The draft stands in the composer, unless another conversation is open or a message is being edited. */
function changeDraft(store: Store, did: Did, change: (draft: Composer) => Partial<Composer>): void {
  const { composer } = store.get();
  const isOpen = sameDid(composer.did, did) && !composer.editing;
  const draft = isOpen ? composer : draftIn(store.get(), did);
  const changed = { ...draft, ...change(draft) };
  if (isOpen) setComposer(store, changed);
  else store.set('drafts', (drafts) => withEntries(drafts, entriesOf(changed)));
}

/** A text leaves by another way, and its answer with it. What was added meanwhile, perhaps in another tab, stays. */
export const takeDraft = (store: Store, did: Did, text: string): void =>
  changeDraft(store, did, (draft) => {
    const rest = draft.text.startsWith(text) ? draft.text.slice(text.length) : draft.text;
    return { text: /^\S/.test(rest) ? draft.text : rest.trimStart(), replyTo: null };
  });

/** Adds a text that is not sent after all. Adding the same text again changes nothing, so a failed attempt can be repeated. */
export const returnToDraft = (store: Store, did: Did, text: string, replyTo: Composer['replyTo'] = null): void =>
  changeDraft(store, did, (draft) => {
    if (`\n${draft.text}`.endsWith(`\n${text}`)) return {};
    return { text: joinTexts(draft.text, text), replyTo: draft.text.trim() ? draft.replyTo : replyTo };
  });

/** All that was begun there. */
export const withoutDrafts = (drafts: Drafts, did: Did): Drafts =>
  [did, replyKey(did), editKey(did)].reduce<Drafts>(removeDidEntry, drafts);
