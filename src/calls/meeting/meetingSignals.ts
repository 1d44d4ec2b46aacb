/**
 * Handles the signals that members of a group send about their meetings. There is no meeting server: each app builds its own list of
 * participants from these signals, and each participant offers a connection to a newcomer.
 *
 * A group has one meeting, even if several members started it at the same moment: a "start" from another member connects like a "join".
 * Nobody has to change to another member's meeting, so a member cannot take a meeting over by claiming to have started earlier. A host's
 * "end" ends the meeting only for the host and for those who joined by the host's banner.
 */
import { includesDid, isGroupDid, normalizeDid, sameDid } from '../../foundation/did';
import { groupDisplayName } from '../../foundation/displayNames';
import type { Did } from '../../foundation/records';
import { findGroup } from '../../messaging/contactList';
import { isBlocked } from '../../messaging/contacts/blocklist';
import { nameFromSignal } from '../../messaging/selectNamed';
import type { MeetingSignal } from '../../protocol/controls/meetingSignal';
import { isGroupMember } from '../../protocol/groups/roles';
import { MAX_MEETING_REMOTE_PEERS } from './groupMeetingSession';
import type { Meeting } from './meeting';
import type { MeetingRoom } from './meetingRoom';
import type { MeetingArrival, Meetings } from './meetingServices';
import { type MeetingBanner, type MeetingParticipant, withoutScreenOf } from './meetingState';

const MAX_REMEMBERED_MEETING_STARTS_AND_ENDS = 1_000;
/**
 * If a host has sent no "start" signal for this long, their meeting may be over. While a meeting runs, its host repeats the signal for each
 * new participant.
 */
const MEETING_MAY_BE_OVER_AFTER_LAST_START_SIGNAL_MS = 60_000;
/** Deletes the oldest of the remembered meetings if there are too many. */
function dropOldest(all: Map<string, unknown> | Set<string>) {
  if (all.size > MAX_REMEMBERED_MEETING_STARTS_AND_ENDS) all.delete(all.keys().next().value!);
}

/** Returns the function that handles meeting signals. For each new meeting, it calls `tellOf`, which notifies the user. */
export function createMeetingSignals(
  room: MeetingRoom,
  tellOf: (banner: MeetingBanner) => void,
): Meetings['takeSignal'] {
  const { store, now, banners, current, change, tearDown, announce, removeParticipant } = room;
  const me = () => store.get().myIdentity?.did ?? '';

  /** For each meeting, the times at which the gateway accepted its first and its last "start" signal. */
  const announced = new Map<string, { first: number; last: number }>();
  function noteAnnounced(meetingId: string, times: { first: number; last: number }) {
    dropOldest(announced.set(meetingId, times));
    return times;
  }
  /** Meetings that have ended, each with the member who ended it. */
  const ended = new Set<string>();
  const endOf = (meetingId: string, hostDid: Did) => `${meetingId} ${normalizeDid(hostDid)}`;

  const nameOf = (did: Did, given?: string) => nameFromSignal(store.get(), did, given);

  function handleStart(signal: MeetingSignal, { senderDid, relayedAt }: MeetingArrival) {
    const groupId = normalizeDid(signal.groupId);
    const { meetingId, mode, participants = [senderDid] } = signal;
    // If the "end" signal has arrived before "start", the meeting is over. Signals can overtake each other while one of them waits for a
    // group key.
    if (!sameDid(senderDid, signal.hostDid) || ended.has(endOf(meetingId, senderDid))) return;
    const banner: MeetingBanner = {
      ...{ meetingId, groupId, mode, hostDid: senderDid, hostName: nameOf(senderDid, signal.hostName) },
      ...{ groupName: groupDisplayName(findGroup(store.get().groups, groupId)?.name || signal.groupName) },
      ...{ participantCount: Math.max(1, participants.length), countsMe: includesDid(participants, me()) },
      startedAt: signal.ts,
    };
    showBanner(banner, relayedAt);
    const meeting = current();
    const isAnother = meeting?.about.groupId === groupId && meeting.about.meetingId !== meetingId;
    if (isAnother && now() - relayedAt < MEETING_MAY_BE_OVER_AFTER_LAST_START_SIGNAL_MS)
      enqueueParticipantSignal(meeting, { ...signal, action: 'join' });
  }

  /**
   * Shows the banner of a meeting, unless the group already has one from another host. The host of the shown banner can end the meeting for
   * everybody who joins by it, so other members must not replace it: their signals only update the number of participants. If the first
   * host has sent no signal for a while, their page may be closed, so the new banner replaces theirs. If that host is still there, their
   * app answers, and their banner returns.
   */
  function showBanner(banner: MeetingBanner, at: number) {
    const { groupId, meetingId, hostDid, participantCount, countsMe } = banner;
    const heard = announced.get(meetingId);
    const { first } = noteAnnounced(meetingId, { first: heard?.first ?? at, last: at });
    const known = banners.get(groupId);
    const isBlockedHost = (did: Did) => isBlocked(store.get().blockedPeers, did);
    if (known && !sameDid(known.hostDid, hostDid)) {
      if (isBlockedHost(hostDid)) return;
      // If the present banner was stored before the page was opened, this page does not know when its meeting was announced. Then that
      // meeting counts as the oldest.
      const former = announced.get(known.meetingId) ?? noteAnnounced(known.meetingId, { first: 0, last: 0 });
      const isReplaced =
        first < former.first || (!heard && at - former.last > MEETING_MAY_BE_OVER_AFTER_LAST_START_SIGNAL_MS);
      const isInUse = known.participantCount > 0 && !isBlockedHost(known.hostDid) && !isReplaced;
      if (isInUse || current()?.about.groupId === groupId) return banners.put({ ...known, participantCount, countsMe });
    }
    banners.put(banner);
    if (known?.meetingId !== meetingId) tellOf(banner);
  }

  function handleEnd(signal: MeetingSignal, senderDid: Did): void {
    const { meetingId, groupId, ts } = signal;
    dropOldest(ended.add(endOf(meetingId, senderDid)));
    banners.removeWhere((banner) => banner.meetingId === meetingId && sameDid(banner.hostDid, senderDid));
    const meeting = current();
    if (!meeting || !sameDid(meeting.about.groupId, groupId)) return;
    const { hostDid, startedAt } = meeting.about;
    // The host's "end" only counts if it was sent after the start of the user's meeting. This is decided by the times of both signals,
    // which are from the host's clock. The ids of the meetings may differ, because a host who reloaded the page may have started the
    // meeting again under a new id.
    if (sameDid(hostDid, senderDid) && ts >= startedAt) tearDown(meeting);
    else enqueueParticipantSignal(meeting, { ...signal, action: 'leave' });
  }

  /**
   * Updates the number of participants on the meeting's banner. After the host has left, only the "leave" signals of the other participants
   * tell this number.
   */
  function handleLeave({ groupId, participants }: MeetingSignal): void {
    const banner = banners.get(groupId);
    if (!participants || !banner) return;
    const isHere = sameDid(current()?.about.groupId, groupId);
    const left = participants.filter((did) => isHere || !sameDid(did, me())).length;
    banners.put({ ...banner, participantCount: Math.min(banner.participantCount, left) });
  }

  /** Adds the sender of a signal to the participants. Returns false if the meeting is full. */
  function addParticipant(meeting: Meeting, { senderDid, senderName, action, mode }: MeetingSignal): boolean {
    const others = store.get().meetingUi!.participants.filter(({ did }) => !sameDid(did, senderDid));
    if (others.length > MAX_MEETING_REMOTE_PEERS) {
      const what = action === 'join' ? 'newcomer join' : 'incoming offer';
      console.warn(`[GroupMeeting] Rejecting ${what} — max participants reached:`, senderDid);
      return false;
    }
    const did = normalizeDid(senderDid);
    const connecting: MeetingParticipant = {
      ...{ did, name: nameOf(did, senderName), stream: null, connectionState: 'connecting', mode },
    };
    change(meeting, (old) => ({
      ...withoutScreenOf(old, did),
      participants: old.participants.some((one) => sameDid(one.did, did))
        ? old.participants.map((one) => (sameDid(one.did, did) ? connecting : one))
        : [...old.participants, connecting],
    }));
    announce(meeting);
    return true;
  }

  async function handleParticipantSignal(meeting: Meeting, signal: MeetingSignal): Promise<void> {
    const { action, senderDid, targetDid, sdp, candidate, ts } = signal;
    if (action === 'join' || action === 'offer') await meeting.waitForConnectionLimit(senderDid);
    const { session } = meeting;
    // Ignore the signal if the meeting has ended while the signal waited, or if the user has not joined yet, because their microphone is
    // still being opened.
    if (!session || meeting !== current() || !store.get().meetingUi || meeting.isOld(senderDid, ts)) return;
    if (action === 'join' && meeting.hasJoinedSince(senderDid, ts)) return;
    if (action === 'join') {
      if (meeting.noteNewConnection(senderDid, ts) && addParticipant(meeting, signal))
        await session.createOfferForPeer(senderDid, (sdp) => meeting.sendDescription(senderDid, 'offer', sdp));
    } else if (action === 'leave') {
      meeting.noteNewConnection(senderDid, ts);
      removeParticipant(meeting, senderDid);
    } else if (action === 'screen_share') {
      change(meeting, (old) => {
        if (!signal.isSharingScreen) return withoutScreenOf(old, senderDid);
        const sharer = old.participants.find(({ did }) => sameDid(did, senderDid));
        return sharer ? { screenSharingDid: sharer.did } : {};
      });
    } else if (targetDid && !sameDid(targetDid, me())) return;
    else if (action === 'offer' && sdp) {
      if (
        session.takesOfferFrom(senderDid) &&
        meeting.noteNewConnection(senderDid, ts) &&
        addParticipant(meeting, signal)
      )
        await session.acceptOfferFromPeer(senderDid, sdp, (sdp) => meeting.sendDescription(senderDid, 'answer', sdp));
    } else if (action === 'answer' && sdp) await session.applyAnswerFromPeer(senderDid, sdp);
    else if (action === 'ice' && candidate) await session.addIceForPeer(senderDid, candidate);
  }

  function enqueueParticipantSignal(meeting: Meeting, signal: MeetingSignal): void {
    const { senderDid, action, ts } = signal;
    // No connection to blocked people, because it would show them this device's network address.
    if (isBlocked(store.get().blockedPeers, senderDid)) return;
    if (action === 'join') meeting.noteJoin(senderDid, ts);
    void meeting
      .inTurnOf(senderDid, () => handleParticipantSignal(meeting, signal))
      .catch((error: unknown) => {
        if (!meeting.signal.aborted) console.warn(`[GroupMeeting] ${action} failed:`, senderDid, error);
      });
  }

  return (signal, arrival) => {
    const { senderDid, threadDid, fromMe } = arrival;
    const { groups, isCryptoLeader } = store.get();
    if (fromMe || !me() || !isCryptoLeader) return;
    if (!sameDid(senderDid, signal.senderDid))
      return console.warn('[GroupMeeting] Dropping spoofed meeting signal sender:', senderDid);
    const isElsewhere = isGroupDid(threadDid) && !sameDid(threadDid, signal.groupId);
    if (isElsewhere || !isGroupMember(findGroup(groups, signal.groupId), senderDid))
      return console.warn('[GroupMeeting] Dropping meeting signal from non-member:', senderDid);
    if (signal.action === 'start') return handleStart(signal, arrival);
    if (signal.action === 'end') return handleEnd(signal, senderDid);
    if (signal.action === 'leave') handleLeave(signal);

    const meeting = current();
    if (meeting && sameDid(meeting.about.groupId, signal.groupId)) enqueueParticipantSignal(meeting, signal);
  };
}
