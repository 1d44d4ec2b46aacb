/*
 * Checks the rules of calls that need no real connection, one at a time, by calling the functions
 * directly. Times are passed in as numbers or through a small clock function, so that limits can
 * be tested to the millisecond without waiting. Where a browser or gateway would answer, a plain
 * object or a replaced fetch does. The language and the texts are set for the whole module and
 * stay set for the tests that follow.
 */
import { expect, test, vi } from 'vitest';
import { computeCallSas, computeCallSasFallback } from '../crypto/callSas';
import { deviceSettings } from '../device/deviceSettings';
import { addTexts } from '../foundation/texts/catalogs';
import { getIceServers } from '../gateway/iceServers';
import { isStaleCallInvite } from './call';
import { callLogReasonFor, describeCallError } from './callEnds';
import { createCallTombstones } from './callMemory';
import { callNotificationId } from './callNotifications';
import { createCallRenegotiation } from './callRenegotiation';
import { createAdaptiveVideoController } from './link/AdaptiveVideoController';
import { mungeOpusSdp } from './link/sessionDescription';
import { callTexts } from './texts';

const NOW = 1_767_254_400_000;

test('both sides compute the same verification code from the two certificates', async () => {
  const [one, other] = ['SHA-256: AB:CD', 'SHA-256: 01:23'];
  // Each side puts its own certificate first, so swapping the two must not change the code.
  expect(await computeCallSas(one, other)).toBe(await computeCallSas(other, one));
  expect(await computeCallSas(one, other)).toMatch(/^\d{3} \d{3}$/);
  // Exact codes are fixed here because a changed calculation would no longer agree with an app
  // that still uses this one.
  expect([computeCallSasFallback('b', 'a'), computeCallSasFallback('abc', 'abd')]).toEqual(['878 806', '155 558']);
});

test.each([
  ['an invitation without a time', undefined, true],
  ['an invitation that is 45 seconds old', -45_000, false],
  ['an invitation that is more than 45 seconds old', -45_001, true],
  ['a caller’s clock that is a minute ahead', 60_000, false],
  ['a caller’s clock that is more than a minute ahead', 60_001, true],
])('a call rings only if its invitation is recent: %s', (_, age, isStale) => {
  // The limits themselves still count as recent: 45,000 ms old rings and 45,001 does not, and
  // likewise for 60,000 and 60,001 ms ahead.
  expect(isStaleCallInvite({ action: 'invite', ts: age === undefined ? age : NOW + age }, NOW)).toBe(isStale);
  // Only an invitation can be too old. An answer without a time is accepted, while an invitation
  // without one is not.
  expect(isStaleCallInvite({ action: 'answer' }, NOW)).toBe(false);
});

test('the connection offer of a call gets settings for speech, whether or not it already has settings for the Opus codec', () => {
  const all = 'useinbandfec=1;usedtx=1;maxaveragebitrate=48000';
  const line = 'a=rtpmap:111 opus/48000/2';
  // Without a line of settings for the codec, a new one is put directly after the line that names
  // it.
  expect(mungeOpusSdp(`${line}\r\na=x`)).toBe(`${line}\r\na=fmtp:111 minptime=10;${all}\r\na=x`);
  // The setting that is already there is not repeated; the missing ones are added behind it.
  expect(mungeOpusSdp(`${line}\r\na=fmtp:111 minptime=10;useinbandfec=1`)).toBe(
    `${line}\r\na=fmtp:111 minptime=10;${all}`,
  );
  // A value that is already set wins: 9 stays and is not replaced by 48000.
  expect(mungeOpusSdp(`${line}\r\na=fmtp:111 maxaveragebitrate=9`)).toContain(
    'maxaveragebitrate=9;useinbandfec=1;usedtx=1',
  );
  // Without Opus no settings are added, but the line ends become CR LF, as session descriptions
  // require.
  expect(mungeOpusSdp('a=rtpmap:0 PCMU/8000\na=fmtp:0 x')).toBe('a=rtpmap:0 PCMU/8000\r\na=fmtp:0 x');
});

test('the reason shown for the end of a call depends on who ended it and when', () => {
  const caller = { role: 'caller', connectedAt: null } as const;
  const callee = { role: 'callee', connectedAt: null } as const;
  // The duration is the time since the connection: NOW minus (NOW − 65,000) gives 65,000 ms.
  expect(callLogReasonFor('hangup', false, { ...caller, connectedAt: NOW - 65_000 }, NOW)).toEqual({
    reason: 'ended_dur',
    durMs: 65_000,
  });
  expect(callLogReasonFor('hangup', false, caller, NOW).reason).toBe('cancel_self');
  // The same unconnected call gets another reason when the end comes from the other side: no
  // answer instead of cancelled by the user.
  expect(callLogReasonFor('ended', true, caller, NOW).reason).toBe('no_answer_remote');
  expect(callLogReasonFor('hangup', false, callee, NOW).reason).toBe('ended');
  expect(callLogReasonFor('missed', true, callee, NOW).reason).toBe('missed_remote');
});

test('the reason why a call failed is explained in the user’s language', () => {
  addTexts({ call: callTexts });
  const say = (name: string, message = '') =>
    describeCallError(Object.assign(new Error(message), { name }), 'call.startFail', 'media');
  deviceSettings.locale.set('en');
  expect(say('NotAllowedError', 'Permission denied')).toMatch(
    /^No access to camera or microphone.*\[media\] NotAllowed/,
  );
  // A message that is already written for the user in Chinese is shown as it is, even though the
  // language is English.
  expect(say('NotAllowedError', '请打开麦克风')).toBe('请打开麦克风');
  // The name, colon and space take 5 characters and 85 of the 200 follow, so the detail is cut at
  // 90.
  expect(say('Odd', 'x'.repeat(200))).toBe(`[media] Odd: ${'x'.repeat(85)}`);
  deviceSettings.locale.set('zh');
  expect(say('NotFoundError')).toBe('未找到可用的摄像头或麦克风设备 ([media] NotFoundError)');
});

test('the app remembers for two minutes that a call has ended', () => {
  let now = NOW;
  const tombstones = createCallTombstones(() => now);
  tombstones.markCallEnded('one');
  now += 120_000;
  // Exactly two minutes still counts as remembered; one millisecond more does not.
  expect(tombstones.isCallEnded('one')).toBe(true);
  now += 1;
  expect(tombstones.isCallEnded('one')).toBe(false);
  expect(callNotificationId('abc')).toBe(97_354);
});

test('only one attempt to restart a call’s connection runs at a time', async () => {
  let now = NOW;
  const restart = vi.fn(async () => true);
  const { triggerIceRestart, settled } = createCallRenegotiation({ now: () => now, restart });
  const after = (ms: number) => {
    now = NOW + ms;
    return triggerIceRestart();
  };
  // The first attempt is not settled, so it blocks those after 2 and 4 seconds. After 7 seconds it
  // no longer does, or a lost answer would prevent restarts for good.
  expect([await after(0), await after(2_000), await after(4_000), await after(7_000)]).toEqual([
    true,
    false,
    false,
    true,
  ]);
  settled();
  // Four seconds after the last attempt are enough here, unlike above, because that attempt was
  // settled.
  expect(await after(11_000)).toBe(true);
  restart.mockResolvedValueOnce(false);
  settled();
  // The restart at 15 seconds reports that it was not sent. Such an attempt does not block the
  // next one four seconds later, although nothing settled it.
  expect([await after(15_000), await after(19_000)]).toEqual([false, true]);
});

test('a slow connection lowers the video quality, and each change is reported once', async () => {
  const stats = { rtt: 1, sent: 0, lost: 0 };
  const parameters = { encodings: [{}] as { maxBitrate?: number }[] };
  const connection = {
    connectionState: 'connected',
    // The same object is handed out each time, so the test can read the bitrate that the
    // controller writes into it.
    getSenders: () => [{ track: { kind: 'video' }, getParameters: () => parameters, setParameters: async () => {} }],
    getStats: async () =>
      new Map<string, object>([
        ['a', { type: 'candidate-pair', state: 'succeeded', nominated: true, currentRoundTripTime: stats.rtt }],
        ['b', { type: 'outbound-rtp', kind: 'video', packetsSent: stats.sent }],
        ['c', { type: 'remote-inbound-rtp', kind: 'video', packetsLost: stats.lost }],
      ]),
  };
  const heard: string[] = [];
  const video = createAdaptiveVideoController({ onQualityChange: ({ quality }) => heard.push(quality) });
  expect(await video.sampleAndAdapt()).toBeNull();
  video.attach(connection as never);
  expect(await video.sampleAndAdapt()).toMatchObject({ rttMs: 356, quality: 'moderate', lossRatio: 0 });
  // The round trip of 1 second is smoothed, each sample counting for 30 percent: 0.7 × 356 + 0.3 ×
  // 1000 is about 549. One slow sample alone therefore does not yet give "poor".
  expect(await video.sampleAndAdapt()).toMatchObject({ rttMs: 549, quality: 'poor', videoBitrateTargetKbps: 96 });
  // The target is in kilobits and the browser expects bits per second, so 96 becomes 96,000.
  expect(parameters.encodings).toEqual([{ maxBitrate: 96_000 }]);
  Object.assign(stats, { sent: 100 });
  await video.sampleAndAdapt();
  Object.assign(stats, { sent: 190, lost: 10 });
  // Since the last sample 90 more packets were sent and 10 lost. The reported ratio stays well
  // below that share, so a single burst of loss has a limited effect.
  expect(await video.sampleAndAdapt()).toMatchObject({ lossRatio: 0.04 });
  // Four samples were taken with a connection, but the quality changed only twice.
  expect(heard).toEqual(['moderate', 'poor']);
  video.detach();
});

test('entries that browsers reject are removed from the gateway’s list of call servers', async () => {
  // The first entry is a TURN server without a user name and password, the third has a wrong
  // scheme and the last is no object. RTCPeerConnection throws for a list with such an entry, so
  // one of them would prevent the whole call.
  const answer = {
    stunPort: 3478,
    iceServers: [
      { urls: 'turn:open.example' },
      { urls: ['turn:t.example', 'stun:t.example'], username: 'u', credential: 'c' },
      { urls: 'https://x' },
      7,
    ],
  };
  const ask = vi.spyOn(globalThis, 'fetch').mockImplementation(async () => Response.json(answer));
  const servers = await getIceServers('https://chat.example/');
  expect(servers).toEqual([
    { urls: ['stun:chat.example:3478'] },
    { urls: ['turn:t.example', 'stun:t.example'], username: 'u', credential: 'c' },
  ]);
  // The very same array comes back: the answer is kept per gateway, and a slash at the end makes
  // no difference.
  expect(await getIceServers('https://chat.example')).toBe(servers);
  expect(ask).toHaveBeenCalledTimes(1);
  ask.mockRejectedValue(new TypeError('offline'));
  // Another gateway is asked because the first is already remembered. A failed request gives an
  // empty list and does not reject, so a call can still be tried.
  expect(await getIceServers('https://other.example')).toEqual([]);
  ask.mockRestore();
});
