/*
 * Tests the meeting screen in a real browser, with a made-up state and mocked meeting actions.
 * Each test calls `open`, which fills a store, renders the screen and returns the mocks together
 * with `change`. A test then plays the part of the other participants by changing `meetingUi`, and
 * that of the user by clicks and keys. The results are read from the page, where `tiles` gives the
 * order of the participants, or from the calls that the mocks recorded.
 */
import { createRoot, type Root } from 'react-dom/client';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { AppContext, type AppState, createStore, type Services } from '../../foundation/app';
import { LocaleProvider } from '../../foundation/LocaleProvider';
import { addTexts } from '../../foundation/texts/catalogs';
import { setLocale } from '../../foundation/translate';
import { emptyMessagingState } from '../../messaging/state';
import { createOverlays, createShownMedia, OverlayRoot } from '../../ui';
import { accessibilityFaults } from '../../ui/testing/accessibilityFaults';
import { emptyCallsState } from '../callState';
import { callTexts } from '../texts';
import { MeetingScreen } from './MeetingScreen';
import { emptyMeetingState, type MeetingParticipant, type MeetingUi } from './meetingState';
import { meetingTexts, whiteboardTexts } from './texts';

addTexts({ call: callTexts, meeting: meetingTexts, whiteboard: whiteboardTexts });

const TEAM_GROUP_ID = 'did:quor:group:00000000000000aa';
/**
 * Pads the name with zeros to 32 characters, so each name gives a different, stable `did`.
 */
const member = (name: string): MeetingParticipant => ({
  ...{ did: `did:quor:${name.padEnd(32, '0')}`, name, stream: null, connectionState: 'connected', mode: 'video' },
});
/**
 * All four belong to the group, but dee never joins the meeting in these tests.
 */
const [ada, ben, cal, dee] = [member('ada'), member('ben'), member('cal'), member('dee')];

let root: Root;
beforeEach(() => {
  setLocale('en');
  root = createRoot(document.body.appendChild(document.createElement('div')));
});
afterEach(() => {
  root.unmount();
  document.body.replaceChildren();
});

/**
 * Renders the screen as ada sees it, in a meeting that ben hosts. `about` is spread last, so it
 * overrides any of the default values.
 */
function open(about: Partial<MeetingUi>) {
  const store = createStore({
    ...emptyMessagingState,
    ...emptyCallsState,
    ...emptyMeetingState,
    openSheets: [],
    myIdentity: { did: ada.did, nickname: 'ada', createdAt: 0 },
    contacts: [ben, cal, dee].map(({ did, name }) => ({ did, name })),
    groups: [
      { id: TEAM_GROUP_ID, name: 'Team', members: [ada, ben, cal, dee].map(({ did }) => did), createdBy: ada.did },
    ],
    meetingUi: {
      ...{ meetingId: 'm', groupId: TEAM_GROUP_ID, groupName: 'Team', mode: 'audio', isHost: false, hostDid: ben.did },
      ...{ hostName: 'ben', participants: [ada, ben, cal], muted: false, camOff: false, speakerOn: true },
      ...{ localStream: null, startedAt: 1, isScreenSharing: false, screenSharingDid: null, ...about },
    },
  } as unknown as AppState);
  const meetings = { leaveMeeting: vi.fn(), endMeetingForEveryone: vi.fn(), toggleMute: vi.fn() };
  const shownMedia = createShownMedia({ load: async () => null as never });
  const services = { meetings, shownMedia, overlays: createOverlays() } as unknown as Services;
  root.render(
    <LocaleProvider>
      <AppContext value={{ store, services }}>
        <OverlayRoot overlays={services.overlays}>
          <MeetingScreen />
        </OverlayRoot>
      </AppContext>
    </LocaleProvider>,
  );
  // Merges the changes into the current meeting. If there is no meeting, the state stays as it is.
  const change = (changes: Partial<MeetingUi>) => store.set('meetingUi', (old) => old && { ...old, ...changes });
  return { meetings, change };
}

/**
 * The exact match matters: "End" would otherwise also find "End Meeting for All", and "Mute" would
 * find "Unmute".
 */
const button = (name: string) => page.getByRole('button', { name, exact: true });
/** The names of the people in the meeting as they are shown, the largest picture first. */
const tiles = () =>
  [...document.querySelectorAll<HTMLElement>('[data-participant]')].map(
    ({ dataset }) => [ada, ben, cal].find(({ did }) => did === dataset.participant)?.name,
  );

test('a user alone in a meeting sees who has not joined, and a shared screen is enlarged while it is shown', async () => {
  const { change } = open({ participants: [ada] });
  await expect.element(page.getByText('Waiting for others to join…')).toBeVisible();
  // The group has four members and only ada is present, which leaves ben, cal and dee.
  await expect.poll(() => page.getByText('Not here yet').elements().length).toBe(3);
  expect(await accessibilityFaults()).toEqual([]);

  change({ participants: [ada, ben, cal] });
  await expect.element(page.getByText('3 people are talking')).toBeVisible();
  change({ screenSharingDid: cal.did });
  // The person who shares the screen moves to the front, and the others keep their order.
  await expect.poll(tiles).toEqual(['cal', 'ada', 'ben']);
  expect(await accessibilityFaults()).toEqual([]);
  change({ screenSharingDid: null });
  await expect.element(page.getByText('3 people are talking')).toBeVisible();
});

test('a pinned participant stays enlarged until they leave the meeting', async () => {
  const { change } = open({ mode: 'video' });
  await expect.poll(tiles).toEqual(['ada', 'ben', 'cal']);
  expect(await accessibilityFaults()).toEqual([]);
  // `nth` counts from zero, so this pins the third participant, cal.
  await button('Pin').nth(2).click();
  await expect.poll(tiles).toEqual(['cal', 'ada', 'ben']);
  // With cal enlarged, a click on ben's small picture enlarges ben instead.
  await page.getByRole('button', { name: 'ben' }).click();
  await expect.poll(tiles).toEqual(['ben', 'ada', 'cal']);
  // When the enlarged participant leaves, the order falls back to that of the list. The button
  // "Grid view" is still offered, so the layout itself has not changed.
  change({ participants: [ada, cal] });
  await expect.poll(tiles).toEqual(['ada', 'cal']);
  await button('Grid view').click();
  await expect.element(button('Speaker view')).toBeVisible();
});

test('a member leaves a meeting without a question, but the host is asked whether to end it for everybody; its small window has buttons to enlarge it and to mute the user', async () => {
  const { meetings, change } = open({});
  await button('Leave').click();
  expect(meetings.leaveMeeting).toHaveBeenCalledOnce();
  // The same place now offers "End" instead of "Leave", and it opens a question first.
  change({ isHost: true });
  await button('End').click();
  expect(await accessibilityFaults()).toEqual([]);
  await button('End Meeting for All').click();
  // The single call of `leaveMeeting` is the one from before. Ending the meeting does not also
  // leave it.
  expect([meetings.leaveMeeting.mock.calls.length, meetings.endMeetingForEveryone.mock.calls.length]).toEqual([1, 1]);
  await userEvent.keyboard('{Escape}');
  await expect.element(page.getByRole('dialog', { name: 'Group Meeting Management' })).not.toBeInTheDocument();

  // The first Escape closed the question. This second one shrinks the meeting to its small window,
  // so the test has to wait until the dialog is gone.
  await userEvent.keyboard('{Escape}');
  await button('Mute').click();
  expect(meetings.toggleMute).toHaveBeenCalledOnce();
  expect(await accessibilityFaults()).toEqual([]);
  // A screen that opens by itself ignores taps for a moment. This test makes that moment 1000 seconds long. The user has opened this
  // screen, so it must accept the next tap.
  const { style } = document.documentElement;
  style.setProperty('--let-taps-pass', 'let-taps-pass 1000s');
  await button('Expand').click();
  await page.getByRole('dialog', { name: 'Team' }).getByRole('button', { name: 'Mute' }).click();
  expect(meetings.toggleMute).toHaveBeenCalledTimes(2);
  // The property is set on the root element, which `afterEach` does not clean, so it would slow
  // down later tests.
  style.removeProperty('--let-taps-pass');
});

test('a participant with the camera switched off is shown by their avatar instead of a black picture', async () => {
  const paper = document.createElement('canvas');
  const pen = paper.getContext('2d')!;
  const paint = (color: string) => {
    pen.fillStyle = color;
    pen.fillRect(0, 0, paper.width, paper.height);
  };
  // Paints the canvas before it is captured, so that ben's stream starts out black, like that of a
  // camera that is switched off.
  paint('#000000');
  const { change } = open({ mode: 'video' });
  change({ participants: [ada, { ...ben, stream: paper.captureStream(10) }] });
  // The video element stays in the page either way. Its opacity tells whether the picture or the
  // avatar is seen.
  const look = () => getComputedStyle(document.querySelector(`[data-participant="${ben.did}"] video`)!).opacity;
  await expect.poll(look).toBe('0');
  await expect
    .poll(() => {
      // A canvas stream delivers a new frame only after something was drawn, so each poll paints
      // again. Dark grey is enough to count as a picture.
      paint('#404040');
      return look();
    })
    .toBe('1');
});
