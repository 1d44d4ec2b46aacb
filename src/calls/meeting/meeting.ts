/**
 * One meeting from the user's point of view, until they leave. When it ends, `signal` is aborted. Code that has awaited something has to
 * check `signal` before it goes on.
 */
import type { Services, Store } from '../../foundation/app';
import { normalizeDid } from '../../foundation/did';
import { createQueue, createQueues } from '../../foundation/queues';
import type { Did, GroupId } from '../../foundation/records';
import { translate } from '../../foundation/translate';
import { encodeGroupMeetingControl, type MeetingSignal } from '../../protocol/controls/meetingSignal';
import type { GroupMeetingSession } from './groupMeetingSession';
import type { MeetingBanner } from './meetingState';
import { forgetLeaveSignal, storeLeaveSignal } from './storedLeaveSignal';

const MEETING_SIGNAL_RETRY_INTERVAL_MS = 2_000;
/**
 * How many connections one member may open to the user, and within which time. This is limited because browsers allow only a few hundred
 * connections per page.
 */
const [MAX_CONNECTIONS_PER_MEMBER, CONNECTION_LIMIT_WINDOW_MS] = [5, 10_000];
/** Signals that the user has left, or ended the meeting, are retried for at most this long. */
const RETRY_MEETING_LEAVE_OR_END_SIGNAL_FOR_MS = 60_000;

type Action = MeetingSignal['action'];
type More = Partial<Pick<MeetingSignal, 'groupName' | 'hostName' | 'participants' | 'isSharingScreen' | 'ts'>>;

export type MeetingWire = {
  store: Store;
  services: Pick<Services, 'sendControl'> & { groupKeys: Pick<Services['groupKeys'], 'sendGroupMeta'> };
  now(): number;
};

export type Meeting = ReturnType<typeof createMeeting>;

export function createMeeting(about: MeetingBanner, myDid: Did, { store, services, now }: MeetingWire) {
  const end = new AbortController();
  const toGroup = createQueue();
  const inTurnOf = createQueues();
  /** For each participant, the time of the signal that began the current connection. Earlier signals belong to a former connection. */
  const connectionBeganAt = new Map<Did, number>();
  /** For each participant, the local times of the last connections, to limit how many one participant may open. */
  const connectedAt = new Map<Did, readonly number[]>();
  /** For each participant, the time of their last "join" signal. Earlier ones that still wait are ignored. */
  const joinedAt = new Map<Did, number>();
  let lastStamp = 0;

  /** Each signal gets a later time than the one before, so that the other participants can tell to which connection a signal belongs. */
  function nextTimestamp(): number {
    lastStamp = Math.max(lastStamp + 1, now());
    return lastStamp;
  }

  function encodeSignal(action: Action, about: MeetingBanner, more: Partial<MeetingSignal>): string {
    const { meetingId, groupId, mode, hostDid } = about;
    const senderName = store.get().myIdentity?.nickname || translate('common.me');
    const standard = { meetingId, groupId, mode, hostDid, senderDid: myDid, senderName, ts: nextTimestamp() };
    return encodeGroupMeetingControl({ action, ...standard, ...more });
  }

  const meeting = {
    about,
    signal: end.signal,
    end: () => end.abort(),
    session: undefined as GroupMeetingSession | undefined,

    /** Sends a signal to the group after the earlier ones, and retries it until it was sent or is outdated. */
    tellGroup(action: Action, more: More = {}): Promise<void> {
      const { about } = meeting;
      // A retried signal keeps the time of its first attempt. So a late "leave" does not remove a user who has rejoined since.
      const text = encodeSignal(action, about, more);
      const isFinal = action === 'leave' || action === 'end';
      const until = now() + RETRY_MEETING_LEAVE_OR_END_SIGNAL_FOR_MS;
      if (action === 'leave') storeLeaveSignal(myDid, about.groupId, text);
      else forgetLeaveSignal(about.groupId);
      const isStillValid = () =>
        store.get().myIdentity?.did === myDid && (isFinal ? now() < until : !end.signal.aborted);
      return toGroup(async () => {
        while (isStillValid()) {
          const isSent = await services.groupKeys.sendGroupMeta(about.groupId, text).catch(() => false);
          if (isSent && action === 'leave') forgetLeaveSignal(about.groupId);
          if (isSent) return;
          await new Promise((later) => setTimeout(later, MEETING_SIGNAL_RETRY_INTERVAL_MS));
        }
      });
    },

    /** Sends signals to one participant in order. Without a connection to the gateway, they are sent after the next login. */
    tellPeer(did: Did, action: Action, more: Pick<MeetingSignal, 'sdp' | 'candidate' | 'isSharingScreen'>): void {
      const text = encodeSignal(action, meeting.about, { targetDid: did, ...more });
      void inTurnOf(`out ${normalizeDid(did)}`, () => services.sendControl(did, text));
    },

    /** Sends a connection offer or answer to one participant. */
    sendDescription(did: Did, action: 'offer' | 'answer', sdp: string): void {
      meeting.tellPeer(did, action, { sdp });
      // A participant who has just joined missed the signal that the user shares their screen, so it is sent again.
      if (store.get().meetingUi?.isScreenSharing) meeting.tellPeer(did, 'screen_share', { isSharingScreen: true });
    },

    /** Handles the signals of each participant in order. */
    inTurnOf: (did: Did, job: () => Promise<void>): Promise<void> => inTurnOf(`in ${normalizeDid(did)}`, job),

    /**
     * Waits if this participant has connected too often in a short time. Of the "join" signals that arrive meanwhile, only the last one
     * counts.
     */
    async waitForConnectionLimit(did: Did): Promise<void> {
      const [first = 0, ...others] = connectedAt.get(normalizeDid(did)) ?? [];
      const wait = first + CONNECTION_LIMIT_WINDOW_MS - performance.now();
      if (others.length === MAX_CONNECTIONS_PER_MEMBER - 1 && wait > 0)
        await new Promise((done) => setTimeout(done, wait));
    },
    noteJoin: (did: Did, ts: number): void =>
      void joinedAt.set(normalizeDid(did), Math.max(ts, joinedAt.get(normalizeDid(did)) ?? ts)),
    hasJoinedSince: (did: Did, ts: number): boolean => ts < (joinedAt.get(normalizeDid(did)) ?? ts),

    isOld: (did: Did, ts: number): boolean =>
      ts < (connectionBeganAt.get(normalizeDid(did)) ?? Number.NEGATIVE_INFINITY),
    /**
     * Notes that a signal with the time `ts` begins a new connection to this participant. Returns false if the present connection is newer
     * than the signal.
     */
    noteNewConnection(did: Did, ts: number): boolean {
      if (ts <= (connectionBeganAt.get(normalizeDid(did)) ?? Number.NEGATIVE_INFINITY)) return false;
      connectionBeganAt.set(normalizeDid(did), ts);
      const former = connectedAt.get(normalizeDid(did)) ?? [];
      connectedAt.set(normalizeDid(did), [...former, performance.now()].slice(-MAX_CONNECTIONS_PER_MEMBER));
      return true;
    },
  };
  return meeting;
}

/** The id of a new meeting: the end of the group's id, the time and a random part. */
export const newMeetingId = (groupId: GroupId, now: number): string =>
  `meet-${groupId.slice(-8)}-${now}-${Math.random().toString(36).slice(2, 8)}`;
