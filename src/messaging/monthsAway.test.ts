/** A person was away for months. The gateway has deleted more messages to them than the writer's app sends again in one go. */
import { expect, test, vi } from 'vitest';
import { createChance } from '../crypto/core/testing/chance';
import type { ChatMessage, Did } from '../foundation/records';
import { keepQuiet } from '../gateway/testing/quiet';
import { encodeReceiptControl, parsePeerControl } from '../protocol/controlMessage';
import { missingFrom } from './messageGaps';
import { stubPages } from './testing/weather/pages';
import { type Person, sleep } from './testing/weather/person';
import { read, use, type World, write } from './testing/weather/steps';
import { inSimulatedTime } from './testing/weather/world';
import { bodyOf } from './testing/weather/writtenMessages';

vi.mock('../foundation/clock', async (load) =>
  (await import('./testing/weather/pages')).clockOfPage(await load<typeof import('../foundation/clock')>()),
);
keepQuiet();
stubPages();

const READER_OFFLINE_TIME_IN_TEST_MS = 75 * 86_400_000;

const doAs = (world: World, person: Person, act: Parameters<typeof use>[1]) =>
  use({ ...world, person, tab: person.tabs[0]!, chance: createChance(1) }, act);
const rowsOf = (person: Person, did: Did): readonly ChatMessage[] =>
  person.inLeadingTab(({ store }) => store.get().conversations[did]) ?? [];
const bodiesOf = (person: Person, did: Did) =>
  rowsOf(person, did).flatMap((row) => (row.isSystem ? [] : [bodyOf(row)]));

async function writeSome(world: World, writer: Person, count: number) {
  for (let i = 0; i < count; i++) {
    doAs(world, writer, write);
    await sleep(300);
  }
}

/** The reader gets the first and the last message. Months lie between them, and all messages from that time are lost. */
async function loseTexts(world: World, count: number, whenLost: () => unknown = () => {}) {
  const [writer, reader] = world.all as [Person, Person];
  await writeSome(world, writer, 1);
  await sleep(5_000);
  doAs(world, reader, read);
  await sleep(5_000);
  reader.setConnection('cut');
  await writeSome(world, writer, count);
  await whenLost();
  world.gateway.lose(reader.did, { ...createChance(1), below: () => 0 });
  vi.setSystemTime(Date.now() + READER_OFFLINE_TIME_IN_TEST_MS);
  world.gateway.passed(READER_OFFLINE_TIME_IN_TEST_MS);
  writer.reconnect();
  await sleep(5_000);
  await writeSome(world, writer, 1);
}

test.each([
  ['friend', 2],
  ['member of a group', 3],
])('a %s who was away for months gets all messages in order, although pages close meanwhile', (_, people) =>
  inSimulatedTime(people, createChance(people), async (world) => {
    const [writer, reader] = world.all as [Person, Person];
    const [from, at] = [world.placeOf(writer), world.placeOf(reader)];
    await loseTexts(world, 75);
    reader.setConnection('good');
    await sleep(1_000);
    doAs(world, reader, read);
    for (const person of [writer, reader]) {
      await sleep(700);
      await person.close(person.tabs[0]!);
    }
    await sleep(30_000);
    doAs(world, reader, read);
    await sleep(60_000);
    expect(bodiesOf(reader, at)).toEqual(bodiesOf(writer, from));
    expect(bodiesOf(reader, at)).toHaveLength(77);
    expect([...world.texts.all.values()].filter((text) => text.isReportedEarly)).toEqual([]);
    const isRead = ({ status, readByDids }: ChatMessage) => readByDids?.includes(reader.did) ?? status === 'read';
    expect(rowsOf(writer, from).filter((row) => !row.isSystem && !isRead(row))).toEqual([]);
  }),
);

test('lost messages also arrive if the reader comes back with a new phone after months', () =>
  inSimulatedTime(2, createChance(1), async (world) => {
    const [writer, reader] = world.all as [Person, Person];
    await loseTexts(world, 40);
    await reader.changePhone(true, 0);
    await sleep(1_000);
    doAs(world, reader, read);
    await sleep(60_000);
    expect(bodiesOf(reader, writer.did)).toEqual(bodiesOf(writer, reader.did));
    expect(bodiesOf(reader, writer.did)).toHaveLength(42);
    expect([...world.texts.all.values()].filter((text) => text.isReportedEarly)).toEqual([]);
  }));

test.each([
  ['a friend', 2],
  ['a member of a group', 3],
])('%s also gets lost messages if their writer has moved to a new phone since', (_, people) =>
  inSimulatedTime(people, createChance(1), async (world) => {
    const [writer, reader] = world.all as [Person, Person];
    await loseTexts(world, 4, async () => {
      // In the group, another member has read the messages.
      for (const other of world.all.slice(2)) doAs(world, other, read);
      await sleep(5_000);
      await writer.changePhone(true, 0);
    });
    reader.setConnection('good');
    await sleep(30_000);
    expect(bodiesOf(reader, world.placeOf(reader))).toEqual(bodiesOf(writer, world.placeOf(writer)));
    expect(bodiesOf(reader, world.placeOf(reader))).toHaveLength(6);
    expect([...world.texts.all.values()].filter((text) => text.isReportedEarly)).toEqual([]);
  }),
);

test.each([
  ['has cleared the chat', ['ann1', 'notice', 'ann6']],
  ['had unsent them', ['ann1', 'ann6']],
  ['had set a disappearing timer', ['ann6']],
])('a reader stops waiting for missing messages whose writer %s', (what, expected) =>
  inSimulatedTime(2, createChance(1), async (world) => {
    const [writer, reader] = world.all as [Person, Person];
    if (what === 'had set a disappearing timer')
      doAs(world, writer, ({ app, did }) => app.services.peerSignals.sendExpireSetting(did, 86_400));
    await loseTexts(world, 4, () =>
      doAs(world, writer, async ({ app, did, rows }) => {
        if (what !== 'had unsent them') return;
        for (const row of rows.slice(1)) await app.services.messageActions.sendRecall(did, row);
      }),
    );
    if (what === 'has cleared the chat')
      await doAs(world, writer, ({ app, did }) => app.services.conversationActions.clearChatLocal(did));
    reader.setConnection('good');
    await sleep(30_000);
    expect(reader.inLeadingTab(() => missingFrom(writer.did, Number.POSITIVE_INFINITY))).toEqual([]);
    const shown = rowsOf(reader, writer.did).flatMap((row) => {
      if (parsePeerControl(row.text)?.kind === 'gap_closed') return 'notice';
      return row.isSystem ? [] : bodyOf(row);
    });
    expect(shown).toEqual(expected);
  }),
);

test.each([
  ['friend', 'has asked for it', 2],
  ['friend', 'does not know of it yet', 2],
  ['member of a group', 'has asked for it', 3],
  ['member of a group', 'does not know of it yet', 3],
])(
  'a lost message still reaches a %s who %s, if the gateway gets its unsending after the time limit',
  (_, what, people) =>
    inSimulatedTime(people, createChance(1), async (world) => {
      const [writer, reader] = world.all as [Person, Person];
      await writeSome(world, writer, 1);
      await sleep(5_000);
      reader.setConnection('cut');
      await writeSome(world, writer, 1);
      await sleep(5_000);
      world.gateway.lose(reader.did, { ...createChance(1), below: () => 0 });
      if (what === 'has asked for it') await writeSome(world, writer, 1);
      writer.setConnection('cut');
      reader.setConnection('good');
      await sleep(5_000);
      if (what !== 'has asked for it') await writeSome(world, writer, 1);
      await doAs(world, writer, ({ app, did, rows }) => app.services.messageActions.sendRecall(did, rows[1]!));
      vi.setSystemTime(Date.now() + 180_000);
      world.gateway.passed(180_000);
      writer.setConnection('good');
      await sleep(5_000);
      await writeSome(world, writer, 1);
      await sleep(30_000);
      expect(bodiesOf(reader, world.placeOf(reader))).toEqual(['ann1', 'ann2', 'ann3', 'ann4']);
    }),
);

test('a new member gets no messages from before they joined, even if they and the gateway claim that they joined earlier', () =>
  inSimulatedTime(3, createChance(1), async (friends) => {
    const [ann, bob, cal] = friends.all as [Person, Person, Person];
    const { id } = await ann.inLeadingTab(({ services }) => services.groupLogs.create('Club', [bob.did]))!;
    const world = { ...friends, placeOf: () => id };
    await sleep(10_000);
    await writeSome(world, ann, 3);
    await sleep(5_000);
    // The gateway claims that the new member joined an hour earlier, so that they would get the messages of that hour.
    const [{ connect }, since] = [friends.gateway, Date.now()];
    const early = (_: string, at: string) => `"taken_at":${Number(at) - (Number(at) > since ? 3_600_000 : 0)}`;
    friends.gateway.connect = (tell) =>
      connect((event) => tell(JSON.parse(JSON.stringify(event).replace(/"taken_at":(\d+)/g, early))));
    ann.reconnect();
    await sleep(5_000);
    await doAs(world, bob, ({ app }) => app.services.groupActions.handleAddMembers(id, [cal.did]));
    await sleep(10_000);
    await writeSome(world, ann, 1);
    await sleep(10_000);
    const claim = encodeReceiptControl(Date.now(), id, { missing: [[0, Date.now()]] });
    for (const one of [bob, cal]) doAs(world, one, ({ app }) => app.services.sendControl(ann.did, claim));
    await sleep(60_000);
    expect([bob, cal].map((one) => bodiesOf(one, id).length)).toEqual([4, 1]);
  }));
