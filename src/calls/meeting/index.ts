/*
 * Describes meetings and the whiteboard to the app as one feature: their state, texts, services,
 * sheets and the buttons and banners of a thread. Texts, services and screens are imported only
 * when the app asks for them. Once the services exist, incoming `group_meeting` signals, the life
 * of the session and the meeting button all lead to the same `meetings` service.
 */
import type { App } from '../../foundation/app';
import { sharedNow } from '../../foundation/clock';
import type { Feature } from '../../foundation/features';
import type { GroupId } from '../../foundation/records';
import { canConnectDirectly } from '../../gateway/peerConnection';
import { showCallOrMeeting } from '../showCallOrMeeting';
import { MeetingBanner } from './MeetingBanner';
import { emptyMeetingState } from './meetingState';
import type { meetingTexts, whiteboardTexts } from './texts';

declare module '../../foundation/sheets' {
  interface Sheets {
    /** The screen of the current meeting. */
    meeting: object;
    /** The whiteboard of the group `chatId` (a normalised DID). */
    whiteboard: { chatId: GroupId; chatName: string };
  }
}
/**
 * The texts are imported as types only, so these declarations do not pull the catalogue into the
 * first load.
 */
declare module '../../foundation/texts/catalogs' {
  interface FeatureTexts {
    meeting: typeof meetingTexts;
    whiteboard: typeof whiteboardTexts;
  }
}

/** Meetings of up to five group members, with a shared whiteboard. */
export const meetings = {
  state: () => emptyMeetingState,
  texts: () =>
    import('./texts').then(({ meetingTexts, whiteboardTexts }) => ({
      meeting: meetingTexts,
      whiteboard: whiteboardTexts,
    })),
  sessionServices: async () => {
    // The three modules load side by side. Everything slow happens here, so the function returned
    // below can create the services without waiting.
    const [{ createMeetings }, { createWhiteboardSyncHub }, { getIceServers }] = await Promise.all([
      import('./createMeetings'),
      import('./whiteboard/WhiteboardSyncHub'),
      import('../../gateway/iceServers'),
    ]);
    return (app: App) => ({
      whiteboardHub: createWhiteboardSyncHub({
        now: sharedNow,
        // Reads the store at each call, so a changed nickname counts from then on. `||` rather
        // than `??` makes an empty nickname "User" too.
        getMe() {
          const { myIdentity } = app.store.get();
          return { did: myIdentity?.did ?? '', name: myIdentity?.nickname || 'User' };
        },
      }),
      meetings: createMeetings({ ...app, getIceServers, now: sharedNow }),
    });
  },
  life:
    async () =>
    ({ services }) => ({
      start: () => [services.meetings.start()],
      lead: () => [services.meetings.lead()],
      leave: () => services.meetings.leaveMeeting(),
    }),
  sheets: {
    meeting: () => import('./MeetingScreen').then((module) => module.MeetingScreen),
    whiteboard: () => import('./whiteboard/WhiteboardModal').then((module) => module.WhiteboardModal),
  },
  controls: ({ services }) => ({ group_meeting: (signal, arrival) => services.meetings.takeSignal(signal, arrival) }),
  // Where no direct connection is possible, the thread gets neither `startMeeting` nor the
  // banners.
  thread: ({ store, services }) =>
    canConnectDirectly()
      ? {
          // If a meeting is already running, the meeting button of a group shows that meeting instead of starting another.
          startMeeting(groupId, mode) {
            if (!showCallOrMeeting(store, 'meeting')) void services.meetings.startMeeting(groupId, mode);
          },
          Banners: MeetingBanner,
        }
      : {},
} satisfies Feature;
