/** Ends meetings, or removes participants, without a signal: when a member is removed from the group or blocked, or the page closes. */
import { sameDid } from '../../foundation/did';
import type { Did, GroupId } from '../../foundation/records';
import { findGroup } from '../../messaging/contactList';
import { isBlocked } from '../../messaging/contacts/blocklist';
import { isGroupMember } from '../../protocol/groups/roles';
import type { Meeting } from './meeting';
import type { MeetingRoom } from './meetingRoom';

type Deps = MeetingRoom & {
  tellScreen(meeting: Meeting, isSharingScreen: boolean): void;
  toggleMute(): void;
  leaveMeeting(): Promise<void>;
};

export function watchMeetings(deps: Deps): () => void {
  const { store, banners, current, tearDown, removeParticipant, tellScreen, toggleMute, leaveMeeting } = deps;

  function isRemoved(groupId: GroupId, did: Did): boolean {
    const group = findGroup(store.get().groups, groupId);
    // If the log of the group has not been read yet, its members are unknown, and nobody counts as removed.
    if (!group || group.isProvisional) return false;
    return group.isClosed === true || !isGroupMember(group, did);
  }

  function checkPeople() {
    const { myIdentity, meetingUi, blockedPeers } = store.get();
    const me = myIdentity?.did;
    if (!me) return;
    banners.removeWhere(({ groupId }) => isRemoved(groupId, me));
    const meeting = current();
    if (!meeting) return;
    const { groupId } = meeting.about;
    // If the app has no record of the group any more, the user has left the group.
    if (!findGroup(store.get().groups, groupId) || isRemoved(groupId, me)) return tearDown(meeting);
    for (const { did } of meetingUi?.participants ?? [])
      if (!sameDid(did, me) && (isRemoved(groupId, did) || isBlocked(blockedPeers, did)))
        removeParticipant(meeting, did);
  }

  /** The audio track of the user in a call, once its microphone is open. */
  const voiceOfCall = () => store.get().callUi?.localStream?.getAudioTracks()[0];

  const { groups, blockedPeers, callUi } = store.get();
  const last = { groups, blockedPeers, callUi, voice: voiceOfCall() };
  const stop = store.subscribe(() => {
    const { groups, blockedPeers, callUi, meetingUi } = store.get();
    if (groups !== last.groups || blockedPeers !== last.blockedPeers) {
      Object.assign(last, { groups, blockedPeers });
      checkPeople();
    }
    const meeting = current();
    // Another participant shared their screen, which replaced the user's shared screen. They have stopped now, so tell the participants
    // that the user's screen is shown again.
    if (meeting && meetingUi?.isScreenSharing && !meetingUi.screenSharingDid) tellScreen(meeting, true);
    if (callUi === last.callUi) return;
    const voice = voiceOfCall();
    const isNew = voice && voice !== last.voice;
    Object.assign(last, { callUi, voice });
    // The user is heard either in a call or in a meeting. So when a call begins, mute the user in the meeting.
    if (isNew && meetingUi && !meetingUi.muted) toggleMute();
  });

  // Leaves the meeting when the page is closed or left. The browser may show such a page again later, but its connections would be
  // outdated.
  const whenHidden = () => void leaveMeeting();
  addEventListener('pagehide', whenHidden);
  banners.load();
  checkPeople();

  return () => {
    stop();
    removeEventListener('pagehide', whenHidden);
    void leaveMeeting();
    banners.hide();
  };
}
