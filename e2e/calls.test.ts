import type { Page } from 'playwright';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { type AppInPage, appIn } from './appInPage';
import { inMenuOf, leaveThread, message, openThread, write } from './steps';
import { startTestApp, type TestApp } from './testApp';

let app: TestApp;
beforeEach(async () => {
  app = await startTestApp();
});
afterEach(() => app?.stop());

declare global {
  interface Window {
    connections: RTCPeerConnection[];
  }
}

/** From now on, records every WebRTC connection that the page opens. */
const watchConnections = (page: Page) =>
  page.evaluate(() => {
    window.connections = [];
    const Native = RTCPeerConnection;
    window.RTCPeerConnection = class extends Native {
      constructor(config?: RTCConfiguration) {
        super(config);
        window.connections.push(this);
      }
    };
  });

/** The ICE user names of both ends of the connection. They change when the connection finds a new network path. */
const networkPathOf = (page: Page) =>
  page.evaluate(() => {
    const nameIn = (text?: string) => /a=ice-ufrag:(\S+)/.exec(text ?? '')?.[1];
    const { localDescription, remoteDescription } = window.connections[0]!;
    return [nameIn(localDescription?.sdp), nameIn(remoteDescription?.sdp)];
  });

/** The energy of all sound that has arrived from the other person. It grows while this person can be heard. */
const heardBy = (page: Page) =>
  page.evaluate(async () => {
    let energy = 0;
    (await window.connections[0]!.getStats()).forEach((entry) => {
      if (entry.type === 'inbound-rtp' && entry.kind === 'audio') energy = entry.totalAudioEnergy;
    });
    return energy;
  });
async function hearsMore(page: Page) {
  const before = await heardBy(page);
  await expect.poll(() => heardBy(page)).toBeGreaterThan(before);
}

/** Waits until the call is connected: from then on, its dialog shows the duration. */
const isConnected = (page: Page) =>
  page
    .getByRole('dialog')
    .getByText(/^\d\d:/)
    .waitFor();

const callOf = async (page: Page) =>
  (await appIn(page)).evaluate(({ store }) => {
    const { connectedAt, note, securityMetrics } = store.get().callUi ?? {};
    return { connectedAt, note, code: securityMetrics?.shortVerificationCode };
  });

test('two friends see and hear each other in a call, also after a change of network, and the gateway learns nothing about its content', async () => {
  const [ada, ben] = await app.twoUsers();
  const pages = [ada.page, ben.page];
  await Promise.all(pages.map(watchConnections));
  await openThread(ada.page, ben.name);
  await openThread(ben.page, ada.name);
  await ben.page.getByLabel('Message…').and(ben.page.locator(':focus')).waitFor();
  await ada.page.getByRole('button', { name: 'Video call' }).click();
  // Type during the incoming call, which must not take the focus from the message field.
  await ben.page.keyboard.type('See you at');
  const small = ben.page.getByRole('region', { name: ada.name });
  await small.getByText('Incoming video call').waitFor();
  // On the smallest phone, neither a message banner nor a long draft covers the buttons of the call.
  await ben.page.setViewportSize({ width: 320, height: 568 });
  for (let i = 0; i < 3; i++) await ben.page.keyboard.press('Shift+Enter');
  const running = await appIn(ben.page);
  await running.evaluate(({ services }) =>
    services.toast('cal_m: Are you there?', 1e6, { label: 'Open', onPress() {} }),
  );
  for (const name of ['Accept', 'Decline']) await small.getByRole('button', { name }).click({ trial: true });
  await ben.page.getByLabel('Message…').click({ trial: true, position: { x: 50, y: 4 } });
  await running.evaluate(({ services }) => services.toast('Gone', 1));
  await ben.page.setViewportSize({ width: 420, height: 800 });
  await ben.page.keyboard.type(' eight');
  expect(await ben.page.getByLabel('Message…').inputValue()).toBe('See you at\n\n\n eight');
  await small.getByRole('button', { name: 'Full screen' }).click();
  const ringing = ben.page.getByRole('dialog', { name: ada.name });
  // Keys that the user presses while writing don't answer the call. Only Enter on the call's own button does.
  await ringing.waitFor();
  await ben.page.keyboard.press('Space');
  await ben.page.keyboard.press('Escape');
  await ringing.getByRole('button', { name: 'Accept' }).focus();
  await ben.page.keyboard.press('Enter');
  // The call was accepted by pressing Enter. Pressing Enter once more does not end the call.
  await ringing.getByRole('button', { name: 'End' }).waitFor();
  await ben.page.keyboard.press('Enter');

  for (const page of pages) {
    await isConnected(page);
    await page.waitForFunction(() => document.querySelector<HTMLVideoElement>('.ms-call-remote-video')!.videoWidth > 0);
    await hearsMore(page);
  }
  await expect.poll(async () => (await callOf(ada.page)).code).toMatch(/^\d{3} \d{3}$/);
  expect((await callOf(ben.page)).code).toBe((await callOf(ada.page)).code);

  // During a call, the friend's voice goes on playing while the user writes in the chat.
  const sound = await ada.page.evaluateHandle(() => document.querySelector('audio'));
  await ada.page.keyboard.press('Escape');
  await write(ada.page, 'look at this');
  await message(ada.page, 'look at this').waitFor();
  expect(await sound.evaluate((one) => one?.isConnected && !one.paused)).toBe(true);
  await hearsMore(ada.page);
  // Pressing the call button again during a call returns to that call.
  await ada.page.getByRole('button', { name: 'Video call' }).click();
  await isConnected(ada.page);

  const [way, since] = [await networkPathOf(ada.page), (await callOf(ada.page)).connectedAt];
  app.gateway.cut();
  for (const page of pages) await page.evaluate(() => dispatchEvent(new Event('online')));
  await expect.poll(async () => (await networkPathOf(ada.page)).some((name) => way.includes(name))).toBe(false);
  await expect.poll(async () => networkPathOf(ben.page)).toEqual((await networkPathOf(ada.page)).reverse());
  for (const page of pages) await hearsMore(page);
  expect((await callOf(ada.page)).connectedAt).toBe(since);

  await ben.page.getByRole('button', { name: 'End', exact: true }).click();
  for (const page of pages) {
    await page
      .getByRole('log')
      .getByText(/^Video call ended · \d\d:\d\d$/)
      .waitFor();
    const isSomethingOn = () =>
      page.evaluate(
        () =>
          [...document.querySelectorAll<HTMLMediaElement>('audio, video')].some((one) => one.srcObject) ||
          window.connections.flatMap((pc) => pc.getSenders()).some(({ track }) => track?.readyState === 'live'),
      );
    await expect.poll(isSomethingOn).toBe(false);
  }

  const seen = app.seenByGateway();
  expect(seen).toContain('"call_action":"invite"');
  expect(seen).not.toMatch(/a=fingerprint|candidate:/);
  await Promise.all(pages.map(leaveThread));
});

test('if the caller reloads the page while the call rings or later, the call ends for the friend, too', async () => {
  const [ada, ben] = await app.twoUsers();
  await openThread(ada.page, ben.name);
  await openThread(ben.page, ada.name);
  const call = () => ada.page.getByRole('button', { name: 'Voice call' }).click();
  const accept = ben.page.getByRole('button', { name: 'Accept' });
  /**
   * If the other person disappears, the app ends a call by itself after some time. The test waits for a shorter time, so that it fails if
   * the call only ends that way.
   */
  const isOver = { state: 'detached', timeout: 15_000 } as const;
  const rows = ben.page.getByRole('log').getByText(/ call/);

  await call();
  await accept.click();
  for (const { page } of [ada, ben]) await isConnected(page);
  await ada.page.reload();
  await ben.page.getByRole('dialog').waitFor(isOver);
  await openThread(ada.page, ben.name);
  await call();
  await accept.waitFor();
  await ada.page.reload();
  await accept.waitFor(isOver);
  await expect
    .poll(() => rows.allInnerTexts())
    .toEqual([expect.stringMatching(/^Voice call ended/), 'Missed Voice call']);
});

test('a call stays open in a small window while the user opens other chats, and ends when the user blocks the friend in another tab', async () => {
  const [ada, ben] = await app.twoUsers();
  await openThread(ada.page, ben.name);
  await openThread(ben.page, ada.name);
  await ada.page.getByRole('button', { name: 'Voice call' }).click();
  await ben.page.getByRole('button', { name: 'Accept' }).click();
  await isConnected(ada.page);
  await ben.page.getByRole('button', { name: 'Minimize' }).click();
  await write(ben.page, 'read it later');
  const status = async () =>
    (await appIn(ben.page)).evaluate(({ store }) => Object.values(store.get().conversations).flat().at(-1)!.status);
  await expect.poll(status).toBe('delivered');
  const small = ada.page.getByRole('region', { name: ben.name });
  await ada.page.keyboard.press('Escape');
  await small.waitFor();
  await expect.poll(status).toBe('read');

  // The browser's Back button first closes the chat. Pressed again, it returns to the call instead of leaving the page.
  await ada.page.goBack();
  await ada.page.getByRole('heading', { name: /^Chats/ }).waitFor();
  await ada.page.goBack();
  await isConnected(ada.page);
  await ada.page.keyboard.press('Escape');

  const other = await ada.context.newPage();
  await other.goto(app.origin);
  await openThread(other, ben.name);
  await other.getByRole('button', { name: 'Voice call' }).click();
  await other.getByText('You are in a call in another tab').waitFor();
  await isConnected(ada.page);
  await leaveThread(other);
  await inMenuOf(other, ben.name, 'Block');
  await other.getByRole('alertdialog').getByRole('button', { name: 'Block' }).click();
  const isCalled = ({ page }: typeof ada) =>
    appIn(page).then((a) => a.evaluate(({ store }) => store.get().callUi !== null));
  for (const person of [ada, ben]) await expect.poll(() => isCalled(person)).toBe(false);
});

test('a friend who was offline finds a missed call, and the caller sees only that the call was cancelled', async () => {
  const [ada, ben] = await app.twoUsers();
  await ben.page.goto(`${app.origin}/security.html`);
  await openThread(ada.page, ben.name);
  await ada.page.getByRole('button', { name: 'Voice call' }).click();
  // Wait until the microphone is on, because the app only then invites the friend to the call.
  const hasCalled = ({ store }: AppInPage) => store.get().callUi?.localStream != null;
  await ada.page.waitForFunction(hasCalled, await appIn(ada.page));
  await ada.page.getByRole('button', { name: 'End', exact: true }).click();
  app.gateway.advance(180_000);
  await ben.page.goto(app.origin);
  await openThread(ben.page, ada.name);
  await ben.page.getByRole('log').getByText('Missed Voice call (invite expired)').waitFor();
  expect(await ben.page.getByText('Incoming voice call').count()).toBe(0);
  expect(
    await ada.page
      .getByRole('log')
      .getByText(/call|later/)
      .allInnerTexts(),
  ).toEqual(['Cancelled Voice call']);
});
