/** The leading tab closes right after its user has read a new message there. */
import { expect, test, vi } from 'vitest';
import { createChance } from '../crypto/core/testing/chance';
import { keepQuiet } from '../gateway/testing/quiet';
import { stubPages } from './testing/weather/pages';
import { type Person, sleep } from './testing/weather/person';
import { read, use, write } from './testing/weather/steps';
import { inSimulatedTime } from './testing/weather/world';

vi.mock('../foundation/clock', async (load) =>
  (await import('./testing/weather/pages')).clockOfPage(await load<typeof import('../foundation/clock')>()),
);
keepQuiet();
stubPages();

test('messages that the user reads in the leading tab just before it closes do not stay new in the other tab', () =>
  inSimulatedTime(2, createChance(1), async (world) => {
    const [writer, reader] = world.all as [Person, Person];
    const doAs = (person: Person, act: Parameters<typeof use>[1]) =>
      use({ ...world, person, tab: person.tabs[0]!, chance: createChance(1) }, act);
    const rows = () => reader.inLeadingTab((app) => app.thread(writer.did)) ?? [];
    const stillNew: number[] = [];
    // The first message begins a save, so the second one is stored only after a pause. The other tab opens meanwhile. The user reads both
    // messages at different moments after that.
    for (let pauseMs = 0; pauseMs < 600; pauseMs += 20) {
      const count = rows().length;
      for (const arrived of [1, 2]) {
        doAs(writer, write);
        while (rows().length < count + arrived) await sleep(1);
      }
      await reader.open();
      await sleep(pauseMs);
      doAs(reader, read);
      await reader.close(reader.tabs[0]!);
      await sleep(3_000);
      expect(rows()).toHaveLength(count + 2);
      if (rows().some(({ isUnread }) => isUnread)) stillNew.push(pauseMs);
    }
    expect(stillNew).toEqual([]);
  }));
