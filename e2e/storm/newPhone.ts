/** A person receives thirty messages while offline, and then signs in on a new phone. All messages must arrive there. */
import { appIn } from '../appInPage';
import { logHeld } from './compare';
import { type Device, type Row, sendPicture } from './device';
import type { StormGateway } from './gateway';
import type { Room } from './rooms';

const MESSAGES_SENT_WHILE_RECIPIENT_OFFLINE = 30;
const PROBABILITY_THAT_MESSAGE_IS_PHOTO = 0.15;
const ALL_MESSAGES_ON_NEW_PHONE_TIMEOUT_MS = 90_000;

type Deps = {
  random(): number;
  gateway: StormGateway;
  reader: Device;
  rooms: readonly Room[];
  log(line: string): void;
};

export async function newPhone({ random, gateway, reader, rooms, log }: Deps): Promise<string[]> {
  const wait = (ms: number) => new Promise((done) => setTimeout(done, ms));
  const oneOf = <T>(list: readonly T[]): T => list[Math.floor(random() * list.length)]!;
  const open = rooms.filter(({ people }) => people.includes(reader));
  const written = Array.from({ length: MESSAGES_SENT_WHILE_RECIPIENT_OFFLINE }, (_, i) => {
    const room = oneOf(open);
    const writer = oneOf(room.people.filter((person) => person !== reader));
    return { text: `since then ${i + 1}`, room, writer, isPhoto: random() < PROBABILITY_THAT_MESSAGE_IS_PHOTO };
  });
  const writers = [...new Set(written.map(({ writer }) => writer))];
  const [killsAt, cutsAt, closesAfterMs] = [
    random() * 2 * MESSAGES_SENT_WHILE_RECIPIENT_OFFLINE,
    random() * 2 * MESSAGES_SENT_WHILE_RECIPIENT_OFFLINE,
    random() * 3_000,
  ];

  await reader.lose();
  log(`${reader.name} has lost the phone`);
  for (const [i, { text: body, room, writer, isPhoto }] of written.entries()) {
    if (i === Math.floor(killsAt)) await gateway.kill();
    writer.line.set(i === Math.floor(cutsAt) ? 'cut' : 'good');
    const [page, did] = [writer.tabs[0]!, room.didFor(writer)];
    if (isPhoto) await sendPicture(page, did, body);
    else
      await (await appIn(page)).evaluate(({ services }, [did, body]) => services.messageSender.send(did, { body }), [
        did,
        body,
      ] as const);
  }
  for (const { line } of writers) line.set('good');
  await reader.comeBack();
  log(`${reader.name} is back, and the others close the app after ${closesAfterMs.toFixed()} ms`);
  await wait(closesAfterMs);
  for (const writer of writers) {
    for (const page of [...writer.tabs]) await writer.close(page);
    await writer.open();
  }

  const early = new Set<string>();
  /** Lists the messages that are missing on the new phone, repeated or out of order. */
  async function look(): Promise<string[]> {
    const problems: string[] = [];
    for (const room of open)
      for (const writer of room.people) {
        const own = written.filter((entry) => entry.room === room && entry.writer === writer);
        const texts = own.map(({ text }) => text);
        // Read the writer's page first: a message that shows as delivered there must already be on the new phone.
        const sent = (await writer.view(writer.tabs[0]!, room.didFor(writer))).rows;
        const reported = sent.filter(
          ({ text, status }) => texts.includes(text) && (status === 'delivered' || status === 'read'),
        );
        const { rows } = await reader.view(reader.tabs[0]!, room.didFor(reader));
        // This check ignores the older messages of a group. If their writer's clock was ahead, the new phone may request and show some of
        // them again, which does no harm.
        const isMeant = ({ by, text }: Row) => by === writer.did && (!room.isGroup || texts.includes(text));
        const there = rows.filter(isMeant).map(({ text }) => text);
        for (const { text } of reported) if (!there.includes(text)) early.add(text);
        if (there.join() !== texts.join())
          problems.push(`in ${room.name}, the new phone has [${there}] by ${writer.name}, not [${texts}]`);
        if (!room.isGroup && reported.length < texts.length)
          problems.push(`${writer.name} sees reports for ${reported.length} of ${texts.length}`);
      }
    return problems;
  }
  const end = Date.now() + ALL_MESSAGES_ON_NEW_PHONE_TIMEOUT_MS;
  let problems = await look();
  while (problems.length && Date.now() < end) {
    await wait(200);
    problems = await look();
  }
  if (problems.length) await logHeld(open, log);
  else log('all is on the new phone');
  return [...problems, ...Array.from(early, (text) => `"${text}" was called delivered before it stood there`)];
}
