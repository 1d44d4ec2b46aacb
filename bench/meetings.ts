/** Measures how much processor time a meeting of three takes in the page, and how fast drawing is on a full whiteboard. */
import type { Page } from 'playwright';
import { appIn } from '../e2e/appInPage';
import { signUpPeople } from '../e2e/signUpPeople';
import { acceptFriend, askToBeFriend, leaveThread, makeGroup, openThread } from '../e2e/steps';
import { startTestApp } from '../e2e/testApp';
import { buildAll } from '../scripts/build.mjs';
import { busyMs } from './busyMs';

const PEN_STROKES_ON_TEST_WHITEBOARD = 500;
const POINTS_PER_WHITEBOARD_PEN_STROKE = 60;
const MEASURED_POINTER_MOVES_ON_WHITEBOARD = 300;
const DURATION_OF_CPU_MEASUREMENT_IN_MEETING_MS = 10_000;

type Report = (name: string, value: number, unit: string, target?: string) => void;

/** Fills the whiteboard with strokes, as if another member had drawn them. */
const fillBoard = async (page: Page) =>
  (await appIn(page)).evaluate(
    ({ store, services }, [strokes, points]) => {
      const chatId = store.get().groups[0]!.id;
      const [author] = store.get().contacts;
      for (let i = 0; i < strokes; i++)
        services.whiteboardHub.dispatchRemote({
          chatId,
          action: 'stroke_add',
          stroke: {
            ...{ id: `s${i}`, authorDid: author!.did, authorName: '', createdAt: 0 },
            ...{ tool: 'pen', color: '#10b981', size: 4 },
            points: Array.from({ length: points }, (_, at) => ({
              x: (i * 37 + at * 9) % 1280,
              y: 360 + 300 * Math.sin(i + at / 9),
              pressure: 0.5,
            })),
          },
        });
    },
    [PEN_STROKES_ON_TEST_WHITEBOARD, POINTS_PER_WHITEBOARD_PEN_STROKE] as const,
  );

export default async function bench(report: Report): Promise<void> {
  await buildAll();
  await signUpPeople();
  const app = await startTestApp();
  try {
    const [[ada, ben], cal] = await Promise.all([app.twoUsers(), app.newUser('cal_m')]);
    await askToBeFriend(ada.page, cal.name);
    await acceptFriend(cal.page, ada.name);
    await leaveThread(cal.page);
    await makeGroup(ada.page, 'Lab', [ben.name, cal.name]);
    await ada.page.getByRole('button', { name: 'Group video meeting' }).click();
    for (const { page } of [ben, cal]) {
      await openThread(page, 'Lab');
      await page.getByRole('button', { name: 'Join' }).click();
    }
    await ada.page.waitForFunction(
      ({ store }) => {
        const others = store.get().meetingUi?.participants.slice(1) ?? [];
        return others.length === 2 && others.every(({ connectionState }) => connectionState === 'connected');
      },
      await appIn(ada.page),
    );
    const scripts = await busyMs(
      ada.page,
      () => ada.page.waitForTimeout(DURATION_OF_CPU_MEASUREMENT_IN_MEETING_MS),
      'ScriptDuration',
    );
    report(
      'scripts during a meeting of three',
      (scripts / DURATION_OF_CPU_MEASUREMENT_IN_MEETING_MS) * 100,
      '% of the page’s thread',
      '< 10',
    );

    await ada.page.getByRole('button', { name: 'Whiteboard' }).click();
    await ada.page.getByRole('img', { name: /whiteboard/ }).waitFor();
    await fillBoard(ada.page);
    const board = await ada.page.locator('canvas').last().boundingBox();
    await ada.page.mouse.move(board!.x + 10, board!.y + 10);
    await ada.page.mouse.down();
    const drawing = await busyMs(ada.page, async () => {
      for (let i = 0; i < MEASURED_POINTER_MOVES_ON_WHITEBOARD; i++)
        await ada.page.mouse.move(board!.x + 10 + ((i * 7) % (board!.width - 20)), board!.y + 20 + (i % 100));
    });
    await ada.page.mouse.up();
    report(
      `a move of the pointer on a board of ${PEN_STROKES_ON_TEST_WHITEBOARD} strokes`,
      drawing / MEASURED_POINTER_MOVES_ON_WHITEBOARD,
      'ms',
      '< 8',
    );
  } finally {
    await app.stop();
  }
}
