/** One meeting as this user takes part in it, from the wish to its end. Whoever waits on its behalf asks `signal` afterwards. */
import type { Services, Store } from '../../foundation/app';
import { normalizeDid } from '../../foundation/did';
import { createQueue, createQueues } from '../../foundation/queues';
import type { Did, GroupId } from '../../foundation/records';
import { translate } from '../../foundation/translate';
import { encodeGroupMeetingControl, type MeetingSignal } from '../../protocol/controls/meetingSignal';
import { forgetFarewell, noteFarewell } from './farewell';
import type { GroupMeetingSession } from './groupMeetingSession';
import type { MeetingBanner } from './meetingState';

const REPEAT_AFTER_MS = 2_000;
/** So many connections to the same person within so long: browsers open only some hundred before they clear up. */
const [MOST_CONNECTIONS, CONNECTIONS_WITHIN_MS] = [5, 10_000];
/** So long the others may still be told that somebody has gone. */
const FAREWELL_MS = 60_000;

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
  /** When each of the others sent what their present connection began with. What is older belongs to a former one. */
  const since = new Map<Did, number>();
  /** When the last connections to each of them began, by this device's own time, and when they last said that they join. */
  const connectedAt = new Map<Did, readonly number[]>();
  const joinedAt = new Map<Did, number>();
  let lastStamp = 0;

  /** Later than all before, so that the others can tell what belongs to which connection. */
  function stamp(): number {
    lastStamp = Math.max(lastStamp + 1, now());
    return lastStamp;
  }

  function write(action: Action, about: MeetingBanner, more: Partial<MeetingSignal>): string {
    const { meetingId, groupId, mode, hostDid } = about;
    const senderName = store.get().myIdentity?.nickname || translate('common.me');
    const standard = { meetingId, groupId, mode, hostDid, senderDid: myDid, senderName, ts: stamp() };
    return encodeGroupMeetingControl({ action, ...standard, ...more });
  }

  const meeting = {
    about,
    signal: end.signal,
    end: () => end.abort(),
    session: undefined as GroupMeetingSession | undefined,

    /** One after the other, each until the gateway has it or it is no longer true. */
    tellGroup(action: Action, more: More = {}): Promise<void> {
      const { about } = meeting;
      // With the time of now: somebody who is back by then has not left after that.
      const text = write(action, about, more);
      const isFarewell = action === 'leave' || action === 'end';
      const until = now() + FAREWELL_MS;
      if (action === 'leave') noteFarewell(myDid, about.groupId, text);
      else forgetFarewell(about.groupId);
      const isTrue = () => store.get().myIdentity?.did === myDid && (isFarewell ? now() < until : !end.signal.aborted);
      return toGroup(async () => {
        while (isTrue()) {
          const isSent = await services.groupKeys.sendGroupMeta(about.groupId, text).catch(() => false);
          if (isSent && action === 'leave') forgetFarewell(about.groupId);
          if (isSent) return;
          await new Promise((later) => setTimeout(later, REPEAT_AFTER_MS));
        }
      });
    },

    /** In this order, with the next login where there is no connection. */
    tellPeer(did: Did, action: Action, more: Pick<MeetingSignal, 'sdp' | 'candidate' | 'isSharingScreen'>): void {
      const text = write(action, meeting.about, { targetDid: did, ...more });
      void inTurnOf(`out ${normalizeDid(did)}`, () => services.sendControl(did, text));
    },

    /** This side of a connection. */
    describeTo(did: Did, action: 'offer' | 'answer', sdp: string): void {
      meeting.tellPeer(did, action, { sdp });
      // They were not there when the others were told.
      if (store.get().meetingUi?.isScreenSharing) meeting.tellPeer(did, 'screen_share', { isSharingScreen: true });
    },

    /** What one participant says is done in its order. */
    inTurnOf: (did: Did, job: () => Promise<void>): Promise<void> => inTurnOf(`in ${normalizeDid(did)}`, job),

    /** Somebody who says without end that they join waits, and only their last word counts then. */
    async untilConnectable(did: Did): Promise<void> {
      const [first = 0, ...others] = connectedAt.get(normalizeDid(did)) ?? [];
      const wait = first + CONNECTIONS_WITHIN_MS - performance.now();
      if (others.length === MOST_CONNECTIONS - 1 && wait > 0) await new Promise((done) => setTimeout(done, wait));
    },
    noteJoin: (did: Did, ts: number): void =>
      void joinedAt.set(normalizeDid(did), Math.max(ts, joinedAt.get(normalizeDid(did)) ?? ts)),
    hasJoinedSince: (did: Did, ts: number): boolean => ts < (joinedAt.get(normalizeDid(did)) ?? ts),

    isOld: (did: Did, ts: number): boolean => ts < (since.get(normalizeDid(did)) ?? Number.NEGATIVE_INFINITY),
    /** False for a signal that has come before. */
    beginAnew(did: Did, ts: number): boolean {
      if (ts <= (since.get(normalizeDid(did)) ?? Number.NEGATIVE_INFINITY)) return false;
      since.set(normalizeDid(did), ts);
      const former = connectedAt.get(normalizeDid(did)) ?? [];
      connectedAt.set(normalizeDid(did), [...former, performance.now()].slice(-MOST_CONNECTIONS));
      return true;
    },
  };
  return meeting;
}

/** Named by its group, its time and chance. */
export const newMeetingId = (groupId: GroupId, now: number): string =>
  `meet-${groupId.slice(-8)}-${now}-${Math.random().toString(36).slice(2, 8)}`;
