/** Compares what people have in their chats after the storm test, when all connections work again. */
import type { Device, View } from './device';
import type { StormGateway } from './gateway';
import type { Room } from './rooms';
import type { Written } from './schedule';

/** How long it may take until all devices show the same messages. */
const SAME_MESSAGES_ON_ALL_DEVICES_TIMEOUT_MS = 60_000;
const PAUSE_BETWEEN_MESSAGE_COMPARISONS_MS = 500;

/** Texts of all messages, except those that could not be sent and that only their writer has. */
const keys = ({ rows }: View) => rows.filter(({ status }) => status !== 'failed').map(({ text }) => text);

/**
 * Leaves out messages that were unsent before they reached the gateway. If the writer's page ended before it had stored the unsending, they
 * still show as waiting.
 */
const withoutLost = (view: View, unsent: ReadonlySet<string>): View => ({
  ...view,
  rows: view.rows.filter(({ text, status }) => status !== 'sending' || !unsent.has(text)),
});

/** Describes the first place in which two lists differ, with the entries around it. */
function difference(a: readonly string[], b: readonly string[]): string | undefined {
  const at = Array.from({ length: Math.max(a.length, b.length) }, (_, i) => i).find((i) => a[i] !== b[i]);
  if (at === undefined) return undefined;
  const around = (list: readonly string[]) => list.slice(Math.max(0, at - 3), at + 5).join(' ');
  return `[… ${around(a)} …] (${a.length}) and [… ${around(b)} …] (${b.length})`;
}

type Check = (what: string, a: readonly string[], b: readonly string[]) => void;

/** Checks that all tabs of one person have the same messages. */
function compareTabs({ name }: Device, [first, ...others]: readonly View[], check: Check) {
  for (const [i, tab] of others.entries()) {
    check(`${name}'s tabs 1 and ${i + 2} hold other texts`, keys(first!), keys(tab));
    const [a, b] = [first!, tab].map(({ unread, timer }) => [`${unread} unread`, `a timer of ${timer} s`]);
    check(`${name}'s tabs 1 and ${i + 2} differ`, a!, b!);
  }
}

type Gateway = Pick<StormGateway, 'tookTwice'>;
type Known = { gateway: Gateway; deleted: ReadonlySet<string> };

function compareTwo(names: string, one: View, other: View, { gateway, deleted }: Known, check: Check) {
  const timeIn = ({ rows }: View, key: string) => rows.find(({ text }) => text === key)?.takenAt;
  const hasTwoTimes = (key: string) => gateway.tookTwice(timeIn(one, key), timeIn(other, key));
  const kept = (view: View) => {
    const all = keys(view).filter((key) => !deleted.has(key));
    return [...all.filter((key) => !hasTwoTimes(key)), ...all.filter(hasTwoTimes).sort()];
  };
  check(`${names} hold other texts`, kept(one), kept(other));
  const edits = (view: View, others: View) =>
    view.rows.filter(({ text }) => keys(others).includes(text)).map(({ text, edit }) => text + edit);
  check(`${names} see other edits`, edits(one, other).sort(), edits(other, one).sort());
  const reactions = ({ rows }: View, others: View) =>
    rows
      .filter(({ text }) => keys(others).includes(text))
      .map(({ text, reactions }) => `${text} ${reactions.join(' ')}`);
  // Compare only messages that both people have, and ignore the order: each person may have deleted some, and late messages may stand at
  // different places.
  check(`${names} see other reactions`, reactions(one, other).sort(), reactions(other, one).sort());
  check(`${names} have other timers`, [`${one.timer} s`], [`${other.timer} s`]);
}

/** Lists messages that some members of a conversation lack, have twice, or see differently. */
function problemsIn(room: Room, held: readonly View[][], written: readonly Written[], gateway: Gateway): string[] {
  const problems: string[] = [];
  const check: Check = (what, a, b) => {
    const found = difference(a, b);
    if (found) problems.push(`in ${room.name}, ${what}: ${found}`);
  };
  const own = written.filter((entry) => entry.room === room);
  const unsent = new Set(own.filter(({ isUnsent }) => isUnsent).map(({ key }) => key));
  const views = held.map((tabs) => tabs.map((view) => withoutLost(view, unsent)));
  const deleted = new Set(own.filter(({ isDeleted }) => isDeleted).map(({ key }) => key));
  // Readers may have received a photo although its writer's app says that it failed.
  const refused = views.flatMap(([tab]) =>
    tab!.rows.filter(({ status }) => status === 'failed').map(({ text }) => text),
  );
  for (const [i, me] of room.people.entries()) {
    const mine = views[i]![0]!;
    const there = keys(mine);
    compareTabs(me, views[i]!, check);
    for (const { key, isSure, isDeleted, isUnsent, deletedBy } of own) {
      const times = there.filter((text) => text === key).length;
      if (times > 1) problems.push(`${me.name} has ${key} ${times} times`);
      if (times && deletedBy.includes(me.name)) problems.push(`${me.name} has ${key} again`);
      if (!times && isSure && !isDeleted && !isUnsent && !refused.includes(key))
        problems.push(`${me.name} lacks ${key}`);
    }
    const sent = mine.rows.filter(({ isMine, status }) => isMine && status !== 'failed');
    const unreported = sent.filter(
      ({ status }) => status !== 'delivered' && status !== 'read' && !(room.isGroup && status === 'sent'),
    );
    if (unreported.length)
      problems.push(
        `${me.name} sees no report for ${unreported.map(({ text, status }) => `${text} (${status})`).join(' ')}`,
      );

    for (const [k, them] of room.people.entries()) {
      if (them === me) continue;
      const theirs = views[k]![0]!;
      if (k > i) compareTwo(`${me.name} and ${them.name}`, mine, theirs, { gateway, deleted }, check);
      const isRead = ({ status, readBy }: View['rows'][number]) =>
        room.isGroup ? readBy.includes(them.did) : status === 'read';
      const unread = sent.filter((row) => !isRead(row) && keys(theirs).includes(row.text)).map(({ text }) => text);
      const counted = theirs.rows.filter(({ isUnread, by }) => isUnread && by === me.did).map(({ text }) => text);
      check(`${me.name} sees unread, and ${them.name} counts`, unread.sort(), counted.sort());
    }
  }
  return problems;
}

/** Checks that all people have the same photos. */
async function comparePhotos({ name, people, didFor }: Room, written: readonly Written[]): Promise<string[]> {
  const problems: string[] = [];
  const photos = new Map<string, string>();
  const isPhoto = (text: string) => written.some(({ key, isPhoto }) => isPhoto && key === text);
  for (const person of people) {
    const [did, page] = [didFor(person), person.tabs[0]!];
    for (const { id, text, status } of (await person.view(page, did)).rows) {
      if (!isPhoto(text) || status === 'failed') continue;
      const photo = await person.photo(page, did, id).catch((error) => `nothing (${error.message.split('\n')[0]})`);
      const other = photos.get(text) ?? photo;
      if (photo !== other) problems.push(`in ${name}, ${person.name} sees ${photo} as ${text}, and others ${other}`);
      photos.set(text, photo);
    }
  }
  return problems;
}

/** Logs which chat messages each device shows, to help find the cause of a fault. */
export async function logHeld(rooms: readonly Room[], log: (line: string) => void): Promise<void> {
  for (const { name, people, didFor } of rooms)
    for (const person of people) {
      const { rows } = await person.view(person.tabs[0]!, didFor(person));
      const lines = rows.map(
        ({ id, text, takenAt = 0, status = '' }) =>
          `${text} (${new Date(id).toISOString()}, accepted ${new Date(takenAt).toISOString()}, ${status})`,
      );
      log(`in ${name}, ${person.name} holds ${lines.join(', ')}`);
    }
  for (const person of new Set(rooms.flatMap(({ people }) => people)))
    log(`${person.name} noted of receipts: ${await person.receipts()}`);
}

/** Waits until all test users have the same messages, and compares them again after a reload. Returns what still differs. */
export async function compare(
  people: readonly Device[],
  rooms: readonly Room[],
  written: readonly Written[],
  gateway: Gateway,
  log: (line: string) => void,
): Promise<string[]> {
  const look = async () => {
    const found = rooms.map(async (room) => {
      const views = room.people.map((person) =>
        Promise.all(person.tabs.map((page) => person.view(page, room.didFor(person)))),
      );
      return problemsIn(room, await Promise.all(views), written, gateway);
    });
    return (await Promise.all(found)).flat();
  };
  async function settled(when: string): Promise<string[]> {
    const end = Date.now() + SAME_MESSAGES_ON_ALL_DEVICES_TIMEOUT_MS;
    let problems = await look();
    while (problems.length && Date.now() < end) {
      await new Promise((done) => setTimeout(done, PAUSE_BETWEEN_MESSAGE_COMPARISONS_MS));
      problems = await look();
    }
    log(`${when}: ${problems.length ? problems.join('; ') : 'all is well'}`);
    if (problems.length) await logHeld(rooms, log);
    return problems.map((problem) => `${when}: ${problem}`);
  }

  const problems = await settled('at the end');
  for (const person of people) {
    for (const page of person.tabs.slice(1)) await person.close(page);
    await person.reload(person.tabs[0]!);
  }
  problems.push(...(await settled('after a reload')));
  for (const room of rooms) problems.push(...(await comparePhotos(room, written)));
  return problems;
}
