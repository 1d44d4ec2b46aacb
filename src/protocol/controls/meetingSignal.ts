/** The signals between members of a group meeting. Most fields can have a short or a long name. */
import { MAX_PERSON_NAME_LENGTH_IN_MESSAGES } from '../../foundation/nickname';
import {
  type Fields,
  readAsText,
  readBoolean,
  readDid,
  readGroupId,
  readLine,
  readList,
  readOneOf,
  readTime,
} from '../../foundation/readers';
import type { Did, GroupId, Time } from '../../foundation/records';
import { readCandidate } from './callSignal';
import { CONTROL_PREFIX, controlFields } from './encodeControl';
import type { CallMode } from './localNotices';

const MEETING_SIGNAL_ACTIONS = [
  'start',
  'join',
  'leave',
  'end',
  'offer',
  'answer',
  'ice',
  'state_sync',
  'screen_share',
] as const;
const MAX_PARTICIPANTS_READ_FROM_MEETING_SIGNAL = 1_000;
/** Limits the length of meeting ids, because devices remember many of them. */
const MAX_MEETING_ID_LENGTH = 500;

export type MeetingSignal = {
  kind: 'group_meeting';
  action: (typeof MEETING_SIGNAL_ACTIONS)[number];
  meetingId: string;
  groupId: GroupId;
  groupName?: string;
  mode: CallMode;
  hostDid: Did;
  hostName?: string;
  senderDid: Did;
  senderName?: string;
  targetDid?: Did;
  participants?: Did[];
  sdp?: string;
  candidate?: RTCIceCandidateInit;
  isSharingScreen?: boolean;
  ts: Time;
};

/** The JSON of a meeting signal. `encodeGroupMeetingControl` puts the prefix of all signals before it. */
export const encodeGroupMeetingPayload = (signal: Omit<MeetingSignal, 'kind' | 'ts'> & { ts?: Time }): string =>
  controlFields('group_meeting', {
    act: signal.action,
    mid: signal.meetingId,
    gid: signal.groupId,
    gn: signal.groupName,
    m: signal.mode,
    hd: signal.hostDid,
    hn: signal.hostName,
    sd: signal.senderDid,
    sn: signal.senderName,
    td: signal.targetDid,
    pts: signal.participants,
    sdp: signal.sdp,
    cand: signal.candidate,
    ss: signal.isSharingScreen,
    ts: signal.ts || Date.now(),
  });

export const encodeGroupMeetingControl = (signal: Parameters<typeof encodeGroupMeetingPayload>[0]): string =>
  CONTROL_PREFIX + encodeGroupMeetingPayload(signal);

export function parseMeetingSignal(fields: Fields): MeetingSignal | null {
  const required = (short: string, long: string) => readAsText(fields[short] ?? fields[long]) ?? '';
  const optional = (short: string, long = short) =>
    readAsText(fields[short] || undefined) || readAsText(fields[long] || undefined) || undefined;
  const didOf = (value: unknown) => readDid(readAsText(value));
  const name = (short: string, long: string) => readLine(optional(short, long), MAX_PERSON_NAME_LENGTH_IN_MESSAGES);

  const action = readOneOf(fields.act ?? fields.action, MEETING_SIGNAL_ACTIONS);
  const [meetingId, groupId] = [required('mid', 'meetingId'), readGroupId(fields.gid ?? fields.groupId)];
  if (!action || !meetingId || meetingId.length > MAX_MEETING_ID_LENGTH || !groupId) return null;
  return {
    kind: 'group_meeting',
    action,
    meetingId,
    groupId,
    groupName: name('gn', 'groupName'),
    mode: (fields.m ?? fields.mode) === 'video' ? 'video' : 'audio',
    hostDid: readDid(required('hd', 'hostDid')) ?? '',
    hostName: name('hn', 'hostName'),
    senderDid: readDid(required('sd', 'senderDid')) ?? '',
    senderName: name('sn', 'senderName'),
    targetDid: readDid(optional('td', 'targetDid')),
    participants:
      readList(fields.pts, MAX_PARTICIPANTS_READ_FROM_MEETING_SIGNAL, didOf) ??
      readList(fields.participants, MAX_PARTICIPANTS_READ_FROM_MEETING_SIGNAL, didOf),
    sdp: optional('sdp'),
    candidate: readCandidate(fields.cand ?? fields.candidate),
    isSharingScreen: readBoolean(fields.ss) ?? readBoolean(fields.isSharingScreen),
    ts: readTime(fields.ts) ?? Date.now(),
  };
}
