/**
 * Every field of a contact, and what becomes of it. A new field compiles only with a row of its own.
 */
import { normalizeDid } from '../../foundation/did';
import { newerFields } from '../../foundation/readers';
import type { Contact, Did } from '../../foundation/records';
import { asIs, type StoredFields, whenFilled, whenTrue } from './storedRecords';

/** Normalised, each once, in order. */
export const uniqueDids = (dids: readonly Did[] | undefined): Did[] | undefined =>
  dids && [...new Set(dids.map((did) => normalizeDid(String(did))).filter(Boolean))];

type Row<V> = {
  /** "account": stored, and goes wherever the account goes, through signing out too. "run": known only while the app runs. */
  kept: 'account' | 'run';
  /** How it is written; undefined takes no room. */
  tidy(value: V): V | undefined;
  /** The user chose it. Of two devices the one holds where they did so later; all else each device keeps as it sees it. */
  isDecided?: true;
  /** Which holds when two copies of one contact meet. Later copies come second. */
  meet(old: V, next: V): V;
};

const latest = <V>(old: V, next: V): V => next ?? old;
const filled = (old: string | undefined, next: string | undefined) => next?.trim() || old;
const either = (old: boolean | undefined, next: boolean | undefined) => next || old;
const both = (old: boolean | undefined, next: boolean | undefined) => next && old;
const greater = (old = 0, next = 0) => Math.max(old, next) || undefined;
const trimmed = (text: string | undefined) => text?.trim() || undefined;

export const contactFields: { readonly [F in keyof Required<Contact>]: Row<Contact[F]> } = {
  did: { kept: 'account', tidy: asIs, meet: latest },
  name: { kept: 'account', tidy: asIs, meet: (old, next) => filled(old, next) ?? '' },
  avatarEmoji: { kept: 'account', tidy: asIs, meet: filled },
  avatarRef: { kept: 'account', tidy: asIs, meet: latest },
  isGroup: { kept: 'account', tidy: whenTrue, meet: either },
  memberDids: {
    kept: 'account',
    tidy: uniqueDids,
    meet: (old, next) => uniqueDids(next?.length ? next : old),
  },
  remark: { kept: 'account', tidy: trimmed, isDecided: true, meet: filled },
  pinned: { kept: 'account', tidy: whenTrue, isDecided: true, meet: either },
  pinnedAt: { kept: 'account', tidy: asIs, isDecided: true, meet: greater },
  muted: { kept: 'account', tidy: whenTrue, isDecided: true, meet: either },
  expireAfterSec: { kept: 'account', tidy: asIs, meet: latest },
  expireSetAt: { kept: 'account', tidy: asIs, meet: greater },
  groupClosed: { kept: 'account', tidy: whenTrue, meet: either },
  removedFromGroup: { kept: 'account', tidy: whenTrue, meet: either },
  // A chat that either copy shows must not vanish.
  archived: { kept: 'account', tidy: whenTrue, isDecided: true, meet: both },
  isUnread: { kept: 'account', tidy: whenTrue, meet: latest },
  muteAll: { kept: 'account', tidy: whenTrue, meet: latest },
  tags: {
    kept: 'account',
    tidy: whenFilled,
    isDecided: true,
    meet: (old, next) => (next || old ? [...new Set([...(old ?? []), ...(next ?? [])])] : undefined),
  },
  starred: { kept: 'account', tidy: whenTrue, isDecided: true, meet: latest },
  blocked: { kept: 'account', tidy: whenTrue, isDecided: true, meet: latest },
  updatedAt: { kept: 'account', tidy: asIs, meet: greater },
  isDeleted: { kept: 'account', tidy: whenTrue, meet: latest },
  isWithdrawn: { kept: 'account', tidy: whenTrue, meet: latest },
  since: { kept: 'account', tidy: asIs, meet: greater },
  decidedAt: { kept: 'account', tidy: asIs, meet: latest },
  unverifiedAt: { kept: 'account', tidy: asIs, meet: greater },
  owesTexts: { kept: 'account', tidy: whenTrue, meet: latest },
  // Who was confirmed once is confirmed.
  unconfirmed: { kept: 'account', tidy: whenTrue, meet: both },
  unanswered: { kept: 'account', tidy: whenTrue, meet: both },
  isAi: { kept: 'run', tidy: asIs, meet: latest },
  isChannel: { kept: 'run', tidy: asIs, meet: latest },
  channelCreatorDid: { kept: 'run', tidy: asIs, meet: latest },
  channelAdmins: { kept: 'run', tidy: asIs, meet: latest },
  subscriberCount: { kept: 'run', tidy: asIs, meet: latest },
};

type Rules = readonly [field: keyof Contact, row: Row<unknown>][];
const rules = Object.entries(contactFields) as unknown as Rules;

/** The way in which each is written, where this device stores it. */
export const storedContactFields = Object.fromEntries(
  rules.map(([field, { kept, tidy }]) => [field, kept === 'run' ? null : tidy]),
) as StoredFields<Contact>;

/** One contact out of two copies; `next` is the later one. */
export const meetContacts = (old: Contact, next: Contact): Contact =>
  ({
    ...Object.fromEntries(rules.map(([field, { meet }]) => [field, meet(old[field], next[field])])),
    ...newerFields(old, contactFields),
    ...newerFields(next, contactFields),
  }) as Contact;
