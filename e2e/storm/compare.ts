/** What two people hold once the line is good, and what they should. */
import type { Device, View } from './device';
import type { Written } from './schedule';

const PATIENCE_MS = 60_000;
const PAUSE_MS = 500;

/** What could not be sent its writer can send again; until then nobody else knows of it. */
const keys = ({ rows }: View) => rows.filter(({ status }) => status !== 'failed').map(({ text }) => text);

/** The first place in which two lists differ, with what stands around it. */
function difference(a: readonly string[], b: readonly string[]): string | undefined {
  const at = Array.from({ length: Math.max(a.length, b.length) }, (_, i) => i).find((i) => a[i] !== b[i]);
  if (at === undefined) return undefined;
  const around = (list: readonly string[]) => list.slice(Math.max(0, at - 3), at + 5).join(' ');
  return `[… ${around(a)} …] (${a.length}) and [… ${around(b)} …] (${b.length})`;
}

/** All that is wrong at this moment. */
function problemsIn(
  people: readonly [Device, Device],
  views: readonly View[][],
  written: readonly Written[],
): string[] {
  const problems: string[] = [];
  const check = (what: string, a: readonly string[], b: readonly string[]) => {
    const found = difference(a, b);
    if (found) problems.push(`${what}: ${found}`);
  };
  for (const [i, tabs] of views.entries())
    for (const [n, tab] of tabs.entries()) {
      check(`${people[i]!.name}'s tabs 1 and ${n + 1} hold other texts`, keys(tabs[0]!), keys(tab));
      if (tab.unread !== tabs[0]!.unread)
        problems.push(`${people[i]!.name}'s tabs count ${tabs[0]!.unread} and ${tab.unread}`);
      if (tab.timer !== tabs[0]!.timer)
        problems.push(`${people[i]!.name}'s tabs have timers of ${tabs[0]!.timer} and ${tab.timer} s`);
    }
  const [ada, ben] = [views[0]![0]!, views[1]![0]!];
  const deleted = new Set(written.filter(({ isDeleted }) => isDeleted).map(({ key }) => key));
  const kept = (view: View) => keys(view).filter((key) => !deleted.has(key));
  check('both sides hold other texts', kept(ada), kept(ben));
  const isKnown = new Set(written.filter(({ reactionsUnderWay }) => !reactionsUnderWay).map(({ key }) => key));
  const reactions = ({ rows }: View, others: View) =>
    rows
      .filter(({ text }) => isKnown.has(text) && keys(others).includes(text))
      .map(({ text, reactions }) => `${text} ${reactions}`);
  check('both sides see other reactions', reactions(ada, ben), reactions(ben, ada));
  if (ada.timer !== ben.timer) problems.push(`the timers are ${ada.timer} and ${ben.timer} s`);

  for (const [me, them, name] of [
    [ada, ben, people[0].name],
    [ben, ada, people[1].name],
  ] as const) {
    const there = keys(me);
    for (const { key, isSure, isDeleted, deletedBy } of written) {
      const times = there.filter((text) => text === key).length;
      if (times > 1) problems.push(`${name} has ${key} ${times} times`);
      if (times && deletedBy.includes(name)) problems.push(`${name} has ${key} again`);
      if (!times && isSure && !isDeleted) problems.push(`${name} lacks ${key}`);
    }
    const mine = me.rows.filter(({ isMine, status }) => isMine && status !== 'failed');
    const unreported = mine.filter(({ status }) => status !== 'delivered' && status !== 'read');
    if (unreported.length)
      problems.push(
        `${name} sees no report for ${unreported.map(({ text, status }) => `${text} (${status})`).join(' ')}`,
      );
    const unread = mine.filter(({ status, text }) => status !== 'read' && keys(them).includes(text));
    if (unread.length !== them.unread) {
      const [here, beyond] = [unread, them.rows.filter(({ isUnread }) => isUnread)].map((rows) =>
        rows.map(({ text }) => text),
      );
      problems.push(`${name} sees [${here}] unread, and the other counts ${them.unread}: [${beyond}]`);
    }
  }
  return problems;
}

/** Waits until nothing is wrong any more, and answers what stays so. */
export async function compare(
  people: readonly [Device, Device],
  written: readonly Written[],
  log: (line: string) => void,
): Promise<string[]> {
  let views: View[][] = [];
  const look = async () => {
    views = await Promise.all(
      people.map((person, i) => Promise.all(person.tabs.map((page) => person.view(page, people[1 - i]!.did)))),
    );
    return problemsIn(people, views, written);
  };
  async function settled(when: string): Promise<string[]> {
    const end = Date.now() + PATIENCE_MS;
    let problems = await look();
    while (problems.length && Date.now() < end) {
      await new Promise((done) => setTimeout(done, PAUSE_MS));
      problems = await look();
    }
    log(`${when}: ${problems.length ? problems.join('; ') : 'all is well'}`);
    if (problems.length)
      for (const [i, { name }] of people.entries())
        for (const { rows } of views[i]!)
          log(`${name} holds ${rows.map(({ id, text }) => `${text} (${new Date(id).toISOString()})`).join(', ')}`);
    return problems.map((problem) => `${when}: ${problem}`);
  }

  const problems = await settled('at the end');
  for (const person of people) {
    for (const page of person.tabs.slice(1)) await person.close(page);
    await person.reload(person.tabs[0]!);
  }
  return [...problems, ...(await settled('after a reload'))];
}
