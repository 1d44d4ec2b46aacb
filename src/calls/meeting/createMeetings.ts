/** Starts, joins, leaves and ends meetings. `meetingSignals` handles the signals of the other members. */
import { Haptics } from '../../device/haptics';
import type { App, Services } from '../../foundation/app';
import { normalizeDid, sameDid } from '../../foundation/did';
import { groupDisplayName } from '../../foundation/displayNames';
import { ErrorForUser } from '../../foundation/ErrorForUser';
import type { Did } from '../../foundation/records';
import { closeSheet, openSheet } from '../../foundation/sheets';
import type { TextKey } from '../../foundation/texts/catalogs';
import { translate } from '../../foundation/translate';
import { findGroup, groupMemberCount, withAnswered } from '../../messaging/contactList';
import { pauseOtherSound } from '../mediaElements';
import { leadToOtherTab, takeLead } from '../shareCall';
import { createGroupMeetingSession, MAX_MEETING_REMOTE_PEERS } from './groupMeetingSession';
import { createMeeting, type Meeting, newMeetingId } from './meeting';
import { createMeetingBanners } from './meetingBanners';
import type { Meetings } from './meetingServices';
import { createMeetingSignals } from './meetingSignals';
import { type MeetingBanner, type MeetingParticipant, type MeetingUi, withoutScreenOf } from './meetingState';
import { createMeetingSwitches } from './meetingSwitches';
import { receiveBanners, sendBanners } from './shareBanners';
import { sendStoredLeaveSignal } from './storedLeaveSignal';
import { createTellOfMeetings } from './tellOfMeetings';
import { watchMeetings } from './watchMeetings';
import { readWhiteboardMessage } from './whiteboard/whiteboardMessage';

const MAX_MEETING_PARTICIPANTS = MAX_MEETING_REMOTE_PEERS + 1;
/** Leaving a meeting waits at most this long until the other participants are told. */
const MAX_SIGN_OUT_DELAY_FOR_MEETING_SIGNAL_MS = 1_000;

/** A new meeting starts when the user's microphone is open. Until then, its start time is 0. */
const MEETING_START_TIME_UNTIL_MICROPHONE_OPENS = 0;

export type MeetingsDeps = {
  store: App['store'];
  services: Pick<Services, 'sendControl' | 'session' | 'toast' | 'whiteboardHub'> & {
    groupKeys: Pick<Services['groupKeys'], 'sendGroupMeta'>;
    calls: Pick<Services['calls'], 'toggleMute'>;
    incoming: Pick<Services['incoming'], 'met'>;
  };
  getIceServers(base: string): Promise<readonly RTCIceServer[]>;
  now(): number;
};

export function createMeetings({ store, services, getIceServers, now }: MeetingsDeps): Meetings {
  const banners = createMeetingBanners(store);
  /** The user's meeting. It is set as soon as they start or join it, so that a second click does not open a second microphone. */
  let current: Meeting | null = null;

  const me = () => store.get().myIdentity?.did ?? '';
  const ui = () => store.get().meetingUi;
  const change = (meeting: Meeting, next: (ui: MeetingUi) => Partial<MeetingUi>) => {
    if (meeting === current) store.set('meetingUi', (old) => old && { ...old, ...next(old) });
  };
  const changeParticipant = (meeting: Meeting, did: Did, changes: Partial<MeetingParticipant>) =>
    change(meeting, ({ participants }) => ({
      participants: participants.map((one) => (sameDid(one.did, did) ? { ...one, ...changes } : one)),
    }));

  const { tellScreen, ...switches } = createMeetingSwitches({
    store,
    current: () => current,
    change,
    refuse: (text) => services.toast(text),
  });

  /** Ends the meeting on this device and closes its microphone, camera and connections, without telling the other participants. */
  function tearDown(meeting: Meeting) {
    meeting.end();
    if (meeting !== current) return;
    current = null;
    store.together(() => {
      store.set('meetingUi', null);
      store.set('meetingMinimized', false);
      const sheet = store.get().openSheets.find(({ name }) => name === 'meeting');
      if (sheet) closeSheet(store, sheet);
    });
  }

  function fail(meeting: Meeting, event: string, key: TextKey, error: unknown) {
    if (meeting.signal.aborted) return;
    console.warn(`[GroupMeeting] ${event}:`, error);
    tearDown(meeting);
    services.toast(error instanceof ErrorForUser ? error.message : translate(key));
  }

  /** A failed connection, for example after a change of network, is replaced. Only one of the two participants offers the new one. */
  async function reconnect(meeting: Meeting, did: Did): Promise<void> {
    if (normalizeDid(me()) > normalizeDid(did)) return;
    const offer = async () =>
      meeting.session?.createOfferForPeer(did, (sdp) => meeting.sendDescription(did, 'offer', sdp));
    await meeting.inTurnOf(did, offer).catch(() => undefined);
  }

  async function connect(meeting: Meeting): Promise<void> {
    const { signal, about } = meeting;
    await takeLead({ store, services });
    const iceServers = await getIceServers(store.get().httpBase);
    signal.throwIfAborted();
    meeting.session = createGroupMeetingSession({
      signal,
      iceServers,
      myDid: me(),
      onPeerStream: (did, stream) => changeParticipant(meeting, did, { stream }),
      onPeerState(did, state) {
        // Ignore that a participant's packets get lost for a moment: the participant is still shown as connected.
        if (state === 'unstable') return;
        changeParticipant(meeting, did, { connectionState: state });
        if (state !== 'failed') return;
        change(meeting, (old) => withoutScreenOf(old, did));
        void reconnect(meeting, did);
      },
      onPeerClosed: (did) => removeParticipant(meeting, did),
      onLocalIce: (did, candidate) => meeting.tellPeer(did, 'ice', { candidate }),
      onLocalStream(localStream) {
        changeParticipant(meeting, me(), { stream: localStream });
        change(meeting, () => ({ localStream }));
      },
      onScreenShareEnded: () => tellScreen(meeting, false),
      onBoardOpen(did) {
        for (const message of services.whiteboardHub.boardOf(about.groupId).getHistory())
          meeting.session?.tellBoard(did, message);
      },
      onBoardText(did, text) {
        const message = readWhiteboardMessage(text, did, about.groupId);
        if (message) services.whiteboardHub.dispatchRemote(message);
      },
    });
  }

  /** Opens the camera and microphone. Resolves to null if that fails or the meeting was ended meanwhile. */
  async function prepareMeetingSession(about: MeetingBanner): Promise<Meeting | null> {
    const meeting = createMeeting(about, me(), { store, services, now });
    current = meeting;
    try {
      await connect(meeting);
    } catch (error) {
      fail(meeting, 'ICE / Gateway init failure', 'meeting.iceFail', error);
      return null;
    }
    try {
      const session = meeting.session!;
      const stream = await session.startLocal(about.mode, { autoGainControl: false });
      if (about.startedAt === MEETING_START_TIME_UNTIL_MICROPHONE_OPENS) meeting.about = { ...about, startedAt: now() };
      show(meeting, stream);
      return meeting;
    } catch (error) {
      fail(meeting, 'getUserMedia failure', 'meeting.mediaFail', error);
      return null;
    }
  }

  function show(meeting: Meeting, localStream: MediaStream) {
    const { signal, session, about } = meeting;
    const myDid = me();
    const name = store.get().myIdentity?.nickname || translate('common.me');
    const unregister = services.whiteboardHub.registerTransport((message) => {
      // Only send strokes on the whiteboard of this group. Whiteboards of other groups may still be open, too.
      if (message.chatId === about.groupId) session?.broadcastWhiteboard(message);
    });
    signal.addEventListener('abort', unregister);
    signal.addEventListener('abort', services.whiteboardHub.boardOf(about.groupId).open());
    store.together(() => {
      // If a stranger added the user to the group, joining its meeting accepts the group. Before that, the app sends nothing to the group.
      store.set('contacts', (all) => withAnswered(all, about.groupId));
      store.set('meetingUi', {
        ...aboutOf(about, myDid),
        participants: [{ did: myDid, name, stream: localStream, connectionState: 'connected', mode: about.mode }],
        ...{ muted: false, camOff: false, speakerOn: about.mode === 'video', localStream },
        ...{ isScreenSharing: false, screenSharingDid: null },
      });
      store.set('meetingMinimized', false);
      openSheet(store, 'meeting', {});
    });
    pauseOtherSound();
    // The user is heard either in a call or in a meeting, so starting a meeting mutes the call.
    const { callUi } = store.get();
    if (callUi?.localStream && !callUi.muted) services.calls.toggleMute();
  }

  /** Tells the group who takes part in the meeting. Only the member who started the meeting, its host, does this. */
  function announce(meeting: Meeting) {
    const { participants = [], isHost } = ui() ?? {};
    if (meeting !== current || !isHost) return;
    const { groupName, hostName, startedAt } = meeting.about;
    banners.put({ ...meeting.about, participantCount: participants.length, countsMe: true });
    const dids = participants.map(({ did }) => did);
    void meeting.tellGroup('start', { groupName, hostName, participants: dids, ts: startedAt });
  }

  /** Returns false if no meeting can begin. If another tab has a call, the user is told so. */
  function canBegin(): boolean {
    if (!me() || current) return false;
    const { isCallElsewhere } = store.get();
    if (isCallElsewhere) leadToOtherTab(services);
    return !isCallElsewhere;
  }

  async function joinMeeting(banner: MeetingBanner): Promise<void> {
    if (!canBegin()) return;
    const others = banner.participantCount - (banner.countsMe ? 1 : 0);
    if (others >= MAX_MEETING_PARTICIPANTS)
      return services.toast(translate('meeting.full', { max: MAX_MEETING_PARTICIPANTS }));
    const meeting = await prepareMeetingSession(banner);
    if (meeting) void meeting.tellGroup('join', { groupName: banner.groupName });
  }

  function removeParticipant(meeting: Meeting, did: Did) {
    const isListed = ui()?.participants.some((one) => sameDid(one.did, did));
    meeting.session?.removePeer(did);
    if (!isListed) return;
    change(meeting, (old) => ({
      ...withoutScreenOf(old, did),
      participants: old.participants.filter((one) => !sameDid(one.did, did)),
    }));
    announce(meeting);
  }

  async function leaveMeeting(): Promise<void> {
    const meeting = current;
    if (!meeting) return;
    const others = ui()
      ?.participants.slice(1)
      .map(({ did }) => did);
    const told = others && meeting.tellGroup('leave', { participants: others });
    const { groupId, meetingId, hostDid } = meeting.about;
    const banner = banners.get(groupId);
    if (others && banner?.meetingId === meetingId) {
      // If the user was the last participant, remove the meeting's banner from the group. Usually the host removes it by ending the
      // meeting, but the host may have closed the page instead.
      if (!others.length && !sameDid(hostDid, me())) banners.removeWhere((one) => one === banner);
      else banners.put({ ...banner, participantCount: others.length, countsMe: false });
    }
    tearDown(meeting);
    Haptics.light();
    await Promise.race([told, new Promise((late) => setTimeout(late, MAX_SIGN_OUT_DELAY_FOR_MEETING_SIGNAL_MS))]);
  }

  const room = { store, now, banners, current: () => current, change, tearDown, announce, removeParticipant };

  return {
    async startMeeting(groupId, mode) {
      if (!canBegin()) return;
      const group = findGroup(store.get().groups, groupId);
      if (groupMemberCount(group?.members, me()) > MAX_MEETING_PARTICIPANTS)
        return services.toast(translate('meeting.tooMany', { max: MAX_MEETING_PARTICIPANTS }));
      const meeting = await prepareMeetingSession({
        ...{
          meetingId: newMeetingId(groupId, now()),
          groupId: normalizeDid(groupId),
          mode,
          startedAt: MEETING_START_TIME_UNTIL_MICROPHONE_OPENS,
        },
        ...{ groupName: groupDisplayName(group?.name), participantCount: 1 },
        ...{ hostDid: me(), hostName: store.get().myIdentity?.nickname || translate('common.me') },
      });
      if (meeting) announce(meeting);
    },
    joinMeeting,
    leaveMeeting,

    endMeetingForEveryone() {
      const meeting = current;
      if (!meeting) return;
      if (ui()) void meeting.tellGroup('end');
      banners.removeWhere(({ meetingId }) => meetingId === meeting.about.meetingId);
      tearDown(meeting);
      Haptics.warning();
    },

    ...switches,
    takeSignal: createMeetingSignals(room, createTellOfMeetings({ store, services, now, banners })),
    start() {
      const stop = watchMeetings({ ...room, tellScreen, toggleMute: switches.toggleMute, leaveMeeting });
      const stopHearing = receiveBanners(store, banners);
      return () => {
        stop();
        stopHearing();
      };
    },
    lead() {
      sendStoredLeaveSignal(me(), services.groupKeys);
      return sendBanners(store, banners);
    },
  };
}

const aboutOf = (banner: MeetingBanner, myDid: Did) => {
  const { meetingId, groupId, groupName, mode, hostDid, hostName, startedAt } = banner;
  return { meetingId, groupId, groupName, mode, hostDid, hostName, startedAt, isHost: sameDid(hostDid, myDid) };
};
