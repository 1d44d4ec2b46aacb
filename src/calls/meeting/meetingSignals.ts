/**
 * What the members of a group say about their meetings. Everybody keeps their own picture of a meeting and learns of the others by
 * these signals alone: whoever is in it offers a connection to whoever joins.
 */
import { includesDid, isGroupDid, normalizeDid, sameDid } from '../../foundation/did';
import { groupDisplayName } from '../../foundation/displayNames';
import type { Did } from '../../foundation/records';
import { findGroup } from '../../messaging/contactList';
import { isBlocked } from '../../messaging/contacts/blocklist';
import { nameFromSignal } from '../../messaging/selectNamed';
import type { MeetingSignal } from '../../protocol/controls/meetingSignal';
import { isGroupMember } from '../../protocol/groups/roles';
import { createCrossingMeetings, type MeetingRoom } from './crossingMeetings';
import { MAX_MEETING_REMOTE_PEERS } from './groupMeetingSession';
import type { Meeting } from './meeting';
import type { MeetingArrival, Meetings } from './meetingServices';
import { type MeetingBanner, withoutScreenOf } from './meetingState';

const MOST_REMEMBERED = 1_000;
/** The latest ones. */
function remember(all: Map<string, unknown> | Set<string>) {
  if (all.size > MOST_REMEMBERED) all.delete(all.keys().next().value!);
}

/** `tellOf` is called for each meeting that the user had not heard of. */
export function createMeetingSignals(
  room: MeetingRoom,
  tellOf: (banner: MeetingBanner) => void,
): Meetings['takeSignal'] {
  const { store, banners, current, change, tearDown, announce, moveTo, removeParticipant } = room;
  const me = () => store.get().myIdentity?.did ?? '';

  const crossing = createCrossingMeetings(room);

  /** Who was the first to announce each meeting, and when the gateway took that. */
  const hosts = new Map<string, { did: Did; at: number }>();
  /** Each with whoever said so. */
  const ended = new Set<string>();
  const endOf = (meetingId: string, hostDid: Did) => `${meetingId} ${normalizeDid(hostDid)}`;

  const nameOf = (did: Did, given?: string) => nameFromSignal(store.get(), did, given);

  function takeStart(signal: MeetingSignal, { senderDid, relayedAt }: MeetingArrival) {
    const groupId = normalizeDid(signal.groupId);
    const { meetingId, mode, participants = [senderDid] } = signal;
    const known = banners.get(groupId);
    if (!sameDid(senderDid, signal.hostDid)) return;
    const isNew = !hosts.has(meetingId) && known?.meetingId !== meetingId;
    const host = hosts.get(meetingId) ?? {
      did: known?.meetingId === meetingId ? known.hostDid : senderDid,
      at: relayedAt,
    };
    remember(hosts.set(meetingId, host));
    // An end may overtake what was said before, which may have waited for a key.
    if (!sameDid(host.did, senderDid) || ended.has(endOf(meetingId, senderDid))) return;
    const banner: MeetingBanner = {
      ...{ meetingId, groupId, mode, hostDid: senderDid, hostName: nameOf(senderDid, signal.hostName) },
      ...{ groupName: groupDisplayName(findGroup(store.get().groups, groupId)?.name || signal.groupName) },
      ...{ participantCount: Math.max(1, participants.length), countsMe: includesDid(participants, me()) },
      // As it is: both sides compare the same two.
      startedAt: signal.ts,
    };
    const about = current()?.about;
    const { blockedPeers } = store.get();
    // The meeting of somebody whom the user has blocked may be the group's, unless there is another one.
    const isHidden = known && isBlocked(blockedPeers, senderDid) && !isBlocked(blockedPeers, known.hostDid);
    if (!isHidden && (about?.groupId !== groupId || about.meetingId === meetingId)) banners.put(banner);
    crossing.hear(banner, relayedAt, host.at);
    if (isNew) tellOf(banner);
  }

  function takeEnd({ meetingId }: MeetingSignal, senderDid: Did): void {
    remember(ended.add(endOf(meetingId, senderDid)));
    const isOver = (banner: MeetingBanner) => banner.meetingId === meetingId && sameDid(banner.hostDid, senderDid);
    banners.removeWhere(isOver);
    crossing.forget(isOver);
    const meeting = current();
    if (!meeting || !isOver(meeting.about)) return;
    const next = crossing.next(meeting.about);
    if (next) void moveTo(next);
    else tearDown(meeting);
  }

  /** Once the host is gone, nobody else tells those outside how many are left. */
  function takeLeave({ groupId, meetingId, participants }: MeetingSignal): void {
    const banner = banners.get(groupId);
    if (!participants || banner?.meetingId !== meetingId) return;
    const isHere = current()?.about.meetingId === meetingId;
    const left = participants.filter((did) => isHere || !sameDid(did, me())).length;
    banners.put({ ...banner, participantCount: Math.min(banner.participantCount, left) });
  }

  /** False when there is no room. */
  function list(meeting: Meeting, { senderDid, senderName, action }: MeetingSignal): boolean {
    const others = store.get().meetingUi!.participants.filter(({ did }) => !sameDid(did, senderDid));
    if (others.length > MAX_MEETING_REMOTE_PEERS) {
      const what = action === 'join' ? 'newcomer join' : 'incoming offer';
      console.warn(`[GroupMeeting] Rejecting ${what} — max participants reached:`, senderDid);
      return false;
    }
    const did = normalizeDid(senderDid);
    const connecting = { did, name: nameOf(did, senderName), stream: null, connectionState: 'connecting' as const };
    change(meeting, (old) => ({
      ...withoutScreenOf(old, did),
      participants: old.participants.some((one) => sameDid(one.did, did))
        ? old.participants.map((one) => (sameDid(one.did, did) ? connecting : one))
        : [...old.participants, connecting],
    }));
    announce(meeting);
    return true;
  }

  async function takeFromParticipant(meeting: Meeting, signal: MeetingSignal): Promise<void> {
    const { action, senderDid, targetDid, sdp, candidate, ts } = signal;
    if (action === 'join' || action === 'offer') await meeting.untilConnectable(senderDid);
    const { session, about } = meeting;
    // Meanwhile it may be over, or have become another one.
    const isMeant = meeting === current() && about.meetingId === signal.meetingId && store.get().meetingUi;
    if (!session || !isMeant || meeting.isOld(senderDid, ts)) return;
    if (action === 'join' && meeting.hasJoinedSince(senderDid, ts)) return;
    if (action === 'join') {
      if (meeting.beginAnew(senderDid, ts) && list(meeting, signal))
        await session.createOfferForPeer(senderDid, (sdp) => meeting.describeTo(senderDid, 'offer', sdp));
    } else if (action === 'leave') {
      meeting.beginAnew(senderDid, ts);
      removeParticipant(meeting, senderDid);
    } else if (action === 'screen_share') {
      change(meeting, (old) => {
        if (!signal.isSharingScreen) return withoutScreenOf(old, senderDid);
        const sharer = old.participants.find(({ did }) => sameDid(did, senderDid));
        return sharer ? { screenSharingDid: sharer.did } : {};
      });
    } else if (targetDid && !sameDid(targetDid, me())) return;
    else if (action === 'offer' && sdp) {
      if (session.takesOfferFrom(senderDid) && meeting.beginAnew(senderDid, ts) && list(meeting, signal))
        await session.acceptOfferFromPeer(senderDid, sdp, (sdp) => meeting.describeTo(senderDid, 'answer', sdp));
    } else if (action === 'answer' && sdp) await session.applyAnswerFromPeer(senderDid, sdp);
    else if (action === 'ice' && candidate) await session.addIceForPeer(senderDid, candidate);
  }

  return (signal, arrival) => {
    const { senderDid, threadDid, fromMe } = arrival;
    const { blockedPeers, groups, isCryptoLeader } = store.get();
    if (fromMe || !me() || !isCryptoLeader) return;
    if (!sameDid(senderDid, signal.senderDid))
      return console.warn('[GroupMeeting] Dropping spoofed meeting signal sender:', senderDid);
    const isElsewhere = isGroupDid(threadDid) && !sameDid(threadDid, signal.groupId);
    if (isElsewhere || !isGroupMember(findGroup(groups, signal.groupId), senderDid))
      return console.warn('[GroupMeeting] Dropping meeting signal from non-member:', senderDid);
    if (signal.action === 'start') return takeStart(signal, arrival);
    if (signal.action === 'end') return takeEnd(signal, senderDid);
    if (signal.action === 'leave') takeLeave(signal);

    const meeting = current();
    const isMeant = meeting?.about.meetingId === signal.meetingId && sameDid(meeting.about.groupId, signal.groupId);
    // Whoever is offered a connection learns the address of this device.
    if (!isMeant || isBlocked(blockedPeers, senderDid)) return;
    if (signal.action === 'join') meeting.noteJoin(senderDid, signal.ts);
    void meeting
      .inTurnOf(senderDid, () => takeFromParticipant(meeting, signal))
      .catch((error: unknown) => {
        if (!meeting.signal.aborted) console.warn(`[GroupMeeting] ${signal.action} failed:`, senderDid, error);
      });
  };
}
