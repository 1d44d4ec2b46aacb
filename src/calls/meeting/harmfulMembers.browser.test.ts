import { beforeAll, expect, onTestFinished, test } from 'vitest';
import { addTexts } from '../../foundation/texts/catalogs';
import type { MeetingSignal } from '../../protocol/controls/meetingSignal';
import { callTexts } from '../texts';
import { type Member, meetingPartners, TEAM } from './testing/meetingPartners';
import { meetingTexts } from './texts';

beforeAll(() => addTexts({ call: callTexts, meeting: meetingTexts }));

const ui = ({ store }: Member) => store.get().meetingUi;
const banner = ({ store }: Member) => store.get().activeBanners[TEAM];
const pause = (ms: number) => new Promise((done) => setTimeout(done, ms));

function start<const N extends string>(...names: N[]) {
  sessionStorage.clear();
  const people = meetingPartners(names);
  onTestFinished(() => {
    for (const name of names) people[name].vanish();
  });
  return people;
}

const say = (to: Member, by: Member, action: MeetingSignal['action'], more: Partial<MeetingSignal> = {}) =>
  to.meetings.takeSignal(
    {
      ...{ kind: 'group_meeting', action, meetingId: 'fake', groupId: TEAM, mode: 'audio', hostDid: by.did },
      ...{ senderDid: by.did, ts: Date.now(), ...more },
    },
    { senderDid: by.did, threadDid: TEAM, fromMe: false, relayedAt: Date.now() },
  );

test('a member who claims an earlier start takes over no meeting, and one whom the user has blocked leads them nowhere', async () => {
  const { ada, ben, eve } = start('ada', 'ben', 'eve');
  await ada.meetings.startMeeting(TEAM, 'audio');
  await expect.poll(() => banner(ben)).toBeTruthy();
  const { meetingId } = banner(ben)!;
  await ben.meetings.joinMeeting(banner(ben)!);
  await expect.poll(() => [ada, ben].map((one) => ui(one)?.participants.length)).toEqual([2, 2]);
  for (const one of [ada, ben]) say(one, eve, 'start', { ts: 1_000_000, participants: [eve.did, ada.did, ben.did] });
  await pause(200);
  for (const one of [ada, ben]) say(one, eve, 'end');
  await pause(200);
  expect([ada, ben].map((one) => ui(one)?.meetingId)).toEqual([meetingId, meetingId]);

  await ben.meetings.leaveMeeting();
  await expect.poll(() => ui(ada)?.participants.length).toBe(1);
  for (const { store } of [ada, ben]) store.set('blockedPeers', [{ did: eve.did, name: 'eve' }]);
  for (const one of [ada, ben]) say(one, eve, 'start', { meetingId: 'another', ts: Date.now() - 5_000 });
  await pause(200);
  expect([ui(ada)?.meetingId, banner(ben)?.meetingId]).toEqual([meetingId, meetingId]);
  // Their meeting may be that of the whole group.
  ada.meetings.endMeetingForEveryone();
  await expect.poll(() => banner(ben)).toBe(undefined);
  say(ben, eve, 'start', { meetingId: 'third' });
  expect(banner(ben)?.meetingId).toBe('third');
});

test('somebody who says without end that they join uses up no connections', async () => {
  const { ada, ben, eve } = start('ada', 'ben', 'eve');
  await ada.meetings.startMeeting(TEAM, 'audio');
  await expect.poll(() => banner(ben)).toBeTruthy();
  const { meetingId } = banner(ben)!;
  for (let i = 0; i < 100; i++) {
    say(ada, eve, 'join', { meetingId, hostDid: ada.did, ts: Date.now() + i });
    await pause(10);
  }
  await ben.meetings.joinMeeting(banner(ben)!);
  await expect.poll(() => ui(ben)?.participants[1]?.connectionState).toBe('connected');
  expect(ada.sent.filter(({ action }) => action === 'offer').length).toBeLessThan(10);
});
