/** As large as groups can be: how soon everybody has a text, and how soon somebody who was away has them all. */
import { startGateway } from '../server/gateway';
import type { GroupId } from '../src/foundation/records';
import { startTestUser, type TestUser } from '../src/messaging/testing/testUser';
import { afterANight } from './afterANight';

const MEMBERS = 200;
const WRITERS = 20;
const MESSAGES = 1_000;

type Report = (name: string, value: number, unit: string, target?: string) => void;

async function until(check: () => boolean): Promise<void> {
  while (!check()) await new Promise((done) => setTimeout(done, 10));
}

async function comeOnline(origin: string, count: number): Promise<TestUser[]> {
  const people: TestUser[] = [];
  for (let i = 0; i < count; i++) {
    const person = await startTestUser({ name: `Member ${i}`, origin });
    await person.connect();
    people.push(person);
  }
  return people;
}

async function found([owner, ...others]: readonly TestUser[], more: readonly string[] = []): Promise<GroupId> {
  const { id } = await owner!.services.groupLogs.create('Everybody', [...others.map(({ did }) => did), ...more]);
  await until(() => owner!.services.groupLogs.seqOf(id) > 0);
  return id;
}

const countTexts = (person: TestUser, id: GroupId) =>
  person.thread(id).filter(({ isSystem, canSyncGroup }) => !isSystem && !canSyncGroup).length;

async function benchFanout(report: Report) {
  const gateway = await startGateway({ host: '127.0.0.1', strangersPerAddress: MEMBERS });
  const origin = `http://localhost:${gateway.port}`;
  Object.assign(globalThis, { location: new URL(origin), document: new EventTarget() });
  const people = await comeOnline(origin, MEMBERS);
  try {
    const id = await found(people);
    const writer = people[0]!;
    for (const [i, [name, target]] of [
      ['first', '< 20,000'],
      ['second', '< 2,000'],
    ].entries()) {
      const startedAt = performance.now();
      await writer.services.messageSender.send(id, { body: `text ${i}` });
      await until(() => people.every((person) => countTexts(person, id) > i));
      report(`until ${MEMBERS} people have the ${name} text`, performance.now() - startedAt, 'ms', target);
    }
  } finally {
    for (const person of people) person.close();
    await gateway.stop();
  }
}

async function benchMorning(report: Report) {
  const [shownMs, pauseMs] = await afterANight(MESSAGES, async (origin, reader) => {
    const people = await comeOnline(origin, WRITERS);
    const id = await found(people, [reader]);
    await until(() => people.every(({ store }) => store.get().groups.some((group) => group.members.includes(reader))));
    const texts = Array.from({ length: MESSAGES / WRITERS }, (_, i) => `Shall we meet at ${i}?`);
    for (const { services } of people)
      await Promise.all(texts.map((body) => services.messageSender.send(id, { body })));
    await until(() => people.every((person) => countTexts(person, id) === MESSAGES));
    for (const person of people) person.close();
  });
  report(`from the tap to ${MESSAGES} texts that waited, from ${WRITERS} members`, shownMs, 'ms', '< 15,000');
  report('the longest wait for a frame meanwhile', pauseMs, 'ms', '< 100');
}

export default async function bench(report: Report): Promise<void> {
  await benchFanout(report);
  await benchMorning(report);
}
