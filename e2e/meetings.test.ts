/** Tests meetings of three group members, who each have a browser context of their own. */
import { expect, test } from 'vitest';
import { appIn } from './appInPage';
import { befriend, leaveThread, makeGroup, message, openThread, write } from './steps';
import { type Person, startAppForFile } from './testApp';

/**
 * Takes one group of three through meetings, and judges each by what a member's page plays and
 * shows rather than by the store alone. The meeting started in the first test stays open until the
 * last one ends it, so the tests depend on their order. `others` describes what one page receives,
 * and `areTogether` polls it for each person.
 */
const TEST_GROUP_NAME = 'Weekly';

const app = await startAppForFile();
const [[ada, ben], cal] = await Promise.all([app.twoUsers(), app.newUser('cal_m')]);
// Cal is made a friend of Ada only. He and Ben come together through the group.
await befriend(ada, cal);
await makeGroup(ada.page, TEST_GROUP_NAME, [ben.name, cal.name]);
await openThread(cal.page, TEST_GROUP_NAME);

const press = ({ page }: Person, name: string) => page.getByRole('button', { name, exact: true }).click();
const joinMeeting = (person: Person) => press(person, 'Join');

/** Whether this page is connected to each other member of the meeting, hears them, and sees their video. */
const others = async ({ page }: Person) =>
  (await appIn(page)).evaluate(({ store }) => {
    const { meetingUi, myIdentity } = store.get();
    const sounds = [...document.querySelectorAll<HTMLAudioElement>('audio[data-meeting-sound]')];
    return (meetingUi?.participants ?? [])
      .filter(({ did }) => did !== myIdentity?.did)
      .map(({ did, connectionState, stream }) => {
        const voice = stream?.getAudioTracks()[0];
        // Finds the audio element by its track, because the element may hold another stream object
        // with the same track. Without a voice, undefined could equal undefined, so `isHeard`
        // checks `voice` first.
        const element = sounds.find(
          ({ srcObject }) => (srcObject as MediaStream | null)?.getAudioTracks()[0] === voice,
        );
        const video = document.querySelector<HTMLVideoElement>(`[data-participant="${did}"] video`);
        const isHeard = voice && element && !element.paused && !element.muted;
        // Gives for example 'connected heard seen'. A width above zero means that the video has
        // received a picture, not just a stream.
        return `${connectionState} ${isHeard ? 'heard' : 'silent'} ${video && video.videoWidth > 0 && !video.paused ? 'seen' : 'unseen'}`;
      });
  });
const EXPECTED_STATES_OF_OTHER_MEETING_MEMBERS = ['connected heard seen', 'connected heard seen'];
const areTogether = async (...people: Person[]) => {
  for (const person of people)
    await expect.poll(() => others(person)).toEqual(EXPECTED_STATES_OF_OTHER_MEETING_MEMBERS);
};
const hangUp = (person: Person) => press(person, 'End');

test('two members who join a meeting at the same time see and hear everybody, and the gateway learns nothing about its content', async () => {
  // Remembers where the frames of this test begin, to leave out those from setting up the group.
  const before = app.gateway.frames.length;
  await press(ada, 'Group video meeting');
  // The list of chats shows the meeting, and a tap on it opens the group's chat.
  await ben.page.getByRole('main').getByText('[Meeting]').click();
  await ben.page.getByText('1 joined').waitFor();
  await cal.page.getByText('1 joined').waitFor();
  // Both join at once, so they must also connect to each other while each is still connecting to
  // Ada.
  await Promise.all([joinMeeting(ben), joinMeeting(cal)]);
  await areTogether(ada, ben, cal);

  // Nobody gets a push notification about a meeting.
  expect(JSON.stringify(app.gateway.frames.slice(before))).not.toContain('"notify":true');
  // Lines of this kind describe a WebRTC connection. They must not be readable in what passes
  // through the gateway.
  expect(app.seenByGateway()).not.toMatch(/a=fingerprint|candidate:/);
});

test('a member who reloads the page can join the meeting again, and is shown there only once', async () => {
  await ben.page.reload();
  await openThread(ben.page, TEST_GROUP_NAME);
  await joinMeeting(ben);
  // Each list must have exactly two entries, so a leftover of Ben from before the reload would
  // fail here.
  await areTogether(ada, ben, cal);
});

test('a minimised meeting can still be heard while the user writes or opens other chats', async () => {
  const { page } = cal;
  // Keeps hold of the element itself. The later check fails if moving between chats replaced it,
  // even by one that plays.
  const sound = await page.evaluateHandle(() => document.querySelector('audio[data-meeting-sound]'));
  await page.keyboard.press('Escape');
  await write(page, 'my line is fine');
  // 'attached' is enough, because Ada's open meeting may cover the chat.
  await message(ada.page, 'my line is fine').waitFor({ state: 'attached' });
  await leaveThread(page);
  await openThread(page, ada.name);
  expect(await sound.evaluate((one) => one?.isConnected && !(one as HTMLAudioElement).paused)).toBe(true);
  await leaveThread(page);
  await openThread(page, TEST_GROUP_NAME);
  // Starting another meeting returns to the current one instead.
  await press(cal, 'Group voice meeting');
  await areTogether(cal);
});

test('a member who is removed from the group also leaves its meeting', async () => {
  await (await appIn(ada.page)).evaluate(({ store, services }) => {
    const { groups, contacts } = store.get();
    const { did, name } = contacts.find(({ name }) => name === 'cal_m')!;
    // Not awaited, because the removal still has to be confirmed in the dialog, which the test
    // does next.
    void services.groupActions.handleKickMember(groups[0]!.id, did, name);
  });
  await ada.page.getByRole('alertdialog').getByRole('button', { name: 'Remove cal_m' }).click();
  // One entry is left of two: Ada and Ben still have each other.
  for (const person of [ada, ben])
    await expect.poll(() => others(person)).toEqual(EXPECTED_STATES_OF_OTHER_MEETING_MEMBERS.slice(1));
  await expect.poll(() => others(cal)).toEqual([]);
  await hangUp(ada);
  await press(ada, 'End Meeting for All');
  await ben.page.getByRole('dialog', { name: TEST_GROUP_NAME }).waitFor({ state: 'detached' });
  await ben.page.getByText(/\d joined/).waitFor({ state: 'detached' });
});
