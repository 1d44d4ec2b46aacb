/*
 * Runs whole meetings between several members inside one browser page, with native peer
 * connections, and checks what each member's store then shows. The setup wraps the browser's
 * connection and capture functions, so that tests can count, break and inspect what the members
 * opened. Each test gets its members from `start` or `startAt`, which also reset these records,
 * acts through `meetings`, and polls the stores because signals and connections take time. Where a
 * check does not poll, the effect has to be there at once. The records and the session storage
 * belong to the page, so the tests must run one after another.
 */
import { beforeAll, expect, onTestFinished, test } from 'vitest';
import { deviceSettings } from '../../device/deviceSettings';
import { createStore } from '../../foundation/app';
import { addTexts } from '../../foundation/texts/catalogs';
import type { MeetingSignal } from '../../protocol/controls/meetingSignal';
import type { CallUiState } from '../callState';
import { callTexts } from '../texts';
import { createMeetingBanners } from './meetingBanners';
import { receiveBanners } from './shareBanners';
import { type Member, meetingPartners, OTHER_TEAM_GROUP_ID, TEAM_GROUP_ID } from './testing/meetingPartners';
import { meetingTexts } from './texts';

/** All media tracks and connections that this page has made. */
let tracks: MediaStreamTrack[] = [];
let connections: RTCPeerConnection[] = [];
/**
 * Counts the requests for microphone or camera. Screen captures are not counted.
 */
let captures = 0;

beforeAll(() => {
  addTexts({ call: callTexts, meeting: meetingTexts });
  deviceSettings.locale.set('en');
  // The native class is kept under its own name, because the global one is about to be replaced by
  // a class that extends it.
  const Native = RTCPeerConnection;
  globalThis.RTCPeerConnection = class extends Native {
    constructor(config?: RTCConfiguration) {
      super(config);
      connections.push(this);
    }
  };
  const { mediaDevices } = navigator;
  // Without `bind`, the browser would reject the call, because `getUserMedia` needs `mediaDevices`
  // as its `this`.
  const capture = mediaDevices.getUserMedia.bind(mediaDevices);
  mediaDevices.getUserMedia = async (wish) => {
    // Counted before the capture is awaited, so that a second request shows even while the first
    // one is pending.
    captures++;
    const stream = await capture(wish);
    tracks.push(...stream.getTracks());
    return stream;
  };
  // A canvas takes the place of the screen, because the browser's own dialog for choosing a screen
  // needs a person to answer it.
  mediaDevices.getDisplayMedia = async () => {
    const canvas = document.createElement('canvas');
    const paper = canvas.getContext('2d')!;
    // A canvas stream yields new frames only when something is painted. The steady repainting
    // gives members who join later a picture as well.
    const drawing = setInterval(() => paper.fillRect(0, 0, Math.random() * 300, 150), 100);
    const stream = canvas.captureStream(10);
    onTestFinished(() => clearInterval(drawing));
    tracks.push(...stream.getTracks());
    return stream;
  };
});

function start<const N extends string>(...names: N[]) {
  return startAt(names);
}

/**
 * `const N` keeps the names as literal types, so that `people.ada` is known to the type checker.
 * `distance` gives a number for each name and is passed on to `meetingPartners`.
 */
function startAt<const N extends string>(names: readonly N[], distance?: (name: string) => number) {
  tracks = [];
  connections = [];
  captures = 0;
  // The banners of running meetings are kept here. Those of the previous test would otherwise be
  // loaded into the new pages.
  sessionStorage.clear();
  const people = meetingPartners(names, distance);
  // This also runs after a failed test, so that its members do not go on sending signals during
  // the next one.
  onTestFinished(() => {
    for (const name of names) people[name].vanish();
  });
  return people;
}

const ui = ({ store }: Member) => store.get().meetingUi;
const banner = ({ store }: Member) => store.get().activeBanners[TEAM_GROUP_ID];
/** The participants that a member sees, with their connection state and kinds of tracks ("a" for audio, "v" for video). */
const seenBy = (member: Member) =>
  ui(member)?.participants.map(
    ({ name, connectionState, stream }) =>
      `${name} ${connectionState} ${stream
        ?.getTracks()
        .map(({ kind }) => kind[0])
        .sort()
        .join('')}`,
  );
/**
 * Ben gives "ben connected av" for the mode "av". A participant who has no stream yet ends in
 * "undefined" in `seenBy`, so they never match.
 */
const connected = (mode: 'a' | 'av', ...others: Member[]) => others.map(({ name }) => `${name} connected ${mode}`);
/**
 * Waits until a member sees exactly these participants, in any order. Others are expected with
 * "av" even in a voice meeting, while the member's own stream has only what they captured:
 * `sees(ada, 'a', ben)` waits for "ada connected a" and "ben connected av".
 */
const sees = (member: Member, own: 'a' | 'av', ...others: Member[]) =>
  expect
    .poll(() => seenBy(member)?.sort())
    .toEqual([`${member.name} connected ${own}`, ...connected('av', ...others)].sort());
/**
 * The banner must have arrived before this is called, so the tests poll for it first.
 */
const join = (member: Member) => member.meetings.joinMeeting(banner(member)!);

test('two members who join at the same moment see each other and the host, and a reloaded page returns as the same participant', async () => {
  const people = start('ada', 'ben', 'cal');
  const { ada, cal } = people;
  let { ben } = people;
  await ada.meetings.startMeeting(TEAM_GROUP_ID, 'video');
  await expect.poll(() => banner(ben) && banner(cal)).toMatchObject({ hostName: 'ada', participantCount: 1 });
  // A stranger has added Ben to the group. By joining the meeting, Ben accepts the group.
  const team = { did: TEAM_GROUP_ID, name: 'Team', avatarEmoji: '', isGroup: true, unconfirmed: true };
  ben.store.set('contacts', (all) => [...all, team]);
  // Neither waits for the other, so both may offer a connection to each other. `takesOfferFrom`
  // then decides which offer is accepted.
  await Promise.all([join(ben), join(cal)]);
  expect(ben.store.get().contacts.at(-1)?.unconfirmed).toBe(false);
  for (const one of [ada, ben, cal]) await sees(one, 'av', ...[ada, ben, cal].filter((other) => other !== one));
  // The host's repeated "start" signal lists the participants, which raises the number from 1 to
  // 3.
  await expect.poll(() => banner(cal)?.participantCount).toBe(3);

  ben = people.open('ben');
  // Read without polling: the banner has to come from the session storage when the page opens, not
  // from a later signal.
  expect(banner(ben)).toMatchObject({ meetingId: ui(ada)!.meetingId, startedAt: ui(ada)!.startedAt });
  await join(ben);
  // Ben's second "join" has a later time than his first, so it begins a new connection and
  // replaces his entry. The others still see three participants, not four.
  for (const one of [ada, ben, cal]) await sees(one, 'av', ...[ada, ben, cal].filter((other) => other !== one));

  // Cal's page closes, and has no time to send a "leave" signal.
  cal.vanish();
  await sees(ada, 'av', ben);
  ada.meetings.endMeetingForEveryone();
  // A member gives null only if they have neither a meeting nor a banner.
  await expect.poll(() => [ada, ben].map((one) => ui(one) ?? banner(one) ?? null)).toEqual([null, null]);
  // This covers the captures of every page in this test, including Ben's first one and Cal's
  // closed one. A live track would keep a microphone or camera in use.
  expect(tracks.filter(({ readyState }) => readyState === 'live')).toEqual([]);
});

test('members who start a meeting at the same moment end up in the same one, even with slow connections', async () => {
  const far = { ada: 200, ben: 0, cal: 90, dee: 10, eve: 0 };
  const people = startAt(['ada', 'ben', 'cal', 'dee', 'eve'], (name) => far[name as keyof typeof far]);
  const { ada, ben, cal, dee, eve } = people;
  const first = [ada, ben, cal, dee];
  // Each of the four starts a meeting with its own id. They connect because a "start" from another
  // member of the group is handled like a "join".
  await Promise.all(first.map(({ meetings }) => meetings.startMeeting(TEAM_GROUP_ID, 'audio')));
  for (const one of first) await sees(one, 'a', ...first.filter((other) => other !== one));
  await expect.poll(() => banner(eve)?.participantCount).toBe(4);
  // With no banner left, Eve starts a meeting like a member who has not heard of the running one.
  eve.store.set('activeBanners', {});
  await eve.meetings.startMeeting(TEAM_GROUP_ID, 'video');
  await sees(eve, 'av', ...first);
  await sees(ada, 'a', ben, cal, dee, eve);
  // Each participant keeps the mode of their own signal, so one meeting can mix voice and video.
  // The user comes first and Eve, who came last, is at the end.
  expect(ui(ada)?.participants.map(({ mode }) => mode)).toEqual(['audio', 'audio', 'audio', 'audio', 'video']);
  // Several members have started this meeting. When one of them ends the meeting, it goes on for the others who started it.
  ada.meetings.endMeetingForEveryone();
  // In the apps of the others, Ada is not the host of the meeting they are in, so her "end" only
  // removes her, as a "leave" would.
  await sees(eve, 'av', ben, cal, dee);
  // Ada is outside now, but still gets a banner for the meeting of the remaining four.
  await expect.poll(() => banner(ada)?.participantCount).toBe(4);
});

test('members are notified once of a new meeting, even if several members started it at the same moment', async () => {
  const people = start('ada', 'ben', 'cal', 'dee');
  const { ada, ben, cal, dee, world } = people;
  await Promise.all([ada, ben].map(({ meetings }) => meetings.startMeeting(TEAM_GROUP_ID, 'audio')));
  const said = expect.stringMatching(/^Team: Voice meeting by (ada|ben)$/);
  // Which of the two hosts is named depends on whose signal counts as the first. A second
  // notification that comes after this check would still fail the exact comparison of Dee's notes
  // below.
  await expect.poll(() => [cal.notes, dee.notes]).toEqual([[said], [said]]);
  await join(cal);
  await sees(cal, 'a', ada, ben);
  await expect.poll(() => banner(dee)?.participantCount).toBe(3);
  ada.meetings.endMeetingForEveryone();
  // Both have to end it: after Ada's "end" alone, the meeting would go on with Ben as a host.
  ben.meetings.endMeetingForEveryone();
  await expect.poll(() => banner(dee)).toBe(undefined);

  // A member who opens the app a minute after a meeting began gets no notification, but sees the meeting's banner.
  const { now } = world;
  await ben.meetings.startMeeting(TEAM_GROUP_ID, 'video');
  await expect.poll(() => dee.notes).toEqual([said, 'Team: Video meeting by ben']);
  dee.vanish();
  // Otherwise the new page would load the stored banner and would already know the meeting, so it
  // could not show how a first "start" signal is treated.
  sessionStorage.clear();
  // The earlier function is called through its own variable. Calling `world.now` in here would
  // recurse without end.
  world.now = () => now() + 60_000;
  const late = people.open('dee');
  // Cal's arrival makes Ben repeat his "start" signal, from which Dee's new page learns of the
  // meeting.
  await join(cal);
  await expect.poll(() => banner(late)?.participantCount).toBe(2);
  // That no notification appears cannot be polled for, so the test gives a late one time to show
  // up.
  await new Promise((done) => setTimeout(done, 1_100));
  expect([late.notes, dee.notes.length]).toEqual([[], 2]);
});

test('a member who waits in a meeting that its host has left is connected to a member who starts a new meeting', async () => {
  const { ada, ben, cal, world } = start('ada', 'ben', 'cal');
  await ada.meetings.startMeeting(TEAM_GROUP_ID, 'audio');
  await expect.poll(() => banner(ben)?.participantCount).toBe(1);
  ada.meetings.leaveMeeting();
  // After the host has left, the meeting's banner stays and shows that nobody is in the meeting.
  await expect.poll(() => [ada, ben].map((one) => banner(one)?.participantCount)).toEqual([0, 0]);
  await join(ben);
  ben.meetings.toggleMute();
  world.now = () => Date.now() + 10_000;
  cal.store.set('activeBanners', {});
  // Cal's meeting has another id than the one Ben waits in. Ben's app takes the "start" as a
  // "join" and connects without changing meetings.
  await cal.meetings.startMeeting(TEAM_GROUP_ID, 'video');
  await sees(ben, 'a', cal);
  await sees(cal, 'av', ben);
  // Ben is still in his own voice meeting and still muted, although Cal's meeting is a video
  // meeting.
  expect(ui(ben)).toMatchObject({ muted: true, mode: 'audio' });
});

test('if the host closes the page and starts the meeting again, the remaining participants are connected to the host again', async () => {
  const people = start('ada', 'ben', 'cal');
  const { ben, cal } = people;
  await people.ada.meetings.startMeeting(TEAM_GROUP_ID, 'audio');
  await expect.poll(() => banner(ben) && banner(cal)).toBeTruthy();
  await Promise.all([join(ben), join(cal)]);
  await sees(ben, 'a', people.ada, cal);
  people.ada.vanish();
  // This removes the stored banner too, so Ada's new page cannot return to the old meeting and has
  // to start another.
  sessionStorage.clear();
  const ada = people.open('ada');
  expect(banner(ada)).toBe(undefined);
  await ada.meetings.startMeeting(TEAM_GROUP_ID, 'audio');
  // Ben and Cal stay in the meeting with the former id. Ada's new "start" is later than her old
  // connection, so it replaces that connection instead of adding a second Ada.
  for (const one of [ada, ben, cal]) await sees(one, 'a', ...[ada, ben, cal].filter((other) => other !== one));
  // The ids differ, yet this ends the meeting for Ben and Cal: Ada is the host of the meeting they
  // joined, and her "end" is later than its start.
  ada.meetings.endMeetingForEveryone();
  await expect.poll(() => [ben, cal].map(ui)).toEqual([null, null]);
});

test('a host who closed the page during a meeting is no longer counted as a participant after opening the app again', async () => {
  const people = start('ada', 'ben');
  const { ben } = people;
  await people.ada.meetings.startMeeting(TEAM_GROUP_ID, 'audio');
  await expect.poll(() => banner(ben)?.participantCount).toBe(1);
  people.ada.vanish();
  // Ada does not join again. Taking the lead has to be enough to bring the number on Ben's banner
  // from 1 to 0.
  onTestFinished(people.open('ada').meetings.lead());
  await expect.poll(() => banner(ben)?.participantCount).toBe(0);
});

test('a member who closed the page and rejoined the meeting sends no late "leave" signal', async () => {
  const people = start('ada', 'ben', 'cal');
  const { ben, cal } = people;
  await people.ada.meetings.startMeeting(TEAM_GROUP_ID, 'audio');
  await expect.poll(() => banner(ben) && banner(cal)).toBeTruthy();
  people.ada.vanish();
  const ada = people.open('ada');
  // The order matters: Ada rejoins before her page takes the lead. `tellGroup` forgets a stored
  // "leave" signal when it is called with any action other than "leave".
  await join(ada);
  await join(ben);
  // Ada and Ben make two, so the others count Ada again before her page leads.
  await expect.poll(() => banner(cal)?.participantCount).toBe(2);
  onTestFinished(ada.meetings.lead());
  expect(ada.sent.map(({ action }) => action)).not.toContain('leave');
});

test('a participant who is removed from the group or blocked leaves the meeting immediately, and cannot return through another group', async () => {
  const { ada, ben, cal } = start('ada', 'ben', 'cal');
  await ada.meetings.startMeeting(TEAM_GROUP_ID, 'audio');
  await expect.poll(() => banner(cal)).toBeTruthy();
  await Promise.all([join(ben), join(cal)]);
  await sees(ada, 'a', ben, cal);
  await sees(ben, 'a', ada, cal);
  const { meetingId } = ui(ada)!;
  // Each app decides by its own copy of the group, so the change is made in all three stores.
  for (const { store } of [ada, ben, cal])
    store.set('groups', (all) =>
      all.map((group) =>
        group.id === TEAM_GROUP_ID ? { ...group, members: group.members.filter((did) => did !== cal.did) } : group,
      ),
    );
  // There is no polling here: Cal has to be out of the meeting, and without its banner, as soon as
  // the store has changed.
  expect([ui(cal), banner(cal)]).toEqual([null, undefined]);
  expect([seenBy(ada), seenBy(ben)?.length]).toEqual([['ada connected a', 'ben connected av'], 2]);

  const spoken = { senderDid: cal.did, fromMe: false, relayedAt: Date.now() };
  const signal = { kind: 'group_meeting', meetingId, mode: 'audio', hostDid: ada.did, senderDid: cal.did } as const;
  const offers = () => ada.sent.filter(({ action }) => action === 'offer').length;
  const count = offers();
  // Sends each signal through both groups' chats. If the chat and the named group differ, it is
  // dropped. If both are the other group, it still does not concern the running meeting, which
  // belongs to the first group.
  const say = (more: Partial<MeetingSignal>) => {
    for (const threadDid of [TEAM_GROUP_ID, OTHER_TEAM_GROUP_ID])
      ada.meetings.takeSignal(
        { ...signal, action: 'join', groupId: OTHER_TEAM_GROUP_ID, ts: Date.now(), ...more },
        { ...spoken, threadDid },
      );
  };
  say({});
  say({ groupId: TEAM_GROUP_ID });
  say({ action: 'end', hostDid: cal.did });
  // A wrongly accepted "join" would lead to an offer only after some asynchronous steps, so the
  // test waits before it counts.
  await new Promise((done) => setTimeout(done, 100));
  expect([offers(), ui(ada)?.participants.length]).toEqual([count, 2]);
  ben.store.set('blockedPeers', [{ did: ada.did, name: 'ada' }]);
  // Blocking takes effect at once, so Ben sees only himself, although the meeting itself goes on.
  expect(seenBy(ben)).toEqual(['ben connected a']);
  // A user who leaves the group also leaves its meeting.
  ben.store.set('groups', []);
  expect(ui(ben)).toBe(null);
});

test('a member cannot end another member’s meeting or pretend to be somebody else, and a sixth participant is refused', async () => {
  const { ada, ben, cal } = start('ada', 'ben', 'cal');
  // Ada does not have Cal as a contact, so the name she sees for him below comes from his signal.
  ada.store.set('contacts', (all) => all.filter(({ did }) => did !== cal.did));
  await ada.meetings.startMeeting(TEAM_GROUP_ID, 'audio');
  const { meetingId } = ui(ada)!;
  await expect.poll(() => banner(ben)).toBeTruthy();
  const say = (to: Member, action: MeetingSignal['action'], more: Partial<MeetingSignal> = {}) =>
    to.meetings.takeSignal(
      {
        kind: 'group_meeting',
        action,
        meetingId,
        groupId: TEAM_GROUP_ID,
        mode: 'audio',
        hostDid: cal.did,
        senderDid: cal.did,
        ts: Date.now(),
        ...more,
      },
      { senderDid: cal.did, threadDid: TEAM_GROUP_ID, fromMe: false, relayedAt: Date.now() },
    );
  // Cal's "end" signals count as his own, whatever host they name, so Ada's meeting stays. His
  // "start" for the same id is then ignored, because he has already ended it. The last two signals
  // name Ada as their sender, which does not match the member who delivered them.
  for (const one of [ada, ben]) {
    say(one, 'end');
    say(one, 'end', { hostDid: ada.did });
    say(one, 'start');
    say(one, 'start', { senderDid: ada.did, hostDid: ada.did });
    say(one, 'leave', { senderDid: ada.did });
  }
  expect([banner(ben)?.hostDid, banner(ada)?.hostDid, ui(ada)?.meetingId]).toEqual([ada.did, ada.did, meetingId]);

  // Kept so that Ben can join Ada's meeting further down, after his list has been emptied and
  // filled by Cal's signals.
  const { activeBanners } = ben.store.get();
  // A group shows the banner of one meeting until that meeting is over, even if another one starts. An "end" signal also counts if it
  // arrives before the "start" of its meeting.
  say(ben, 'start', { meetingId: 'another' });
  expect(banner(ben)?.meetingId).toBe(meetingId);
  ben.store.set('activeBanners', {});
  say(ben, 'start', { meetingId: 'another' });
  say(ben, 'end', { meetingId: 'late' });
  say(ben, 'start', { meetingId: 'late' });
  // Both meetings have the same host, so "late" would have replaced "another" if its early "end"
  // had not been remembered.
  expect(banner(ben)?.meetingId).toBe('another');
  ben.store.set('activeBanners', activeBanners);

  say(ada, 'join', { senderName: 'ben and whoever else is called something long' });
  // The shortened name is marked with "~", so Cal cannot pass for the contact Ben.
  await expect.poll(() => ui(ada)?.participants[1]?.name).toBe('~ben and whoever else is');

  // These three, together with Ada and Cal, fill the five places.
  const five = ['1', '2', '3'].map((name) => ({
    did: name,
    name,
    stream: null,
    connectionState: 'new' as const,
    mode: 'audio' as const,
  }));
  ada.store.set('meetingUi', (old) => old && { ...old, participants: [...old.participants, ...five] });
  await join(ben);
  await new Promise((done) => setTimeout(done, 100));
  // Ada's list stays at five and Ben gets no offer, so he sees only himself.
  expect([ui(ada)?.participants.length, ui(ben)?.participants.length]).toEqual([5, 1]);

  ada.meetings.leaveMeeting();
  ada.store.set('groups', (all) => all.map((group) => ({ ...group, members: ['1', '2', '3', '4', '5'] })));
  await ada.meetings.startMeeting(TEAM_GROUP_ID, 'audio');
  // With these five members in the group, none of them Ada, the meeting is refused before it
  // begins, and a toast gives the reason.
  expect([ui(ada), ada.toasts.at(-1)]).toEqual([null, 'Group meeting supports at most 5 participants simultaneously']);
});

test('a screen shared in a voice meeting is also seen by members who join later', async () => {
  const { ada, ben, cal } = start('ada', 'ben', 'cal');
  await Promise.all([
    ada.meetings.startMeeting(TEAM_GROUP_ID, 'audio'),
    ada.meetings.startMeeting(TEAM_GROUP_ID, 'audio'),
  ]);
  // Nobody else has joined yet, so this counts only Ada's two starts. The second one must not open
  // the microphone again.
  expect(captures).toBe(1);
  await expect.poll(() => banner(ben)).toBeTruthy();
  await join(ben);
  await sees(ada, 'a', ben);
  // The second call comes before the first has marked the screen as shared. It must therefore not
  // be taken as a wish to stop sharing.
  await Promise.all([ben.meetings.toggleScreenShare(), ben.meetings.toggleScreenShare()]);
  await expect.poll(() => ui(ada)?.screenSharingDid).toBe(ben.did);
  await join(cal);
  await sees(cal, 'a', ada, ben);
  // Cal was not there for the signal to the group. He gets it from Ben along with the description
  // of their connection.
  await expect.poll(() => ui(cal)?.screenSharingDid).toBe(ben.did);
  for (const one of [ada, cal]) {
    // A track can exist without delivering a picture. The width of the video stays 0 until the
    // browser knows the size of the picture it receives. Muted videos may play without a click by
    // the user.
    const video = document.createElement('video');
    video.muted = true;
    video.srcObject = ui(one)!.participants.find(({ did }) => did === ben.did)!.stream;
    void video.play();
    await expect.poll(() => video.videoWidth).toBeGreaterThan(0);
  }
  ben.meetings.toggleMute();
  // Muting switches off the sound only. The video track, which carries the shared screen, stays
  // enabled.
  expect(
    ui(ben)
      ?.localStream?.getTracks()
      .map(({ kind, enabled }) => [kind, enabled]),
  ).toEqual([
    ['audio', false],
    ['video', true],
  ]);
  // If two members share their screens, the screen that was shared last is shown. When its sharing ends, the other screen is shown again.
  await ada.meetings.toggleScreenShare();
  await expect.poll(() => [ben, cal].map((one) => ui(one)?.screenSharingDid)).toEqual([ada.did, ada.did]);
  await ada.meetings.toggleScreenShare();
  await expect.poll(() => [ada, cal].map((one) => ui(one)?.screenSharingDid)).toEqual([ben.did, ben.did]);
  await ben.meetings.toggleScreenShare();
  await expect.poll(() => [ada, cal].map((one) => ui(one)?.screenSharingDid)).toEqual([null, null]);
});

test('a failed connection between two participants is replaced by a new one', async () => {
  const { ada, ben } = start('ada', 'ben');
  await ada.meetings.startMeeting(TEAM_GROUP_ID, 'audio');
  await expect.poll(() => banner(ben)).toBeTruthy();
  await join(ben);
  await sees(ada, 'a', ben);
  await sees(ben, 'a', ada);
  // A copy, because the replacement connections are added to `connections` later.
  const broken = [...connections];
  for (const pc of broken) {
    // The state is normally read through a getter of the class. A property on the object itself
    // hides it, so the app sees a failure that the browser did not report. Changing it fires no
    // event, so the event is sent by hand.
    Object.defineProperty(pc, 'connectionState', { value: 'failed' });
    pc.dispatchEvent(new Event('connectionstatechange'));
  }
  // Checked without polling, before the replacement has changed the state again.
  expect(seenBy(ada)).toContain('ben failed av');
  await sees(ada, 'a', ben);
  await sees(ben, 'a', ada);
  // There was one connection object on each side. Both have to be closed, not merely dropped from
  // the list of participants.
  expect(broken.map(({ signalingState }) => signalingState)).toEqual(['closed', 'closed']);
});

test('if a call and a meeting run at the same time, the user is only heard in the one that started last', async () => {
  const { ada } = start('ada', 'ben');
  // Only the stream and the mute state are given, which is why the type has to be forced.
  const call = (stream: MediaStream) => ({ localStream: stream, muted: false }) as unknown as CallUiState;
  ada.store.set('callUi', call(await navigator.mediaDevices.getUserMedia({ audio: true })));
  await ada.meetings.startMeeting(TEAM_GROUP_ID, 'audio');
  expect([ada.store.get().callUi?.muted, ui(ada)?.muted]).toEqual([true, false]);
  ada.store.set('callUi', null);
  // The state was set to null before, so this counts as a new call that began after the meeting.
  // Now the meeting is muted instead of the call.
  ada.store.set('callUi', call(await navigator.mediaDevices.getUserMedia({ audio: true })));
  expect([ada.store.get().callUi?.muted, ui(ada)?.muted]).toEqual([false, true]);
  // The track itself has to be disabled. The `muted` flag alone would only change what the screen
  // shows.
  expect(ui(ada)?.localStream?.getAudioTracks()[0]?.enabled).toBe(false);
});

test('the other tabs get the running meetings from the leading tab, also a tab that opens later', async () => {
  const { ada, ben } = start('ada', 'ben');
  // This store stands for a second tab of Ben's that does not lead. It is connected to no signals,
  // so a banner can reach it only from the leading tab.
  const another = createStore({ ...ben.store.get(), isCryptoLeader: false });
  const ends = [ben.meetings.lead(), receiveBanners(another, createMeetingBanners(another))];
  await ada.meetings.startMeeting(TEAM_GROUP_ID, 'audio');
  await expect
    .poll(() => another.get().activeBanners[TEAM_GROUP_ID])
    .toMatchObject({ hostDid: ada.did, participantCount: 1 });
  // This tab opens after the meeting was announced and starts with an empty list, so it has to be
  // given the present banners.
  const later = createStore({ ...another.get(), activeBanners: {} });
  ends.push(receiveBanners(later, createMeetingBanners(later)));
  await expect.poll(() => later.get().activeBanners).toEqual(ben.store.get().activeBanners);
  ada.meetings.endMeetingForEveryone();
  // Removals are passed on as well, because each update replaces the whole list of a receiving
  // tab.
  await expect.poll(() => [another, later].map((store) => store.get().activeBanners)).toEqual([{}, {}]);
  for (const end of ends) end();
});
