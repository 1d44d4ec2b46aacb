/** Measures how fast a chat opens, scrolls and shows typed text, in a window of a phone's size. */
import type { Browser, Page } from 'playwright';
import { busyMs } from './busyMs';
import { median } from './median';
import { withThreadPage } from './withThreadPage';

/**
 * Takes one page through a fixed sequence: opening and typing in a chat, the same in a group, the
 * group's info sheet, scrolling, and a jump to the oldest message. Most steps work on the chat
 * that the step before left open, so moving one changes what the next measures. Before a measured
 * opening, leave() switches to another chat, outside the measured time.
 */
const MEASURED_CHAT_OPENINGS = 15;
const TEXT_TYPED_INTO_MESSAGE_FIELD = 'The quick brown fox jumps over the lazy dog';
const SIMULATED_SCROLL_DISTANCE_PX = 12_000;
const SIMULATED_SCROLL_SPEED_PX_PER_SECOND = 3_000;

type Report = (name: string, value: number, unit: string, target?: string) => void;

/** Scrolls up through hundreds of messages, as fast as with a quick swipe. */
async function scrollUp(page: Page) {
  // The gesture goes through the DevTools protocol, which Playwright offers only for Chromium.
  const session = await page.context().newCDPSession(page);
  // A positive distance scrolls up. 12,000 px at 3,000 px per second take about four seconds.
  const gesture = {
    x: 200,
    y: 400,
    yDistance: SIMULATED_SCROLL_DISTANCE_PX,
    speed: SIMULATED_SCROLL_SPEED_PX_PER_SECOND,
  };
  await session.send('Input.synthesizeScrollGesture', gesture);
}

type TraceEvent = { name: string; ph: string; args: { frame_reporter?: { state: string } } };

/**
 * Returns the frames per second that the browser shows while `work` runs. The browser's trace lists the frames that were shown and those
 * that came too late.
 */
async function framesPerSecond(browser: Browser, page: Page, work: () => Promise<unknown>): Promise<number> {
  await browser.startTracing(page, { categories: ['cc', 'benchmark'] });
  await work();
  const { traceEvents } = JSON.parse(String(await browser.stopTracing())) as { traceEvents: TraceEvent[] };
  // Each frame has a begin and an end event in the trace. Only the begin event is taken, so that
  // no frame counts twice.
  const states = traceEvents
    .filter(({ name, ph }) => name === 'PipelineReporter' && ph === 'b')
    .map(({ args }) => args.frame_reporter?.state);
  const shown = states.filter((state) => state?.startsWith('STATE_PRESENTED')).length;
  const dropped = states.filter((state) => state === 'STATE_DROPPED').length;
  // Scales the share of shown frames to a screen with 60 frames per second: 228 shown and 12
  // dropped give 57. Frames in any other state count on neither side.
  return (60 * shown) / (shown + dropped);
}

export default async function bench(report: Report): Promise<void> {
  await withThreadPage(async (page, browser) => {
    const unit = 'ms of the page’s thread';

    const openings: number[] = [];
    for (let i = 0; i < MEASURED_CHAT_OPENINGS; i++) {
      await page.evaluate(() => threadBench.leave());
      openings.push(await busyMs(page, () => page.evaluate(() => threadBench.open())));
    }
    report('open a thread of 1000 messages', median(openings), unit, '< 100');

    const type = async () => {
      // The click puts the focus into the field before the measurement starts, so its own cost is
      // left out.
      await page.getByRole('textbox').click();
      return (
        (await busyMs(page, () => page.keyboard.type(TEXT_TYPED_INTO_MESSAGE_FIELD, { delay: 20 }))) /
        TEXT_TYPED_INTO_MESSAGE_FIELD.length
      );
    };
    report('one key in its composer', await type(), unit, '< 16');

    const inGroup: number[] = [];
    for (let i = 0; i < MEASURED_CHAT_OPENINGS; i++) {
      await page.evaluate(() => threadBench.leave());
      inGroup.push(await busyMs(page, () => page.evaluate(() => threadBench.openGroup())));
    }
    // The limit for the group depends on this run's result for the plain chat: a median of 40 ms
    // gives a target of < 60. It therefore has to be computed after the first series.
    const target = `< ${Math.round(1.5 * median(openings))}`;
    report('open one in a group of 200', median(inGroup), unit, target);
    report('one key in its composer', await type(), unit, '< 16');
    const sheets: number[] = [];
    for (let i = 0; i < MEASURED_CHAT_OPENINGS; i++) {
      sheets.push(await page.evaluate(() => threadBench.openGroupInfo()));
      await page.evaluate(() => threadBench.closeSheets());
      // openGroupInfo() stops at the first list item in any dialog. If the old sheet were still
      // there, the next round would find its items and end too early.
      await page.getByRole('dialog').waitFor({ state: 'detached' });
    }
    report('until the info of that group is there', median(sheets), 'ms', '< 150');
    // Leaves the group, so that the scrolling below happens in the plain chat.
    await page.evaluate(() => threadBench.open());

    // Divides the busy time by the animation frames that the page counted meanwhile. The counter
    // runs from the page load, so only the difference between two readings belongs to this scroll.
    const frameMs = async () => {
      const before = await page.evaluate(() => threadBench.frames());
      const scrolling = await busyMs(page, () => scrollUp(page));
      return scrolling / ((await page.evaluate(() => threadBench.frames())) - before);
    };
    report('one frame while scrolling up', await frameMs(), unit, '< 16');
    // These two scrolls are not measured. With the measured one before them, they move the view up
    // by as much as 36,000 px.
    for (let i = 0; i < 2; i++) await scrollUp(page);
    report('the same far from the end', await frameMs(), unit, '< 16');

    // Reopens the chat, so that this scroll does not continue from the place where the earlier
    // ones ended.
    await page.evaluate(() => threadBench.leave());
    await page.evaluate(() => threadBench.open());
    report('scrolling up', await framesPerSecond(browser, page, () => scrollUp(page)), 'frames a second', '60');

    await page.evaluate(() => threadBench.leave());
    // The first id belongs to the message farthest from the end of the thread.
    const jump = await busyMs(page, () => page.evaluate(() => threadBench.open(threadBench.firstId)));
    report('open it at its oldest message', jump, unit, '< 100');
  });
}
