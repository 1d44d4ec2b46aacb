/*
 * Drives whole calls between partners who live in one browser page, and checks what each has on
 * the screen, which signals went out and which rows remain in the chats. Every test begins with
 * start(), which resets the shared lists of connections and tracks and makes new partners; because
 * these lists belong to the module, the tests cannot run side by side. Many tests hold one step
 * back with a gate, act while it is held, and then open it, so that a hang-up or a second call
 * falls at an exact moment. Results that arrive later are polled, while things that must not
 * happen are checked after a short wait.
 */
import { beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { deviceSettings } from '../device/deviceSettings';
import type { Services } from '../foundation/app';
import { addTexts } from '../foundation/texts/catalogs';
import type { CallSignal } from '../protocol/controls/callSignal';
import { createCallMessages, LAST_CALL_MESSAGE_KEY } from './callMessages';
import { calls } from './index';
import { callPartners, type Partner } from './testing/callPartners';
import { iceNamesOf, watchConnections } from './testing/watchConnections';
import { callTexts } from './texts';

/** All connections and tracks that this page made. After a call, the tests check that all of them are closed. */
let connections: RTCPeerConnection[];
let tracks: MediaStreamTrack[] = [];
/** No microphone opens until this promise resolves. */
let microphone: Promise<void> = Promise.resolve();

beforeAll(() => {
  addTexts({ call: callTexts });
  deviceSettings.locale.set('en');
  connections = watchConnections();
  const { mediaDevices } = navigator;
  // Taken before the method is replaced below, or the replacement would call itself. It is bound
  // because browsers refuse this method without its own object.
  const capture = mediaDevices.getUserMedia.bind(mediaDevices);
  mediaDevices.getUserMedia = async (wish) => {
    // The variable is read when a capture is requested, so a test has to set its gate before that
    // moment. Until the gate opens, no track is made or listed.
    await microphone;
    const stream = await capture(wish);
    tracks.push(...stream.getTracks());
    return stream;
  };
  // Stands in for the browser's screen picker, which a test could not operate. The moving picture
  // comes from an empty canvas instead.
  mediaDevices.getDisplayMedia = async () => {
    const canvas = document.createElement('canvas');
    // Some browsers refuse to capture a canvas that has no drawing context yet.
    canvas.getContext('2d');
    const stream = canvas.captureStream(5);
    tracks.push(...stream.getTracks());
    return stream;
  };
});

function start() {
  // Emptied in place, because watchConnections handed out this array once and later connections
  // appear in it. The tracks may get a new array, since the capture functions look up the variable
  // each time.
  connections.length = 0;
  tracks = [];
  microphone = Promise.resolve();
  const people = callPartners(['ada', 'ben', 'cal']);
  // Also runs after a failed test, so that a call left open cannot disturb the next one.
  onTestFinished(async () => {
    await Promise.all([people.ada, people.ben, people.cal].map(({ calls }) => calls.leave()));
  });
  return people;
}

/** Returns a promise and the function that resolves it. */
function gate(): [Promise<void>, () => void] {
  // The promise runs its callback at once, so the real resolver has replaced this empty function
  // before gate returns.
  let open = () => {};
  const wait = new Promise<void>((done) => {
    open = done;
  });
  return [wait, open];
}

const ui = ({ store }: Partner) => store.get().callUi;
/**
 * Without a call the state is null and the phase reads as undefined, so waiting for undefined
 * means waiting for the end of the call. The short interval helps to catch phases that pass
 * quickly.
 */
const reaches = (partner: Partner, phase: string | undefined) =>
  expect.poll(() => ui(partner)?.phase, { interval: 10 }).toBe(phase);
/**
 * Candidates are left out because their number and timing differ from run to run, which would make
 * exact comparisons fail.
 */
const actions = ({ sent }: Partner) => sent.map(({ action }) => action).filter((action) => action !== 'ice');
/**
 * Tracks are told apart by readyState, which connections lack. The pattern finds "live" tracks and
 * connections that are "stable" or in a "have-…-offer" state, so what passes is "ended" and
 * "closed". An empty list passes too.
 */
const areOver = () =>
  expect
    .poll(() => [...tracks, ...connections].map((one) => ('readyState' in one ? one.readyState : one.signalingState)))
    .not.toContainEqual(expect.stringMatching(/live|stable|have/));

/**
 * The callee can accept only once the invitation has arrived, hence the wait for "incoming" in
 * between. Both sides are awaited at the end, because they do not become connected at the same
 * instant.
 */
async function connected(caller: Partner, callee: Partner, mode: 'audio' | 'video' = 'video') {
  void caller.calls.startOutgoing(callee.did, mode);
  await reaches(callee, 'incoming');
  void callee.calls.acceptIncoming();
  await reaches(caller, 'connected');
  await reaches(callee, 'connected');
}

test('two people in a video call see the same verification code, and all connections and tracks are closed when the call ends', async () => {
  const { ada, ben } = start();
  await connected(ada, ben);
  // The kinds are sorted because the order in which the remote tracks arrive does not matter here.
  for (const one of [ada, ben]) {
    await expect
      .poll(() =>
        ui(one)
          ?.remoteStream?.getTracks()
          .map(({ kind }) => kind)
          .sort(),
      )
      .toEqual(['audio', 'video']);
    await expect.poll(() => ui(one)?.securityMetrics?.shortVerificationCode).toMatch(/^\d{3} \d{3}$/);
  }
  expect(ui(ada)?.securityMetrics?.shortVerificationCode).toBe(ui(ben)?.securityMetrics?.shortVerificationCode);
  ben.calls.hangup();
  await reaches(ada, undefined);
  await areOver();
  // The pattern allows one digit after "00:0", so the call has to be logged with less than ten
  // seconds, and exactly one row may exist in each chat.
  for (const [one, other] of [
    [ada, ben],
    [ben, ada],
  ] as const)
    expect(one.rows(other.did)).toEqual([expect.stringMatching(/^Video call ended · 00:0\d$/)]);
});

test('a voice message that is playing pauses when a call starts', async () => {
  const { ada, ben } = start();
  // With one byte per sample, 160,000 bytes at 8,000 samples per second last 20 seconds. The sound
  // therefore cannot run out before the call rings.
  const [rate, size] = [8_000, 160_000];
  // Turns a number into four characters, lowest byte first on the usual processors: 16 becomes the
  // bytes 16, 0, 0, 0.
  const int = (value: number) => String.fromCharCode(...new Uint8Array(new Int32Array([value]).buffer));
  // Two of these numbers hold two 16-bit fields of the WAV header: 0x10001 is format 1 with one
  // channel, 0x80001 is one byte per frame with 8 bits per sample. The byte rate equals the sample
  // rate for that reason.
  const about = [16, 0x10001, rate, rate, 0x80001].map(int).join('');
  // The first length counts what follows it: 4 bytes for "WAVE", 24 for the format block and 8 for
  // the head of the data, which makes 36, plus the samples. Samples of 8 bits are unsigned, so
  // silence is 0x80 and not 0.
  const silence = `RIFF${int(36 + size)}WAVEfmt ${about}data${int(size)}${'\x80'.repeat(size)}`;
  const note = new Audio(`data:audio/wav;base64,${btoa(silence)}`);
  document.body.append(note);
  // Click first, because browsers play no sound before the user has clicked.
  await userEvent.click(document.body);
  await note.play();
  void ada.calls.startOutgoing(ben.did, 'audio');
  await reaches(ben, 'incoming');
  // A sound that has reached its end is paused as well, so the second value proves that the call
  // stopped it.
  expect([note.paused, note.ended]).toEqual([true, false]);
  note.remove();
});

test('a third person who calls gets a busy signal and cannot disturb the running call', async () => {
  const { ada, ben, cal } = start();
  await connected(ada, ben, 'audio');
  await cal.calls.startOutgoing(ada.did, 'audio');
  await expect.poll(() => cal.rows(ada.did)).toEqual(['Busy — could not connect Voice call']);
  const { callId } = ui(ada)!;
  // Cal uses the correct id of the running call, so the id alone must not be enough: the sender
  // has to be the other person in that call.
  for (const action of ['answer', 'ice', 'hangup', 'cancel', 'busy', 'renegotiate'] as const)
    ada.calls.takeSignal(
      { kind: 'call', action, callId, sdp: 'v=0', candidate: {}, renegotiateType: 'offer' },
      { senderDid: cal.did, fromMe: false },
    );
  // Ben is the other person in this call, but a second answer from him must not disturb it.
  ada.calls.takeSignal({ kind: 'call', action: 'answer', callId, sdp: 'x' }, { senderDid: ben.did, fromMe: false });
  // An effect that must not happen cannot be polled for, so the signals get a fixed time in which
  // they could do harm.
  await new Promise((done) => setTimeout(done, 100));
  expect([ui(ada)?.phase, ui(ben)?.phase]).toEqual(['connected', 'connected']);
  expect(ada.rows(cal.did)).toEqual([]);
});

test('a declined call and an unanswered call each leave one message in both chats', async () => {
  const { ada, ben } = start();
  void ada.calls.startOutgoing(ben.did, 'audio');
  await reaches(ben, 'incoming');
  ben.calls.rejectIncoming();
  await expect.poll(() => ada.rows(ben.did)).toEqual(['Voice call declined']);
  expect(ben.rows(ada.did)).toEqual(['Declined Voice call']);

  // Only the two timeout functions are replaced. The clock and the intervals stay real.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  await ada.calls.startOutgoing(ben.did, 'audio');
  // Runs what is already due, so that the invitation can get to Ben although timeouts no longer
  // pass by themselves.
  await vi.advanceTimersByTimeAsync(0);
  await reaches(ben, 'incoming');
  // Just past the 45 seconds after which an unanswered call is given up.
  await vi.advanceTimersByTimeAsync(45_100);
  expect([ui(ada), ui(ben)]).toEqual([null, null]);
  // One row from the declined call and one from the unanswered call. A third would mean that an
  // end was logged twice.
  expect([ada.rows(ben.did).length, ben.rows(ada.did).length]).toEqual([2, 2]);
});

test('no microphone opens if the user hangs up before the accepted call is connected', async () => {
  const { ada, ben } = start();
  void ada.calls.startOutgoing(ben.did, 'video');
  await reaches(ben, 'incoming');
  // The list is shared by both partners and already holds the caller's tracks, so the test
  // compares with this count and not with zero.
  const ownTracks = tracks.length;
  const [held, letGo] = gate();
  ben.ice.wait = held;
  const accepting = ben.calls.acceptIncoming();
  // Hangs up while the acceptance is still held at the gate. When it continues, it has to notice
  // that its call is gone.
  ben.calls.hangup();
  letGo();
  await accepting;
  await reaches(ada, undefined);
  expect(actions(ben)).not.toContain('answer');
  expect([ada.rows(ben.did).length, ben.rows(ada.did).length, ben.toasts]).toEqual([1, 1, []]);
  expect(tracks).toHaveLength(ownTracks);
  await areOver();
});

test('a call that is cancelled before the microphone is open never reaches the other person', async () => {
  const { ada, ben } = start();
  const [held, letGo] = gate();
  microphone = held;
  const calling = ada.calls.startOutgoing(ben.did, 'video');
  // Checked without any wait in between: the call shows on the screen before the microphone has
  // opened, and the hang-up below clears it just as directly.
  expect(ui(ada)?.phase).toBe('outgoing');
  ada.calls.hangup();
  expect(ui(ada)).toBeNull();
  letGo();
  await calling;
  // The microphone opens after the hang-up. Nothing may be sent, logged or shown because of it,
  // and the ended call must not come back to the screen.
  expect([actions(ada), ada.rows(ben.did), ada.toasts, ui(ada)]).toEqual([[], [], [], null]);
  await areOver();
});

test('if the caller signs out while the invitation is being sent, the other phone stops ringing', async () => {
  const { ada, ben } = start();
  const [wait, open] = gate();
  ada.way.wait = wait;
  void ada.calls.startOutgoing(ben.did, 'audio');
  // A local stream shows that the capture is done and the call has moved on towards its
  // invitation, which the gate holds back.
  await expect.poll(() => ui(ada)?.localStream).toBeTruthy();
  // Signing out begins before the gate opens and is awaited after it. Awaiting it first could
  // block the test if it waits for the held invitation.
  const left = ada.calls.leave();
  open();
  await left;
  // The other phone must stop ringing because it is told to, and not only after 45 seconds without an answer.
  await expect.poll(() => ben.rows(ada.did), { timeout: 15_000 }).toHaveLength(1);
  expect(ui(ben)).toBe(null);
});

test('a user who mutes before the microphone is open stays muted, and a camera that is switched off during screen sharing stays off when the sharing ends', async () => {
  const { ada, ben } = start();
  void ada.calls.startOutgoing(ben.did, 'video');
  await reaches(ben, 'incoming');
  const [held, letGo] = gate();
  microphone = held;
  void ben.calls.acceptIncoming();
  // Ben has accepted but has no track yet, so muting can change only the state. The track checked
  // below must then start out disabled.
  await reaches(ben, 'connecting');
  ben.calls.toggleMute();
  letGo();
  await reaches(ben, 'connected');
  const [voice] = ui(ben)!.localStream!.getAudioTracks();
  expect(voice?.enabled).toBe(false);
  ben.calls.toggleMute();
  expect(voice?.enabled).toBe(true);

  const [camera] = ui(ben)!.localStream!.getVideoTracks();
  await ben.calls.toggleScreenShare();
  const [screen] = ui(ben)!.localStream!.getVideoTracks();
  expect(screen).not.toBe(camera);
  ben.calls.toggleCam();
  // The camera track is no longer in the local stream, yet the switch has to act on it and leave
  // the shared screen enabled.
  expect([camera?.enabled, screen?.enabled]).toEqual([false, true]);
  await ben.calls.toggleScreenShare();
  // The same track object returns, so the camera was not opened a second time, and it is still
  // disabled from before.
  expect(ui(ben)!.localStream!.getVideoTracks()).toEqual([camera]);
  expect([camera?.enabled, screen?.readyState]).toEqual([false, 'ended']);
  ben.calls.toggleCam();
  expect(camera?.enabled).toBe(true);
});

test('if both sides restart the connection at the same time, they agree on one new connection', async () => {
  const { ada, ben } = start();
  await connected(ada, ben);
  // Both partners live in this page, so the list holds the two ends of the same call.
  const [one, other] = connections as [RTCPeerConnection, RTCPeerConnection];
  // Keeps the first name of each pair, the connection's own. The second is compared further down
  // with the own name of the opposite end.
  const own = () => iceNamesOf([one, other]).map(([name]) => name);
  const before = own();
  // A restart must not touch the time at which the call began, or its shown duration would start
  // again.
  const since = [ada, ben].map((partner) => ui(partner)?.connectedAt);
  ada.calls.triggerNetworkHandover();
  // Follows without a wait, so that the two offers can cross. connectCall lets the callee withdraw
  // its offer in that case.
  ben.calls.triggerNetworkHandover();
  await expect.poll(() => own().filter((name) => before.includes(name))).toEqual([]);
  await expect.poll(() => [one.signalingState, other.signalingState]).toEqual(['stable', 'stable']);
  // With the connections swapped, the names each end holds for its partner must equal the
  // partner's own. This proves that both settled on the same restart.
  expect(iceNamesOf([other, one]).map(([, name]) => name)).toEqual(own());
  await expect.poll(() => [one.connectionState, other.connectionState]).toEqual(['connected', 'connected']);
  expect([ada, ben].map((partner) => ui(partner)?.connectedAt)).toEqual(since);
});

test('a call shows "reconnecting" while its connection is broken', async () => {
  const { ada, ben } = start();
  await connected(ada, ben, 'audio');
  const [pc] = connections as [RTCPeerConnection];
  // Hides the browser's own value behind a property and sends the event by hand, because the real
  // connection stays intact. The property is configurable so that the second call can define it
  // again.
  const become = (state: RTCPeerConnectionState) => {
    Object.defineProperty(pc, 'connectionState', { configurable: true, value: state });
    pc.dispatchEvent(new Event('connectionstatechange'));
  };
  become('disconnected');
  await expect.poll(() => actions(ben)).toContain('renegotiate');
  await expect.poll(() => pc.signalingState).toBe('stable');
  // Agreeing on a new connection does not clear the note. It goes when the connection reports that
  // it is connected.
  expect(ui(ada)?.note).toBe('Network unstable, reconnecting…');
  become('connected');
  expect(ui(ada)?.note).toBeUndefined();
});

test('if the other person goes offline without hanging up, the call ends and their next call rings', async () => {
  const { world, ada, ben } = start();
  await connected(ada, ben, 'audio');
  // The hang-up signal cannot get through now, so Ben's call has to end through the connection
  // between the two.
  world.isOnline = false;
  ada.calls.hangup();
  await reaches(ben, undefined);
  expect(ben.rows(ada.did)).toEqual([expect.stringMatching(/^Voice call ended/)]);

  world.isOnline = true;
  await connected(ada, ben, 'audio');
  const again = { kind: 'call', action: 'invite', callId: 'again', mode: 'audio', sdp: 'v=0', ts: Date.now() } as const;
  // The caller of the running call sends an invitation with a new id. That means the old call is
  // over for her, so it is logged and replaced, and she gets no busy signal.
  ben.calls.takeSignal(again, { senderDid: ada.did, fromMe: false });
  expect(ui(ben)).toMatchObject({ phase: 'incoming', callId: 'again' });
  expect([actions(ben).includes('busy'), ben.rows(ada.did).length]).toEqual([false, 2]);
});

test('two people who call each other at the same moment end up in one call', async () => {
  const { ada, ben } = start();
  await Promise.all([ada.calls.startOutgoing(ben.did, 'audio'), ben.calls.startOutgoing(ada.did, 'audio')]);
  // Either side may win, so the phases are sorted and the callee is looked up afterwards.
  await expect.poll(() => [ui(ada)?.phase, ui(ben)?.phase].sort()).toEqual(['incoming', 'outgoing']);
  const callee = ui(ada)?.phase === 'incoming' ? ada : ben;
  await callee.calls.acceptIncoming();
  await reaches(ada, 'connected');
  await reaches(ben, 'connected');
  expect(ui(ada)?.callId).toBe(ui(ben)?.callId);
  // The call that gave way leaves no row, since the two people did reach each other.
  expect([...ada.rows(ben.did), ...ben.rows(ada.did)]).toEqual([]);
});

test('an incoming call replaces the user’s own call that is still being prepared', async () => {
  const { ada, ben, cal } = start();
  const [held, letGo] = gate();
  ada.ice.wait = held;
  const placing = ada.calls.startOutgoing(ben.did, 'audio');
  await cal.calls.startOutgoing(ada.did, 'audio');
  await reaches(ada, 'incoming');
  // Ada's own call continues only now, when Cal's is already on the screen. It must send nothing,
  // log nothing and leave the state of his call alone.
  letGo();
  await placing;
  expect([ui(ada)?.peerDid, ui(ada)?.phase, actions(ada), ada.rows(ben.did)]).toEqual([cal.did, 'incoming', [], []]);
});

test('if the user declines an incoming call while their own call is being prepared, their own call does not start either', async () => {
  const { ada, ben, cal } = start();
  const [held, letGo] = gate();
  ada.ice.wait = held;
  const placing = ada.calls.startOutgoing(ben.did, 'audio');
  await cal.calls.startOutgoing(ada.did, 'audio');
  await reaches(ada, 'incoming');
  // Unlike in the test before, no call is on the screen when the held one continues. It therefore
  // cannot rely on finding another call there, and must know that it was itself given up.
  ada.calls.rejectIncoming();
  letGo();
  await placing;
  expect([ui(ada), actions(ada), ada.rows(ben.did)]).toEqual([null, ['reject'], []]);
  await areOver();
});

test('accepting a call on the phone’s notification only answers the caller that the notification names', async () => {
  const { ada, ben, cal } = start();
  const accept = { action: 'com.halvex.app.a.ACTION_ACCEPT_CALL', callerDid: cal.did };
  // The answer comes before any invitation, so it has to be remembered for the caller it names.
  ada.calls.takeNotificationAction(accept);
  const old = {
    kind: 'call',
    action: 'invite',
    callId: 'old',
    mode: 'audio',
    sdp: 'v=0',
    ts: Date.now() - 180_000,
  } as const;
  // An invitation from somebody else, three minutes old, must neither ring nor use up the
  // remembered answer.
  ada.calls.takeSignal(old, { senderDid: ben.did, fromMe: false });
  expect(ada.rows(ben.did)).toEqual(['Missed Voice call (invite expired)']);
  await cal.calls.startOutgoing(ada.did, 'audio');
  // Nobody calls acceptIncoming here: the remembered answer alone accepts Cal's call.
  await reaches(ada, 'connected');
  ada.calls.hangup();

  // Each time the app opens, the phone reports again what the user last did on a notification. This must not accept another call.
  ada.calls.takeNotificationAction(accept);
  await reaches(cal, undefined);
  await cal.calls.startOutgoing(ada.did, 'audio');
  await reaches(ada, 'incoming');
  ada.calls.takeNotificationAction({ ...accept, callerDid: ben.did });
  expect(ui(ada)?.phase).toBe('incoming');
});

test('calls of strangers do not ring, an invalid offer closes the microphone, and a user who calls somebody while offline is told immediately that they are not connected', async () => {
  const { world, ada, ben, cal } = start();
  ada.store.set('contacts', (all) => all.filter(({ did }) => did !== cal.did));
  await cal.calls.startOutgoing(ada.did, 'audio');
  // Gives the stranger's invitation time to arrive, since silence cannot be polled for.
  await new Promise((done) => setTimeout(done, 50));
  expect([ui(ada), ada.sent, ada.rows(cal.did)]).toEqual([null, [], []]);
  cal.calls.hangup();

  // The text "x" is no session description, so the browser rejects it when Ada accepts. She then
  // logs the error, and Ben is sent a reject.
  const broken = { kind: 'call', action: 'invite', callId: 'b', mode: 'audio', sdp: 'x', ts: Date.now() } as const;
  ada.calls.takeSignal(broken, { senderDid: ben.did, fromMe: false });
  await ada.calls.acceptIncoming();
  expect(ada.rows(ben.did)).toEqual([expect.stringMatching(/^Could not answer: \[sdp\] /)]);
  expect([ui(ada), actions(ada)]).toEqual([null, ['reject']]);
  await areOver();

  world.isOnline = false;
  await ben.calls.startOutgoing(ada.did, 'audio');
  expect(ui(ben)).toBeNull();
  expect(ben.rows(ada.did)).toEqual(['Not connected']);
});

test('the user cannot call a person who has not yet answered their first message, and is told why', async () => {
  const { ada, ben } = start();
  ada.store.set('contacts', (all) => all.map((one) => (one.did === ben.did ? { ...one, unanswered: true } : one)));
  await ada.calls.startOutgoing(ben.did, 'audio');
  // The empty list of tracks shows that the call is refused before the microphone is opened.
  expect([ui(ada), tracks, ada.toasts]).toEqual([null, [], ['You can call ben once they have answered you']]);
});

test('a browser without WebRTC has no call button, and incoming calls do not ring', () => {
  const { ada, ben } = start();
  // The button depends on whether the property exists at all, so the test uses "in" and does not
  // look at its value.
  const canCall = () => 'startCall' in calls.thread({ store: ben.store, services: { calls: ben.calls } as Services });
  expect(canCall()).toBe(true);
  const Native = RTCPeerConnection;
  vi.stubGlobal('RTCPeerConnection', undefined);
  onTestFinished(() => void vi.stubGlobal('RTCPeerConnection', Native));
  expect(canCall()).toBe(false);
  const invite: CallSignal = { kind: 'call', action: 'invite', callId: 'a', mode: 'audio', sdp: 'v=0', ts: Date.now() };
  ben.calls.takeSignal(invite, { senderDid: ada.did, fromMe: false });
  expect([ui(ben), ben.rows(ada.did)]).toEqual([null, ['Missed Voice call']]);
});

test('another tab shows the message about a call if the tab of the call closed before saving it', () => {
  const { ada, ben, cal } = start();
  // The test plays the part of the saver: running one of these callbacks means that the
  // conversation has been saved.
  const saved: (() => void)[] = [];
  let lastId = 0;
  const rowsIn = ({ store }: Partner) =>
    createCallMessages({
      store,
      services: { stateSaver: { onSaved: (then) => void saved.push(then) } },
      nextMessageId: () => ++lastId,
    });
  // The three partners act as three tabs: each has its own store, but they share the page's
  // localStorage.
  const [tab, another, third] = [ada, ben, cal].map(rowsIn);
  tab!.log(ada.did, { reason: 'ended', mode: 'audio' });
  // Throws the callback away, as if the tab had closed before saving, so the stored copy of the
  // message remains.
  saved.pop();
  another!.showLastCallMessage();
  tab!.log(ada.did, { reason: 'busy', mode: 'audio' });
  // The message about the second call has replaced the stored copy of the first one. So when the conversation with the first message is
  // saved, the copy must stay.
  saved.shift()!();
  third!.showLastCallMessage();
  // The check "usy" fits the word with a capital or a small letter. Each tab shows just the
  // message that was stored when it looked.
  expect([ben, cal].map((one) => one.rows(ada.did))).toEqual([['Voice call ended'], [expect.stringContaining('usy')]]);
  for (const then of saved) then();
  // Once the second message is saved too, its copy is removed and cannot be shown again.
  expect(localStorage.getItem(LAST_CALL_MESSAGE_KEY)).toBeNull();
});
