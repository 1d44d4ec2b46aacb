/**
 * Group members for tests within one page. They have real connections, microphones and cameras, and their signals are passed on in memory.
 */
import { type AppState, createStore, type Store } from '../../../foundation/app';
import type { Did, GroupId, GroupRecord } from '../../../foundation/records';
import { emptyMessagingState } from '../../../messaging/state';
import { person } from '../../../messaging/testing/fixtures';
import { parsePeerControl } from '../../../protocol/controlMessage';
import type { MeetingSignal } from '../../../protocol/controls/meetingSignal';
import { emptyCallsState } from '../../callState';
import { createMeetings } from '../createMeetings';
import type { Meetings } from '../meetingServices';
import { emptyMeetingState } from '../meetingState';
import { createWhiteboardSyncHub, type WhiteboardSyncHub } from '../whiteboard/WhiteboardSyncHub';

export type Member = {
  name: string;
  did: Did;
  store: Store;
  meetings: Meetings;
  hub: WhiteboardSyncHub;
  toasts: string[];
  /** The notices about meetings that other members started. */
  notes: string[];
  /**
   * One entry for each send that was let out, however many members it goes to. Refused sends are
   * missing here.
   */
  sent: MeetingSignal[];
  /** Closes the member's page without sending anything. */
  vanish(): void;
};

export const TEAM_GROUP_ID: GroupId = 'did:quor:group:00000000000000aa';
export const OTHER_TEAM_GROUP_ID: GroupId = 'did:quor:group:00000000000000bb';
/**
 * In tests, a meeting's signals to the whole group take longer than those to one member. So a later signal can arrive first, as over a real
 * gateway.
 */
const [GROUP_SIGNAL_DELAY_MS, MEMBER_SIGNAL_DELAY_MS] = [30, 5];

/** `distance` is the delay of a member's signals in milliseconds. */
export function meetingPartners<const N extends string>(names: readonly N[], distance = (_name: string) => 0) {
  // Pads the name with zeros to 32 characters, so "a" and "a0" would get the same DID.
  const didOf = (name: string): Did => `did:quor:${name.padEnd(32, '0')}`;
  // The open pages by DID. Both sending to a group and delivery look here, so a closed page gets
  // nothing.
  const present = new Map<Did, Member>();
  // Shared by all pages and returned to the test. It is read anew on each use, so setting
  // `isOnline` or replacing `now` takes effect at once on pages that are already open.
  const world = { isOnline: true, now: () => Date.now() };
  const group = (id: GroupId): GroupRecord => ({
    ...{ id, name: id === TEAM_GROUP_ID ? 'Team' : 'Others', members: names.map(didOf), createdBy: didOf(names[0]!) },
    ...{ createdAt: 0, bannedDids: [], protocolVersion: 2, epoch: 1, muteAll: false },
  });

  // The delay is `least` plus the distances of sender and receiver. With distances of 100 and 20,
  // a group signal takes 30 + 100 + 20 = 150 ms, and one to a single member 125 ms.
  function arrive(from: Did, to: Did, text: string, threadDid: Did, least: number) {
    const ms = names.reduce((sum, name) => sum + ([from, to].includes(didOf(name)) ? distance(name) : 0), least);
    // Stamped when the signal is sent, so the receiver can see how long it was under way.
    const arrival = { senderDid: from, threadDid, fromMe: false, relayedAt: world.now() };
    // The receiver is looked up only on arrival. A page reopened in the meantime gets signals that
    // were sent to the former one.
    setTimeout(() => present.get(to)?.meetings.takeSignal(parsePeerControl(text) as MeetingSignal, arrival), ms);
  }

  /** Opens a page for a member. Their former page is closed. */
  function open(name: string): Member {
    const did = didOf(name);
    // Must happen before the new page is registered, because `vanish` deletes whatever page is
    // stored under this DID.
    present.get(did)?.vanish();
    // Every page has its own store and counts as a leading tab. The cast hides state fields that
    // are not set here, so code that reads another one gets undefined.
    const store = createStore({
      ...emptyMessagingState,
      ...emptyCallsState,
      ...emptyMeetingState,
      openSheets: [],
      isCryptoLeader: true,
      myIdentity: { did, nickname: name, createdAt: 0 },
      contacts: names.filter((other) => other !== name).map((other) => person(didOf(other), other)),
      groups: [group(TEAM_GROUP_ID), group(OTHER_TEAM_GROUP_ID)],
    } as unknown as AppState);
    const toasts: string[] = [];
    const notes: string[] = [];
    const sent: MeetingSignal[] = [];
    const hub = createWhiteboardSyncHub({ getMe: () => ({ did, name }), now: () => world.now() });
    let isHere = true;
    // Decides whether a signal gets out and also records it, so call it exactly once per send.
    const mayLeave = (text: string) => {
      if (isHere && world.isOnline) sent.push(parsePeerControl(text) as MeetingSignal);
      return isHere && world.isOnline;
    };
    const meetings = createMeetings({
      store,
      services: {
        session: null,
        toast: (text: string) => void toasts.push(text),
        whiteboardHub: hub,
        incoming: { met: (_did: Did, text: string) => void notes.push(text) },
        calls: { toggleMute: () => store.set('callUi', (call) => call && { ...call, muted: !call.muted }) },
        // A direct signal has the sender's DID as its thread, a group signal the group's ID.
        // "Sent" only means that delivery is scheduled.
        async sendControl(to, text) {
          if (!mayLeave(text)) return { outcome: 'failed' };
          arrive(did, to, text, did, MEMBER_SIGNAL_DELAY_MS);
          return { outcome: 'sent' };
        },
        groupKeys: {
          async sendGroupMeta(groupId, text) {
            if (!mayLeave(text)) return false;
            // Goes to every other open page without checking the group, which works because both
            // groups have the same members.
            for (const to of present.keys()) if (to !== did) arrive(did, to, text, groupId, GROUP_SIGNAL_DELAY_MS);
            return true;
          },
        },
      },
      getIceServers: async () => [],
      now: () => world.now(),
    });
    const stop = meetings.start();
    const member: Member = {
      ...{ name, did, store, meetings, hub, toasts, notes, sent },
      vanish() {
        // Comes before `stop`, so that anything sent during the shutdown is refused.
        isHere = false;
        present.delete(did);
        stop();
      },
    };
    present.set(did, member);
    return member;
  }
  // Opens all pages at once. After a later `open(name)`, the property of that name still holds the
  // closed page, so use the returned member.
  return { world, open, ...(Object.fromEntries(names.map((name) => [name, open(name)])) as Record<N, Member>) };
}
