/**
 * Compares what the users see once everything has arrived. The first line of an error names the fault, the next ones show the messages in
 * all tabs.
 */
import type { ChatMessage } from '../../../foundation/records';
import type { World } from './steps';
import { bodyOf, nameOf } from './writtenMessages';

type View = { name: string; rows: readonly ChatMessage[]; expireAfterSec: number };

const viewsOf = ({ all, placeOf }: World): View[] =>
  all.flatMap((person) =>
    person.tabs.flatMap(({ app }, i) => {
      const did = placeOf(person);
      const { expireAfterSec = 0 } = app?.store.get().contacts.find((one) => one.did === did) ?? {};
      return app
        ? { name: i ? `${person.name} (tab ${i + 1})` : person.name, rows: app.thread(did), expireAfterSec }
        : [];
    }),
  );

const marks = ({ isSelf, status, isUnread, recalled, expireAt, isChangeWaiting, reactions = [] }: ChatMessage) =>
  [
    isSelf ? status : isUnread && 'new',
    recalled && 'unsent',
    isChangeWaiting && 'pending',
    expireAt && 'disappears',
    ...reactions.map(({ emoji, dids }) => `${emoji}${dids.length}`),
  ].filter(Boolean);
export const describe = (world: World): string =>
  viewsOf(world)
    .map(
      ({ name, rows }) => `${name}: ${rows.map((row) => `${bodyOf(row) || '-'} [${marks(row).join(' ')}]`).join(', ')}`,
    )
    .join('\n');

function fail(world: World, what: string, more = ''): never {
  throw new Error(`${what}${more && `: ${more}`}\n${describe(world)}\n`);
}

/**
 * Whether writer and readers may disagree about the position of a message, or about whether its edit or unsending came within the time
 * limit, because they know different times of the same envelope.
 */
const isUncertain = ({ texts, gateway }: World, body: string) =>
  [...texts.of(body).envelopeIds].some((id) => gateway.doesTimeDiffer(id));

/**
 * Whether the reader's app has unsent a message before it arrived, so it never showed it, while the writer's app believes that the unsending
 * came too late. The message then stays "sent" for the writer, which is true: its reader will never have it.
 */
const isUnsentForReaderOnly = (world: World, body: string) => {
  const { isUnsent, seenBy } = world.texts.of(body);
  return isUnsent && seenBy.size < 2 && isUncertain(world, body);
};

/**
 * The messages in this browser tab that all other users must have, too. Leaves out those that failed, were unsent, or are gone for one of
 * the users.
 */
function shared(world: World, { rows }: View) {
  const isShared = (row: ChatMessage) => {
    if (row.recalled || row.status === 'failed') return false;
    const { isGoneFor, isUnsent } = world.texts.of(bodyOf(row));
    return !isGoneFor.size && !(isUnsent && isUncertain(world, bodyOf(row)));
  };
  return rows.filter(isShared).map((row) => ({
    words: isUncertain(world, bodyOf(row)) ? nameOf(bodyOf(row)) : bodyOf(row),
    reactions: (row.reactions ?? []).flatMap(({ emoji, dids }) => dids.map((did) => `${emoji} ${did}`)).sort(),
  }));
}

const sorted = (all: ReturnType<typeof shared>) => String(all.map((one) => JSON.stringify(one)).sort());

/** All tabs must show the same messages and reactions in the same order, and no message may be missing. */
export function expectAgreement(world: World): void {
  const { texts } = world;
  const views = viewsOf(world);
  const [first, ...others] = views;
  const here = shared(world, first!);
  const words = here.map((one) => one.words);
  for (const other of others) {
    const there = shared(world, other);
    const theirWords = there.map((one) => one.words);
    if (String([...words].sort()) !== String([...theirWords].sort())) {
      const differing = [...words, ...theirWords].filter((one) => !words.includes(one) || !theirWords.includes(one));
      fail(world, 'They read different words', `${differing} for ${first!.name} and ${other.name}`);
    }
    const inOrder = (all: readonly string[]) => String(all.filter((one) => !isUncertain(world, one)));
    if (inOrder(words) !== inOrder(theirWords)) fail(world, 'The order differs', `${first!.name} and ${other.name}`);
    if (sorted(here) !== sorted(there)) fail(world, 'The reactions differ', `${first!.name} and ${other.name}`);
    if (first!.expireAfterSec !== other.expireAfterSec) fail(world, 'The timers differ');
  }
  const names = words.map(nameOf);
  if (new Set(names).size < names.length) fail(world, 'A message is there twice');
  for (const [name, { isPromised, isUnsent, disappears, isGoneFor }] of texts.all)
    if (isPromised && !isUnsent && !disappears && !isGoneFor.size && !names.includes(name))
      fail(world, 'A message is lost', name);
  for (const { rows } of views)
    for (const row of rows)
      if (!row.recalled && row.expireAt && row.expireAt < Date.now() - 5_000 && row.status !== 'failed')
        fail(world, 'A message stays whose time is over', bodyOf(row));
  // A disappearing message can expire before it arrives. Then it counts as delivered, but is never shown.
  for (const [name, { isReportedEarly, disappears }] of texts.all)
    if (isReportedEarly && !disappears) fail(world, 'A message counted as delivered before it had arrived', name);
  for (const words of texts.readThoughUnsentOffline()) fail(world, 'Others read what was unsent before it left', words);
  expectTrueMarks(world, views);
}

/** Checks that the status of each message is true: "sending", "sent", "delivered" or "read". */
function expectTrueMarks(world: World, views: readonly View[]): void {
  const readers = (name: string) => world.all.filter((person) => person.name !== name);
  const isNewFor = (reader: string, name: string) =>
    views.some((view) => view.name === reader && view.rows.some((row) => row.isUnread && nameOf(bodyOf(row)) === name));
  for (const { rows } of views)
    for (const row of rows) {
      if (row.isChangeWaiting) fail(world, 'A change is pending for ever', bodyOf(row));
      if (!row.isSelf || row.recalled) continue;
      const text = world.texts.of(bodyOf(row));
      if (text.isGoneFor.size) continue;
      const name = nameOf(bodyOf(row));
      if (row.status === 'sending') fail(world, 'A message is being sent for ever', name);
      if (readers(text.by).length > 1) continue;
      if (row.status === 'sent' && !isUnsentForReaderOnly(world, bodyOf(row)))
        fail(world, 'A message counts as sent that has arrived', name);
      const [reader] = readers(text.by).map((person) => person.name) as [string];
      if (row.status === 'read' && isNewFor(reader, name)) fail(world, 'A new message counts as read', name);
    }
}

/** Checks that every message counts as read, after all users have opened the conversation. */
export function expectAllRead(world: World): void {
  const othersIn = world.all.length - 1;
  for (const { rows } of viewsOf(world))
    for (const row of rows) {
      if (row.isUnread) fail(world, 'A message that was read stays new', bodyOf(row));
      if (!row.isSelf || row.recalled || row.status === 'failed' || world.texts.of(bodyOf(row)).isGoneFor.size)
        continue;
      if (isUnsentForReaderOnly(world, bodyOf(row))) continue;
      const isRead = row.status === 'read' && (othersIn === 1 || row.readByDids?.length === othersIn);
      if (!isRead) fail(world, 'A message that was read does not count as read', bodyOf(row));
    }
}
