/** These tests use the fake microphone of the browser. */
import { afterEach, expect, test } from 'vitest';
import { BEA, GROUP_DID, ME, messagingStore } from '../../messaging/testing/fixtures';
import { createLiveRoom } from './createLiveRoom';

const { mediaDevices } = navigator;
const capture = mediaDevices.getUserMedia.bind(mediaDevices);
afterEach(() => {
  mediaDevices.getUserMedia = capture;
});

test('only the live broadcast that was started last uses the microphone, and leaving it closes the microphone', async () => {
  const streams: MediaStream[] = [];
  mediaDevices.getUserMedia = async (wish) => {
    const stream = await capture(wish);
    streams.push(stream);
    return stream;
  };
  const live = () => streams.flatMap((stream) => stream.getTracks()).filter(({ readyState }) => readyState === 'live');
  const room = createLiveRoom({ store: messagingStore({ liveRoom: null }) });
  const host = { groupId: GROUP_DID, groupName: 'Lab', title: '', myDid: ME, myName: 'Ada', isGroupOwner: true };

  expect(await room.startBroadcast({ ...host, isGroupOwner: false })).toMatchObject({ success: false });
  await room.startBroadcast(host);
  // If the user starts two live broadcasts at the same time, the first start is cancelled.
  const [early, late] = await Promise.all([room.startBroadcast(host), room.startBroadcast(host)]);
  expect([early.success, late.success, live().length]).toEqual([false, true, 1]);
  room.toggleMute();
  expect([room.getState()?.isMuted, live()[0]?.enabled]).toEqual([true, false]);

  const listening = { roomId: 'r', groupId: GROUP_DID, groupName: 'Lab', title: 'Talk', hostDid: BEA, hostName: 'Bea' };
  expect([room.joinBroadcast(listening).success, live().length]).toEqual([true, 0]);
  await room.startBroadcast(host);
  room.leaveBroadcast();
  expect([room.getState(), live().length]).toEqual([null, 0]);
});
