/**
 * One person or group as two devices know them. Whether they are in the list, and each thing that the user chose for them, has a
 * date of its own: the later holds, and of equally old ones the copy's, since a device that was away knows nothing new.
 */
import { newerFields } from '../../foundation/readers';
import type { Contact, Time } from '../../foundation/records';
import { contactFields } from './contactFields';

type Field = keyof Contact;
const fields = Object.keys(contactFields) as Field[];
const decided = fields.filter((field) => contactFields[field].isDecided);
/** What all devices come to say alike, besides the dates and what was decided. */
const shared: readonly Field[] = ['isDeleted', 'expireAfterSec', 'expireSetAt', 'unverifiedAt'];
const agreed = [...decided, ...shared];

const storedAs = (contact: Contact, field: Field): unknown =>
  (contactFields[field].tidy as (value: unknown) => unknown)(contact[field]);
const textOf = (contact: Contact, field: Field) => JSON.stringify(storedAs(contact, field));

/** Since when somebody is in the list, or gone from it. `since` is left out where it equals `updatedAt`. */
export const sinceOf = ({ since, updatedAt = 0 }: Pick<Contact, 'since' | 'updatedAt'>): Time => since ?? updatedAt;
const decidedAtOf = (contact: Contact, field: Field): Time => contact.decidedAt?.[field] ?? sinceOf(contact);

/** Written in one way only, so that equal records look equal. */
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
 * Somebody who stays in the list: what the user has chosen between the two counts from now on, even where the clock was set back. The
 * same record when that is noted already.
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

/** The dates of a record that two tabs have changed. */
export function laterDates(one: Contact, other: Contact): Pick<Contact, 'updatedAt' | 'since' | 'decidedAt'> {
  const { updatedAt, since, decidedAt } = dated(
    { ...one, decidedAt: { ...one.decidedAt, ...other.decidedAt } },
    Math.max(sinceOf(one), sinceOf(other)),
    Math.max(one.updatedAt ?? 0, other.updatedAt ?? 0),
    (field) => Math.max(decidedAtOf(one, field), decidedAtOf(other, field)),
  );
  return { updatedAt, since, decidedAt };
}

/** The later choice of a timer, on whichever side it was made; of two in one moment the longer, as both sides have it. */
const timerOf = (copy: Contact, own: Contact): Pick<Contact, 'expireAfterSec' | 'expireSetAt'> => {
  const isOwn =
    (own.expireSetAt ?? 0) - (copy.expireSetAt ?? 0) || (own.expireAfterSec ?? 0) - (copy.expireAfterSec ?? 0);
  const { expireAfterSec, expireSetAt } = isOwn > 0 ? own : copy;
  return { expireAfterSec, expireSetAt };
};

/** As nearly everybody is. */
const areSettled = (one: Contact, other: Contact): boolean =>
  haveSameDates(one, other) && agreed.every((field) => isSame(one, other, field));

/**
 * `seen` is the one of the two from which name, photo and other fields come that the user did not choose. Fields of a newer build change
 * only on other devices, so the account's copy has their latest values.
 */
export function joinContact(copy: Contact, own: Contact, seen: Contact): Contact {
  const newer = { ...newerFields(own, contactFields), ...newerFields(copy, contactFields) };
  if (areSettled(copy, own)) return Object.keys(newer).length ? { ...seen, ...newer } : seen;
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

/** All of a record but what each device sees for itself, as one text. */
const decisionsOf = (contact: Contact): string =>
  JSON.stringify([
    contact.did,
    contact.updatedAt,
    ...shared.map((field) => storedAs(contact, field)),
    sinceOf(contact),
    ...(contact.isDeleted ? [] : decided.map((field) => [storedAs(contact, field), decidedAtOf(contact, field)])),
  ]);

/** Whether two records of one person say the same, but for what each device sees for itself. */
export const areAgreed = (one: Contact, other: Contact): boolean =>
  areSettled(one, other) || decisionsOf(one) === decisionsOf(other);
