/** Measures large groups: how soon all members have a message, and how soon a member who was offline has all of them. */
import { type GatewayOptions, startGateway } from '../server/gateway';
import type { GroupId } from '../src/foundation/records';
import { startTestUser, type TestUser } from '../src/messaging/testing/testUser';
import { measureMorning } from './afterANight';

const MEMBERS_IN_TEST_GROUP = 200;
/** The size of a school class that creates a group, in which all pupils write at the same moment. */
const PUPILS_IN_SIMULATED_SCHOOL_CLASS = 50;
const MEMBERS_WHO_WRITE_MESSAGES = 20;
/** These messages are written while one member is offline. The benchmark measures how soon that member's app shows all of them. */
const GROUP_MESSAGES_SENT_WHILE_RECIPIENT_OFFLINE = 1_000;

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

/** Starts a gateway and `count` people, who all share one IP address, and calls `run` with them. */
async function withPeople(
  count: number,
  settings: GatewayOptions,
  run: (people: readonly TestUser[]) => Promise<void>,
): Promise<void> {
  const gateway = await startGateway({ host: '127.0.0.1', ...settings });
  const origin = `http://localhost:${gateway.port}`;
  Object.assign(globalThis, { location: new URL(origin), document: new EventTarget() });
  const people = await comeOnline(origin, count);
  try {
    await run(people);
  } finally {
    for (const person of people) person.close();
    await gateway.stop();
  }
}

const benchFanout = (report: Report) =>
  withPeople(MEMBERS_IN_TEST_GROUP, { strangersPerAddress: MEMBERS_IN_TEST_GROUP }, async (people) => {
    const id = await found(people);
    const writer = people[0]!;
    for (const [i, [name, target]] of [
      ['first', '< 5,000'],
      ['second', '< 2,000'],
    ].entries()) {
      const startedAt = performance.now();
      await writer.services.messageSender.send(id, { body: `text ${i}` });
      await until(() => people.every((person) => countTexts(person, id) > i));
      report(
        `until ${MEMBERS_IN_TEST_GROUP} people have the ${name} text`,
        performance.now() - startedAt,
        'ms',
        target,
      );
    }
  });

/**
 * Measures how soon all pupils of a school class have joined a new group and read a message of each other. The gateway has its default
 * settings, also its rate limits.
 */
const benchClass = (report: Report) =>
  withPeople(PUPILS_IN_SIMULATED_SCHOOL_CLASS, {}, async (people) => {
    const startedAt = performance.now();
    const id = await found(people);
    await until(() =>
      people.every(({ store }) =>
        store.get().groups.some((group) => group.members.length === PUPILS_IN_SIMULATED_SCHOOL_CLASS),
      ),
    );
    await Promise.all(people.map(({ services }, i) => services.messageSender.send(id, { body: `I am number ${i}` })));
    await until(() => people.every((person) => countTexts(person, id) === PUPILS_IN_SIMULATED_SCHOOL_CLASS));
    report(
      `until ${PUPILS_IN_SIMULATED_SCHOOL_CLASS} new members have read each other`,
      performance.now() - startedAt,
      'ms',
      '< 30,000',
    );
  });

async function benchMorning(report: Report) {
  const [shownMs, pauseMs] = await measureMorning(
    GROUP_MESSAGES_SENT_WHILE_RECIPIENT_OFFLINE,
    async (origin, reader) => {
      const people = await comeOnline(origin, MEMBERS_WHO_WRITE_MESSAGES);
      const id = await found(people, [reader]);
      await until(() =>
        people.every(({ store }) => store.get().groups.some((group) => group.members.includes(reader))),
      );
      const texts = Array.from(
        { length: GROUP_MESSAGES_SENT_WHILE_RECIPIENT_OFFLINE / MEMBERS_WHO_WRITE_MESSAGES },
        (_, i) => `Shall we meet at ${i}?`,
      );
      for (const { services } of people)
        await Promise.all(texts.map((body) => services.messageSender.send(id, { body })));
      await until(() =>
        people.every((person) => countTexts(person, id) === GROUP_MESSAGES_SENT_WHILE_RECIPIENT_OFFLINE),
      );
      for (const person of people) person.close();
    },
  );
  report(
    `from the tap to ${GROUP_MESSAGES_SENT_WHILE_RECIPIENT_OFFLINE} texts that waited, from ${MEMBERS_WHO_WRITE_MESSAGES} members`,
    shownMs,
    'ms',
    '< 15,000',
  );
  report('the longest wait for a frame meanwhile', pauseMs, 'ms', '< 100');
}

export default async function bench(report: Report): Promise<void> {
  await benchFanout(report);
  await benchClass(report);
  await benchMorning(report);
}
