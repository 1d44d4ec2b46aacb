import { useApp } from '../../foundation/app';
import { includesDid, sameDid, toDidSet } from '../../foundation/did';
import { senderDisplayName } from '../../foundation/displayNames';
import type { Did } from '../../foundation/records';
import { findContact, findGroup } from '../../messaging/contactList';
import { isBlocked } from '../../messaging/contacts/blocklist';
import { selectNamed } from '../../messaging/selectNamed';
import type { MeetingParticipant, MeetingUi } from './meetingState';

/** A participant with everything that the screen shows about them. */
export type Seat = MeetingParticipant & {
  isSelf: boolean;
  isHost: boolean;
  /** Whether the user is muted. Always false for other participants, because their apps do not tell whether they are muted. */
  isMuted: boolean;
  isSpeaking: boolean;
  isSharing: boolean;
  isCamOn: boolean;
  /** The stream with the participant's camera or shared screen. Null if they send no picture. */
  picture: MediaStream | null;
};
export type Waiting = { did: Did; name: string };

const hasPicture = (stream: MediaStream | null) =>
  stream?.getVideoTracks().some((track) => track.enabled && track.readyState !== 'ended') ?? false;

/** All participants of a meeting, the user first. */
export function useSeats(meeting: MeetingUi, speaking: ReadonlySet<Did>): Seat[] {
  const myDid = useApp((state) => state.myIdentity?.did);
  return meeting.participants.map((participant) => {
    const isSelf = sameDid(participant.did, myDid);
    const isSharing = sameDid(meeting.screenSharingDid, participant.did);
    const isSending = isSelf ? isSharing || !meeting.camOff : hasPicture(participant.stream);
    const isCamOn = isSending && participant.mode === 'video';
    const isSeen = isSharing ? isSending : isCamOn;
    return {
      ...participant,
      isSelf,
      isSharing,
      isCamOn,
      isHost: sameDid(meeting.hostDid, participant.did),
      isMuted: isSelf && meeting.muted,
      isSpeaking: speaking.has(participant.did),
      picture: isSeen ? participant.stream : null,
    };
  });
}

/** Group members who have not joined the meeting. */
export function useWaiting({ groupId, participants }: MeetingUi): Waiting[] {
  const group = useApp((state) => findGroup(state.groups, groupId));
  const entry = useApp((state) => findContact(state.contacts, groupId));
  const named = useApp(selectNamed);
  const me = useApp((state) => state.myIdentity);
  const blocked = useApp((state) => state.blockedPeers);
  const here = participants.map(({ did }) => did);
  return [...toDidSet([...(group?.members ?? []), ...(entry?.memberDids ?? [])])]
    .filter((did) => !includesDid(here, did) && !isBlocked(blocked, did))
    .map((did) => ({ did, name: senderDisplayName(did, named, me) }));
}
