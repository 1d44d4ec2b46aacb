/** The user has two tabs. One of them uploads a file, and the user reacts to the file in the other one. */
import { expect, test, vi } from 'vitest';
import { createChance } from '../crypto/core/testing/chance';
import { keepQuiet } from '../gateway/testing/quiet';
import { stubPages } from './testing/weather/pages';
import { type Person, sleep, type Tab } from './testing/weather/person';
import { use, write } from './testing/weather/steps';
import { inSimulatedTime } from './testing/weather/world';
import { bodyOf } from './testing/weather/writtenMessages';

vi.mock('../foundation/clock', async (load) =>
  (await import('./testing/weather/pages')).clockOfPage(await load<typeof import('../foundation/clock')>()),
);
keepQuiet();
stubPages();

test('a reaction in another tab, right after the upload of a file that later messages have overtaken, reaches the friend', () =>
  inSimulatedTime(2, createChance(1), async (world) => {
    const [writer, reader] = world.all as [Person, Person];
    await writer.open();
    await sleep(3_000);
    const [first, second] = writer.tabs as [Tab, Tab];
    const doIn = (tab: Tab, act: Parameters<typeof use>[1]) =>
      use({ ...world, person: writer, tab, chance: createChance(1) }, act);
    first.app!.services.session!.gateway.putBlob = async () => {
      await sleep(1_000);
      return 'file';
    };
    doIn(first, ({ app, did }) => app.services.attachments.send(did, [new File(['…'], 'tea.txt')]));
    await sleep(300);
    doIn(first, write);
    await sleep(820);
    doIn(second, ({ app, did, rows }) => {
      const file = rows.find((row) => bodyOf(row) === 'tea.txt');
      return app.services.messageActions.sendReaction(did, file!.id, '👍');
    });
    await sleep(3_000);
    const received = reader.inLeadingTab((app) => app.thread(writer.did).find((row) => bodyOf(row) === 'tea.txt'));
    expect(received?.reactions).toEqual([{ emoji: '👍', dids: [writer.did] }]);
  }));
