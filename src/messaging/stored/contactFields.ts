/** All fields of a contact: how each is stored, and how two copies are merged. The compiler asks for a row for each new field. */
import { normalizeDid } from '../../foundation/did';
import { newerFields } from '../../foundation/readers';
import type { Contact, Did } from '../../foundation/records';
import { asIs, type StoredFields, whenFilled, whenTrue } from './storedRecords';

/** Normalises a list of DIDs and removes duplicates. */
export const uniqueDids = (dids: readonly Did[] | undefined): Did[] | undefined =>
  dids && [...new Set(dids.map((did) => normalizeDid(String(did))).filter(Boolean))];

type Row<V> = {
  /** Which fields of a contact are stored. 'account': stored and synchronised with the account. 'run': kept only while the app runs. */
  kept: 'account' | 'run';
  /** Prepares a field of a contact for storing. Undefined is not stored. */
  tidy(value: V): V | undefined;
  /**
   * True for fields that the user chooses, such as a remark. If two devices differ, the later choice wins. Most other fields may differ
   * between the user's devices.
   */
  isDecided?: true;
  /** Merges the values that two copies of a contact have for a field; `next` is from the later copy. */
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
  // When two copies of a contact are merged, the chat is archived only if both copies say so, because a visible chat must not vanish.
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
  // When two copies of a contact are merged, the person is a stranger only if both copies say so.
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

/** How each field of a contact is written to this device's storage. */
export const storedContactFields = Object.fromEntries(
  rules.map(([field, { kept, tidy }]) => [field, kept === 'run' ? null : tidy]),
) as StoredFields<Contact>;

/** Merges two copies of a contact; `next` is the later one. */
export const meetContacts = (old: Contact, next: Contact): Contact =>
  ({
    ...Object.fromEntries(rules.map(([field, { meet }]) => [field, meet(old[field], next[field])])),
    ...newerFields(old, contactFields),
    ...newerFields(next, contactFields),
  }) as Contact;
