/*
 * Puts several members of one group into the same test and checks that false, repeated or late
 * meeting signals from one of them leave the others' meetings alone. `start` creates the members,
 * `say` hands a made-up signal straight to one member's service, and `ui` and `banner` read from
 * that member's store what they would see. Signals and connections take time, so most expectations
 * poll, and whatever must hold before the next step is awaited first.
 */
import { beforeAll, expect, onTestFinished, test } from 'vitest';
import { addTexts } from '../../foundation/texts/catalogs';
import type { MeetingSignal } from '../../protocol/controls/meetingSignal';
import { callTexts } from '../texts';
import { type Member, meetingPartners, TEAM_GROUP_ID } from './testing/meetingPartners';
import { meetingTexts } from './texts';

beforeAll(() => addTexts({ call: callTexts, meeting: meetingTexts }));

const ui = ({ store }: Member) => store.get().meetingUi;
const banner = ({ store }: Member) => store.get().activeBanners[TEAM_GROUP_ID];
/**
 * For moments when nothing is expected to change, so that there is no state to poll for.
 */
const pause = (ms: number) => new Promise((done) => setTimeout(done, ms));

/**
 * The members vanish even when the test fails, so their connections and timers do not reach into
 * the next one. The `const` type parameter keeps the names literal, which lets the tests
 * destructure `ada` or `ben` with types.
 */
function start<const N extends string>(...names: N[]) {
  sessionStorage.clear();
  const people = meetingPartners(names);
  onTestFinished(() => {
    for (const name of names) people[name].vanish();
  });
  return people;
}

/**
 * `more` is spread last and so can replace the defaults, even `hostDid` and `ts`, but the arrival
 * always names `by` as the sender. Calls without a `meetingId` all speak of the one meeting
 * `fake`. A test that moves the world's clock must pass `relayedAt` itself, because the default is
 * the real time.
 */
const say = (
  to: Member,
  by: Member,
  action: MeetingSignal['action'],
  more: Partial<MeetingSignal> = {},
  relayedAt = Date.now(),
) =>
  to.meetings.takeSignal(
    {
      ...{ kind: 'group_meeting', action, meetingId: 'fake', groupId: TEAM_GROUP_ID, mode: 'audio', hostDid: by.did },
      ...{ senderDid: by.did, ts: Date.now(), ...more },
    },
    { senderDid: by.did, threadDid: TEAM_GROUP_ID, fromMe: false, relayedAt },
  );

// An hour is far beyond the ten seconds within which `hear` takes a start for a fresh one, and a
// millisecond is well within them.
test.each([
  ['an hour earlier', 3_600_000],
  ['one millisecond earlier', 1],
])(
  'a member cannot take over or end a running meeting by claiming that their own meeting began earlier: %s',
  async (_when, earlier) => {
    const { ada, ben, cal, eve } = start('ada', 'ben', 'cal', 'eve');
    await ada.meetings.startMeeting(TEAM_GROUP_ID, 'audio');
    const { meetingId, startedAt } = ui(ada)!;
    await expect.poll(() => banner(ben) && banner(cal)).toBeTruthy();
    // An end is sent twice, with the invented early time and with the present one, so that it
    // cannot fail merely because its time is old.
    const attack = (action: 'start' | 'end', id: string) => {
      for (const one of [ada, ben, cal]) say(one, eve, action, { meetingId: id, ts: startedAt - earlier });
      for (const one of [ada, ben, cal]) if (action === 'end') say(one, eve, action, { meetingId: id });
    };
    // Eve tries to take over the meeting while the host is alone in it, and again after the others have joined.
    attack('start', 'first');
    for (const one of [ben, cal]) await one.meetings.joinMeeting(banner(one)!);
    attack('end', 'first');
    attack('start', 'second');
    // Gives the members time to react to the second start before its end arrives.
    await pause(200);
    attack('end', 'second');
    const others = (one: Member) => [ada, ben, cal].filter((other) => other !== one).map(({ name }) => name);
    for (const one of [ada, ben, cal]) {
      // The first participant is the user, hence `slice(1)`. Sorting makes the order of joining
      // irrelevant: ben must read "ada connected", "cal connected".
      const connected = () =>
        ui(one)
          ?.participants.slice(1)
          .map(({ name, connectionState }) => `${name} ${connectionState}`)
          .sort();
      await expect.poll(connected).toEqual(others(one).map((name) => `${name} connected`));
      expect([ui(one)?.meetingId, banner(one)?.meetingId]).toEqual([meetingId, meetingId]);
    }
  },
);

test('a host who ends meetings again and again cannot remove members who have joined the meeting of another host', async () => {
  const { ada, ben, eve } = start('ada', 'ben', 'eve');
  await eve.meetings.startMeeting(TEAM_GROUP_ID, 'audio');
  await expect.poll(() => banner(ben)).toBeTruthy();
  await ada.meetings.startMeeting(TEAM_GROUP_ID, 'audio');
  await ben.meetings.joinMeeting(banner(ben)!);
  await expect.poll(() => ui(ada)?.participants.length).toBe(3);
  eve.meetings.endMeetingForEveryone();
  // The end puts ben out of eve's meeting, and his banner now names ada, so his next join leads to
  // her.
  await expect.poll(() => [ui(ben), banner(ben)?.hostDid]).toEqual([null, ada.did]);
  await eve.meetings.startMeeting(TEAM_GROUP_ID, 'audio');
  // Eve's new meeting is later than ada's and has nobody else in it, so eve is the one who moves,
  // and ada counts two.
  await expect.poll(() => ui(ada)?.participants.length).toBe(2);
  await ben.meetings.joinMeeting(banner(ben)!);
  await expect.poll(() => ui(ada)?.participants.length).toBe(3);
  eve.meetings.endMeetingForEveryone();
  // Eve is only a guest this time: her end takes her away, and three become two.
  await expect.poll(() => [ada, ben].map((one) => ui(one)?.participants.length)).toEqual([2, 2]);
});

test('a new meeting replaces one whose host closed the page, but not one whose host was only silent for a minute', async () => {
  const { ada, ben, cal, eve, world } = start('ada', 'ben', 'cal', 'eve');
  await ada.meetings.startMeeting(TEAM_GROUP_ID, 'audio');
  await expect.poll(() => banner(ben)?.hostDid).toBe(ada.did);
  // Each call wraps the clock it finds, so two calls add up to 122 seconds. One step is just
  // longer than the 60 seconds of `NEWS_MS`.
  const later = () => {
    const { now } = world;
    world.now = () => now() + 61_000;
  };
  later();
  // Both times come from the moved clock. By the real one the signal would already be 61 seconds
  // old on arrival.
  for (const one of [ada, ben]) say(one, eve, 'start', { ts: world.now() }, world.now());
  await expect.poll(() => banner(ben)).toMatchObject({ hostDid: ada.did, participantCount: 2 });
  for (const one of [ada, ben]) say(one, eve, 'start', { ts: world.now(), meetingId: 'another' }, world.now());
  expect(banner(ben)?.hostDid).toBe(ada.did);

  ada.vanish();
  later();
  await cal.meetings.startMeeting(TEAM_GROUP_ID, 'video');
  await expect.poll(() => banner(ben)).toMatchObject({ hostDid: cal.did, mode: 'video' });
  await expect.poll(() => ben.notes.at(-1)).toBe('Team: Video meeting by cal');
});

test('a meeting that a blocked member started is shown only until another member starts one', async () => {
  const { ada, ben, eve } = start('ada', 'ben', 'eve');
  ben.store.set('blockedPeers', [{ did: eve.did, name: 'eve' }]);
  say(ben, eve, 'start');
  expect(banner(ben)?.hostDid).toBe(eve.did);
  await ada.meetings.startMeeting(TEAM_GROUP_ID, 'audio');
  await expect.poll(() => banner(ben)?.hostDid).toBe(ada.did);
  // The claim of three participants must not outweigh ada's meeting, whose count stays at one.
  say(ben, eve, 'start', { meetingId: 'another', participants: [eve.did, ada.did, ben.did] });
  expect(banner(ben)).toMatchObject({ hostDid: ada.did, participantCount: 1 });
});

test('a member who sends "join" again and again does not use up the host’s connections', async () => {
  const { ada, ben, eve } = start('ada', 'ben', 'eve');
  await ada.meetings.startMeeting(TEAM_GROUP_ID, 'audio');
  await expect.poll(() => banner(ben)).toBeTruthy();
  const { meetingId } = banner(ben)!;
  // Each "join" carries a later `ts`, so none is a mere copy of the one before.
  for (let i = 0; i < 100; i++) {
    say(ada, eve, 'join', { meetingId, hostDid: ada.did, ts: Date.now() + i });
    await pause(10);
  }
  await ben.meetings.joinMeeting(banner(ben)!);
  await expect.poll(() => ui(ben)?.participants[1]?.connectionState).toBe('connected');
  // This counts the offers to ben as well, so a hundred joins may cause only a handful.
  expect(ada.sent.filter(({ action }) => action === 'offer').length).toBeLessThan(10);
});
