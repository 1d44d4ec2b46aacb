/**
 * Tests disappearing messages while the gateway's clock is wrong. In a file of its own, because the wrong dates would disturb other tests.
 */
import type { Page } from 'playwright';
import { expect, test } from 'vitest';
import { decodeEnvelope } from '../src/protocol/messageEnvelope';
import { appIn } from './appInPage';
import { startAppForFile } from './testApp';

const [HOUR_MS, DAY_MS] = [3_600_000, 86_400_000];
let clockIsAheadMs = 0;
const app = await startAppForFile({ clock: () => Date.now() + clockIsAheadMs });
const [ada, ben] = await app.twoUsers();

async function rows(page: Page) {
  const thread = await (await appIn(page)).evaluate(({ store }) => {
    const { conversations, contacts } = store.get();
    return conversations[contacts[0]!.did] ?? [];
  });
  return thread.flatMap(({ isSystem, text, ...row }) =>
    isSystem ? [] : [{ ...row, body: decodeEnvelope(text).body }],
  );
}
const isBehind = (body: string) => body.includes(' -');
/** Sorts texts in the order in which readers see them. Messages from the time when the clock was behind look older, so they come first. */
const inOrder = (all: readonly string[]) => [...all.filter(isBehind).sort(), ...all.filter((body) => !isBehind(body))];
const bodies = (page: Page) => async () => inOrder([...new Set((await rows(page)).map(({ body }) => body))]);

const write = async (body: string, seconds: number) =>
  (await appIn(ada.page)).evaluate(
    async ({ store, services }, [body, seconds]) => {
      const { did, expireAfterSec } = store.get().contacts[0]!;
      if (expireAfterSec !== seconds) await services.peerSignals.sendExpireSetting(did, seconds);
      await services.messageSender.send(did, { body });
    },
    [body, seconds] as const,
  );

test("disappearing messages disappear on time, though the gateway's clock jumps 40 days ahead and back", async () => {
  const timers = { hour: 3_600, day: 86_400, week: 604_800 };
  const first = Date.now();
  const written: string[] = [];
  for (const days of [0, 40, -40, 0]) {
    clockIsAheadMs = days * DAY_MS;
    // Reload the reader's page, so that messages that were sent before the jump of the gateway's clock are read after it.
    await ben.page.close();
    ben.page = await ben.context.newPage();
    await ben.page.goto(app.origin);
    for (const { page } of [ada, ben]) await expect.poll(bodies(page)).toEqual(inOrder(written));

    const phase = `${written.length}: ${days} days ahead`;
    for (const [name, seconds] of Object.entries(timers)) {
      const body = `${phase}, a ${name}`;
      written.push(body);
      await write(body, seconds);
    }
    // By now, Ada's app has learned from the gateway that the gateway's clock has jumped.
    const heard = `${phase}, heard`;
    written.push(heard);
    await write(heard, timers.week);
    const dates = (await rows(ada.page)).map(({ id }) => Math.round((id - first) / DAY_MS) + 0);
    expect(new Set(dates)).toEqual(new Set([0]));
    await (await appIn(ada.page)).evaluate(
      ({ services }, text) =>
        services.momentsActions.publish({
          ...{ text, images: [], visibility: 'all', selectedDids: [], reminderDids: [] },
        }),
      phase,
    );
    // The newest post is at the top of Moments, with its correct date.
    for (const { page } of [ada, ben])
      await expect
        .poll(async () => {
          const [post] = await (await appIn(page)).evaluate(({ store }) => store.get().moments.posts);
          return post && [post.text, Math.round((post.createdAt - first) / DAY_MS) + 0];
        })
        .toEqual([phase, 0]);
  }

  for (const [hours, left] of [
    [0, /./],
    [2, /day$|week$|heard$/],
    [25, /week$|heard$/],
    [7 * 24, /^$/],
  ] as const) {
    await app.gateway.advance(hours * HOUR_MS);
    for (const { page } of [ada, ben])
      await expect.poll(bodies(page)).toEqual(inOrder(written.filter((body) => left.test(body))));
  }
});
