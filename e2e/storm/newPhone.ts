/** Somebody who is away gets twenty texts, and comes back on a new phone by handle and password. */
import { appIn } from '../appInPage';
import type { Device } from './device';
import type { StormGateway } from './gateway';

const COUNT = 20;
const PATIENCE_MS = 90_000;

type Deps = { random(): number; gateway: StormGateway; writer: Device; reader: Device; log(line: string): void };

export async function newPhone({ random, gateway, writer, reader, log }: Deps): Promise<string[]> {
  const wait = (ms: number) => new Promise((done) => setTimeout(done, ms));
  await reader.lose();
  log(`${reader.name} has lost the phone`);
  const written = Array.from({ length: COUNT }, (_, i) => `since then ${i + 1}`);
  const [killsAt, cutsAt, closesAfterMs] = [random() * 2 * COUNT, random() * 2 * COUNT, random() * 3_000];
  for (const [i, body] of written.entries()) {
    if (i === Math.floor(killsAt)) await gateway.kill();
    writer.line.set(i === Math.floor(cutsAt) ? 'cut' : 'good');
    await (await appIn(writer.tabs[0]!)).evaluate(
      ({ services }, [did, body]) => services.messageSender.send(did, { body }),
      [reader.did, body] as const,
    );
  }
  writer.line.set('good');
  await reader.comeBack();
  log(`${reader.name} is back, and ${writer.name} closes the app after ${closesAfterMs.toFixed()} ms`);
  await wait(closesAfterMs);
  for (const page of [...writer.tabs]) await writer.close(page);
  await writer.open();

  const textsOf = async (one: Device, other: Device) =>
    (await one.view(one.tabs[0]!, other.did)).rows.filter(({ text }) => written.includes(text));
  const early = new Set<string>();
  const end = Date.now() + PATIENCE_MS;
  for (;;) {
    // First the writer: what is said to be there stands there by then.
    const reported = (await textsOf(writer, reader)).filter(
      ({ status }) => status === 'delivered' || status === 'read',
    );
    const there = (await textsOf(reader, writer)).map(({ text }) => text);
    for (const { text } of reported) if (!there.includes(text)) early.add(text);
    const isWell = there.join() === written.join() && reported.length === written.length;
    if (!isWell && Date.now() < end) {
      await wait(200);
      continue;
    }
    log(isWell ? 'all texts are on the new phone' : `${reader.name} has ${there.join(', ') || 'nothing'}`);
    return [
      ...(isWell ? [] : [`the new phone has ${there.length} of ${COUNT} texts, ${reported.length} are reported`]),
      ...Array.from(early, (text) => `"${text}" was called delivered before it stood there`),
    ];
  }
}
