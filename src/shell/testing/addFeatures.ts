import { emptyCallsState } from '../../calls/callState';
import { createCalls } from '../../calls/createCalls';
import { createMeetings } from '../../calls/meeting/createMeetings';
import { emptyMeetingState } from '../../calls/meeting/meetingState';
import { createWhiteboardSyncHub } from '../../calls/meeting/whiteboard/WhiteboardSyncHub';
import { createMemoryKv } from '../../device/testing/memoryKv';
import { createFileTransfers } from '../../messaging/files/fileTransfers';
import { memoryFileStore } from '../../messaging/files/testing/memoryFileStore';
import { createMessageClock } from '../../messaging/messageClock';
import { knownClock } from '../../messaging/testing/fixtures';
import type { TestUser } from '../../messaging/testing/testUser';
import { createMomentsActions } from '../../moments/momentsActions';
import { emptyMoments } from '../../moments/momentsState';
import { createMomentsStore } from '../../moments/momentsStore';
import { createSharedRecords } from '../../moments/testing/sharedRecords';

/** Adds calls, meetings, Moments and files to a test user, as in the whole app, but without a page. */
export function addFeatures(user: TestUser) {
  const { store, services } = user;
  const time = { now: Date.now, clock: knownClock(Date.now), nextMessageId: createMessageClock(Date.now) };
  const deps = { store, services, kv: createMemoryKv(), ...time };
  const state = {
    ...emptyCallsState,
    ...emptyMeetingState,
    moments: emptyMoments,
    fileTransfers: {},
    offeredFiles: {},
  };
  for (const [name, value] of Object.entries(state)) store.set(name as never, (() => value) as never);
  const noLinks = {
    ensureDirectConnection: async () => {},
    isDirectConnected: () => false,
    onLinkChange: () => () => {},
  };
  const quiet = { showNotification: async () => undefined, cancelCallNotifications: async () => undefined };
  Object.assign(services, {
    momentsStore: createMomentsStore({ ...deps, records: createSharedRecords().openTab() }),
    mediaFiles: { ...services.mediaFiles, drop: async () => 0 },
    mediaCache: { ...services.mediaCache, put: async () => {}, remove: async () => {} },
    whiteboardHub: createWhiteboardSyncHub({
      getMe: () => ({ did: store.get().myIdentity!.did, name: '' }),
      now: Date.now,
    }),
    p2pDirectMesh: { ...noLinks, sendDirect: () => false, handleSignal: () => {} },
    platformPush: { ...quiet, cancelNotification: async () => undefined },
  });
  const phone = { cancelCallNotification: async () => {}, setCallAudioRouting: async () => {} };
  const getIceServers = async () => [];
  Object.assign(services, {
    momentsActions: createMomentsActions({ ...deps, prepare: async () => Promise.reject(new Error('no pictures')) }),
    fileTransfers: createFileTransfers({
      ...{ store, services, fileStore: memoryFileStore(), now: Date.now },
      worker: { hash: async () => '0'.repeat(64), join: async () => new Blob([]) },
      hasRoomFor: async () => true,
    }),
    calls: createCalls({ ...deps, phone, getIceServers } as never),
    meetings: createMeetings({ ...deps, getIceServers }),
  });
  const { inbound } = services.features;
  services.features = {
    ...services.features,
    controls: {
      moments: services.momentsActions.takeEvent,
      call: services.calls.takeSignal,
      group_meeting: services.meetings.takeSignal,
      p2p_direct: () => {},
    },
    inbound: { ...inbound, filePacket: (text, { senderDid }) => services.fileTransfers.takeText(text, senderDid) },
  };
  services.momentsActions.start();
}
