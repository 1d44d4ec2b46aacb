/**
 * Merges a contact or group as two devices know it. There is one date for adding or deleting the contact, and one for each choice of the
 * user, such as a remark. For each of them, the later decision wins. If dates are equal, the synchronised copy of the account wins, because
 * a device that was offline knows nothing newer.
 */
import { newerFields } from '../../foundation/readers';
import type { Contact, Time } from '../../foundation/records';
import { contactFields } from './contactFields';

type Field = keyof Contact;
const fields = Object.keys(contactFields) as Field[];
const decided = fields.filter((field) => contactFields[field].isDecided);
/** Fields of a contact that are synchronised between the user's devices, in addition to the user's choices, such as the remark. */
const shared: readonly Field[] = ['isDeleted', 'expireAfterSec', 'expireSetAt', 'unverifiedAt'];
const agreed = [...decided, ...shared];

const storedAs = (contact: Contact, field: Field): unknown =>
  (contactFields[field].tidy as (value: unknown) => unknown)(contact[field]);
const textOf = (contact: Contact, field: Field) => JSON.stringify(storedAs(contact, field));

/** When a person was last added to or deleted from the contacts. The field `since` is missing if it would equal `updatedAt`. */
export const sinceOf = ({ since, updatedAt = 0 }: Pick<Contact, 'since' | 'updatedAt'>): Time => since ?? updatedAt;
const decidedAtOf = (contact: Contact, field: Field): Time => contact.decidedAt?.[field] ?? sinceOf(contact);

/** Writes the dates of a contact in one unique form, so that equal records can be compared as text. */
function dated(contact: Contact, since: Time, updatedAt: Time, dates: (field: Field) => Time): Contact {
  const known = decided.flatMap((field) => (dates(field) > since ? [[field, dates(field)] as const] : []));
  const newer = Object.entries(newerFields(contact.decidedAt ?? {}, contactFields));
  const later = [...known, ...newer];
  return {
    ...contact,
    updatedAt: updatedAt || undefined,
    since: since === updatedAt ? undefined : since,
    decidedAt: later.length ? Object.fromEntries(later) : undefined,
  };
}

const haveSameDates = (one: Contact, other: Contact): boolean =>
  one.updatedAt === other.updatedAt &&
  one.since === other.since &&
  (one.decidedAt === other.decidedAt || JSON.stringify(one.decidedAt) === JSON.stringify(other.decidedAt));
const isSame = (one: Contact, other: Contact, field: Field): boolean =>
  one[field] === other[field] || textOf(one, field) === textOf(other, field);

/**
 * Notes when the user changed a choice about this contact, such as the remark. `old` and `next` are the contact before and after. A new
 * choice wins over an old one even if the clock was set back. Returns `next` itself if nothing has changed.
 */
export function withDecisions(old: Contact, next: Contact, now: Time): Contact {
  const notedAt = (field: Field) => next.decidedAt?.[field] ?? old.decidedAt?.[field];
  const isNew = (field: Field) => notedAt(field) === old.decidedAt?.[field] && !isSame(old, next, field);
  const hasNews = decided.some(isNew);
  if (!hasNews && haveSameDates(old, next)) return next;
  const known = Math.max(old.updatedAt ?? 0, next.updatedAt ?? 0);
  const at = hasNews ? Math.max(now, (old.updatedAt ?? 0) + 1, known) : known;
  const result = dated(next, sinceOf(old), at, (field) => (isNew(field) ? at : (notedAt(field) ?? sinceOf(old))));
  return haveSameDates(result, next) ? next : result;
}

/** Joins the dates of the changes that two tabs have made to a contact. For each choice of the user, the later date counts. */
export function laterDates(one: Contact, other: Contact): Pick<Contact, 'updatedAt' | 'since' | 'decidedAt'> {
  const { updatedAt, since, decidedAt } = dated(
    { ...one, decidedAt: { ...one.decidedAt, ...other.decidedAt } },
    Math.max(sinceOf(one), sinceOf(other)),
    Math.max(one.updatedAt ?? 0, other.updatedAt ?? 0),
    (field) => Math.max(decidedAtOf(one, field), decidedAtOf(other, field)),
  );
  return { updatedAt, since, decidedAt };
}

/** The later choice of a disappearing timer. If both were made at the same time, the longer one wins, as on the other person's device. */
const timerOf = (copy: Contact, own: Contact): Pick<Contact, 'expireAfterSec' | 'expireSetAt'> => {
  const isOwn =
    (own.expireSetAt ?? 0) - (copy.expireSetAt ?? 0) || (own.expireAfterSec ?? 0) - (copy.expireAfterSec ?? 0);
  const { expireAfterSec, expireSetAt } = isOwn > 0 ? own : copy;
  return { expireAfterSec, expireSetAt };
};

/** Whether two copies of a contact are already equal, as most are. */
const areAlreadyEqual = (one: Contact, other: Contact): boolean =>
  haveSameDates(one, other) && agreed.every((field) => isSame(one, other, field));

/**
 * Joins two copies of a contact. `seen` is the copy with the newer name, photo and other fields that the user did not choose. Fields that
 * this build does not know come from the synchronised copy of the account, because only other devices change them.
 */
export function joinContact(copy: Contact, own: Contact, seen: Contact): Contact {
  const newer = { ...newerFields(own, contactFields), ...newerFields(copy, contactFields) };
  if (areAlreadyEqual(copy, own)) return Object.keys(newer).length ? { ...seen, ...newer } : seen;
  const updatedAt = Math.max(copy.updatedAt ?? 0, own.updatedAt ?? 0);
  if (copy.isDeleted || own.isDeleted) {
    const later = sinceOf(own) > sinceOf(copy) ? own : copy;
    return dated(later, sinceOf(later), updatedAt, (field) => decidedAtOf(later, field));
  }
  const laterOf = (field: Field) => (decidedAtOf(own, field) > decidedAtOf(copy, field) ? own : copy);
  const joined = {
    ...Object.fromEntries(
      fields.map((field) => [field, (contactFields[field].isDecided ? laterOf(field) : seen)[field]]),
    ),
    ...timerOf(copy, own),
    unverifiedAt: Math.max(copy.unverifiedAt ?? 0, own.unverifiedAt ?? 0) || undefined,
    decidedAt: { ...own.decidedAt, ...copy.decidedAt },
    ...newer,
  } as Contact;
  const since = Math.max(sinceOf(copy), sinceOf(own));
  return dated(joined, since, updatedAt, (field) => decidedAtOf(laterOf(field), field));
}

/** The user's choices about a contact, with their dates, as text for comparing. */
const decisionsOf = (contact: Contact): string =>
  JSON.stringify([
    contact.did,
    contact.updatedAt,
    ...shared.map((field) => storedAs(contact, field)),
    sinceOf(contact),
    ...(contact.isDeleted ? [] : decided.map((field) => [storedAs(contact, field), decidedAtOf(contact, field)])),
  ]);

/** Whether two copies of a contact are the same, apart from fields that may differ between the user's devices. */
export const areAgreed = (one: Contact, other: Contact): boolean =>
  areAlreadyEqual(one, other) || decisionsOf(one) === decisionsOf(other);
