/** What ends a meeting for somebody without a signal of theirs: the group puts them out, the user blocks them, the page goes. */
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

  function isOut(groupId: GroupId, did: Did): boolean {
    const group = findGroup(store.get().groups, groupId);
    // Its log may be on its way.
    if (!group || group.isProvisional) return false;
    return group.isClosed === true || !isGroupMember(group, did);
  }

  function checkPeople() {
    const { myIdentity, meetingUi, blockedPeers } = store.get();
    const me = myIdentity?.did;
    if (!me) return;
    banners.removeWhere(({ groupId }) => isOut(groupId, me));
    const meeting = current();
    if (!meeting) return;
    const { groupId } = meeting.about;
    // Whoever leaves a group has no record of it any more.
    if (!findGroup(store.get().groups, groupId) || isOut(groupId, me)) return tearDown(meeting);
    for (const { did } of meetingUi?.participants ?? [])
      if (!sameDid(did, me) && (isOut(groupId, did) || isBlocked(blockedPeers, did))) removeParticipant(meeting, did);
  }

  /** The user's voice in a call between two, once its microphone is open. */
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
    // Somebody else who shared their screen, too, has stopped: the user's is looked at again.
    if (meeting && meetingUi?.isScreenSharing && !meetingUi.screenSharingDid) tellScreen(meeting, true);
    if (callUi === last.callUi) return;
    const voice = voiceOfCall();
    const isNew = voice && voice !== last.voice;
    Object.assign(last, { callUi, voice });
    // Nobody is heard in two places without wanting it.
    if (isNew && meetingUi && !meetingUi.muted) toggleMute();
  });

  // A page that the browser keeps would come back into a meeting that has gone on without it.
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
