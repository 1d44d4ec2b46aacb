/** Tests a whiteboard on which three members of a meeting draw. */
import { expect, test } from 'vitest';
import { appIn } from './appInPage';
import { befriend, leaveThread, makeGroup, openThread } from './steps';
import { type Person, startAppForFile } from './testApp';

const TEST_GROUP_NAME = 'Lab 组';

const app = await startAppForFile();
const [[ada, ben], cal] = await Promise.all([app.twoUsers(), app.newUser('cal_m')]);
await befriend(ada, cal);
await makeGroup(ada.page, TEST_GROUP_NAME, [ben.name, cal.name]);

const button = ({ page }: Person, name: string | RegExp) => page.getByRole('button', { name, exact: true });
const board = ({ page }: Person) =>
  page.getByRole('dialog', { name: `${TEST_GROUP_NAME} — live encrypted whiteboard` });
const paper = (person: Person) => board(person).getByRole('img', { name: TEST_GROUP_NAME });

/** The number of other members with whom this person is connected in the meeting. */
const connected = async ({ page }: Person) =>
  (await appIn(page)).evaluate(
    ({ store }) =>
      store
        .get()
        .meetingUi?.participants.slice(1)
        .filter(({ connectionState }) => connectionState === 'connected').length,
  );

/** What is drawn on the whiteboard, as a PNG image in a data URL. */
const drawn = (person: Person): Promise<string> =>
  paper(person).evaluate((canvas) => (canvas as HTMLCanvasElement).toDataURL());
/** Opacity of the drawing at this point, from 0 to 255. */
const inkAt = (person: Person, x: number, y: number): Promise<number> =>
  paper(person).evaluate(
    (canvas, [x, y]) => (canvas as HTMLCanvasElement).getContext('2d')!.getImageData(x!, y!, 1, 1).data[3]!,
    [x, y],
  );

async function draw(person: Person, tool: string, way: (readonly [x: number, y: number])[]) {
  await board(person).getByRole('radio', { name: tool }).click();
  const { x, y, width } = (await paper(person).boundingBox())!;
  const { mouse } = person.page;
  const at = (point: readonly [number, number]) =>
    [x + (point[0] * width) / 1280, y + (point[1] * width) / 1280] as const;
  await mouse.move(...at(way[0]!));
  await mouse.down();
  for (const point of way.slice(1)) await mouse.move(...at(point));
  await mouse.up();
}

test('all members of a meeting see what one of them draws, and the gateway does not', async () => {
  await button(ada, 'Group voice meeting').click();
  for (const person of [ben, cal]) {
    await openThread(person.page, TEST_GROUP_NAME);
    await button(person, 'Join').click();
  }
  // Opening another chat while the whiteboard is minimised must not change the drawing.
  await button(ben, 'Minimize').click();
  await leaveThread(ben.page);
  await openThread(ben.page, ada.name);
  await button(ben, 'Expand').click();
  for (const person of [ada, ben, cal]) {
    await expect.poll(() => connected(person)).toBe(2);
    await button(person, 'Whiteboard').click();
    await paper(person).waitFor();
  }
  // The meeting's buttons can be used while the whiteboard is open.
  await button(cal, 'Mute').click();
  expect(await (await appIn(cal.page)).evaluate(({ store }) => store.get().meetingUi?.muted)).toBe(true);
  // The drawing must look the same on screens of different shapes.
  await ben.page.setViewportSize({ width: 1280, height: 720 });
  await cal.page.setViewportSize({ width: 320, height: 640 });
  const empty = await drawn(ben);
  const relayed = () => app.gateway.frames.filter((frame) => /"Relay/.test(JSON.stringify(frame))).length;
  const before = relayed();

  await draw(ada, 'Pen', [
    [40, 40],
    [120, 80],
  ]);
  await draw(ada, 'Rectangle', [
    [200, 100],
    [500, 300],
    [900, 500],
  ]);
  // Create ten thousand points by script, because a test moves its mouse too slowly.
  await board(ada).getByRole('radio', { name: 'Pen' }).click();
  const { x, y, width } = (await paper(ada).boundingBox())!;
  await ada.page.mouse.move(x + width / 2, y + 10);
  await ada.page.mouse.down();
  await board(ada)
    .locator('canvas')
    .last()
    .evaluate((canvas) => {
      const { left, top, width } = canvas.getBoundingClientRect();
      for (let i = 0; i < 10_000; i++) {
        const at = { clientX: left + (i * width) / 10_000, clientY: top + (i % 2 ? 0.5 : 0.55) * width };
        canvas.dispatchEvent(new PointerEvent('pointermove', { bubbles: true, pointerId: 1, ...at }));
      }
    });
  await ada.page.mouse.up();

  const all = await drawn(ada);
  expect(all).not.toBe(empty);
  for (const person of [ben, cal]) {
    await expect.poll(() => drawn(person)).toBe(all);
    // The drawn rectangle is only an outline: it has ink on its edges, but not inside.
    expect(await Promise.all([inkAt(person, 200, 300), inkAt(person, 900, 300), inkAt(person, 500, 300)])).toEqual([
      255, 255, 0,
    ]);
  }
  expect(relayed()).toBe(before);
});

test('a member who opens the whiteboard or joins the meeting later sees what was drawn before', async () => {
  const before = await drawn(ada);
  await board(ben).getByRole('button', { name: 'Close' }).click();
  await ben.page.getByText('The drawing stays until the meeting ends').waitFor();
  await button(ben, 'Whiteboard').click();
  await expect.poll(() => drawn(ben)).toBe(before);

  await cal.page.reload();
  await openThread(cal.page, TEST_GROUP_NAME);
  await button(cal, 'Join').click();
  await button(cal, 'Whiteboard').click();
  await expect.poll(() => drawn(cal)).toBe(before);
  await expect.poll(() => connected(ben)).toBe(2);
});

test("a member cannot draw in another member's name", async () => {
  const before = await drawn(ben);
  await (await appIn(cal.page)).evaluate(({ store, services }) => {
    const { groups, contacts } = store.get();
    const chatId = groups[0]!.id;
    const look = { tool: 'pen', color: '#ef4444', size: 8, createdAt: 0 } as const;
    const points = [0, 1_280].map((x) => ({ x, y: 20, pressure: 0 }));
    const stroke = { id: 'forged', authorDid: contacts[0]!.did, authorName: 'ada_l', points, ...look };
    services.whiteboardHub.broadcastLocal({ chatId, action: 'stroke_add', stroke });
  });
  // Draw and wait for the text "~cal_m is drawing…" at the same time, because it disappears after a moment.
  await Promise.all([
    ben.page.getByText('~cal_m is drawing…').waitFor(),
    draw(cal, 'Circle', [
      [1_100, 600],
      [1_150, 600],
    ]),
  ]);
  await expect.poll(() => inkAt(ben, 1_150, 600)).toBe(255);
  expect(await drawn(ben)).not.toBe(before);
  expect(await inkAt(ben, 600, 20)).toBe(0);
});

test('the drawing stays after the meeting has ended, and a picture of it can be sent to the group', async () => {
  const before = await drawn(ben);
  await board(ada).getByRole('button', { name: 'Close' }).click();
  await button(ada, 'End').click();
  await button(ada, 'End Meeting for All').click();
  await expect.poll(async () => (await appIn(ben.page)).evaluate(({ store }) => store.get().meetingUi)).toBeNull();
  expect(await drawn(ben)).toBe(before);

  await button(ben, /Send snapshot to chat$/).click();
  await ben.page.getByText('Whiteboard snapshot sent to chat').waitFor();
  await board(ben).waitFor({ state: 'detached' });
  const pictures = (person: Person) => person.page.getByRole('log').locator('img[src^="blob:"]');
  await pictures(ada).waitFor();
  expect(await pictures(ben).count()).toBe(0);
});
