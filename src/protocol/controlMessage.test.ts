import { expect, test } from 'vitest';
import type { MediaDescriptor } from '../foundation/records';
import {
  CONTROL_PREFIX,
  type ControlMessage,
  encodeCallControl,
  encodeCallLogControl,
  encodeDecryptFailControl,
  encodeDeliveredControl,
  encodeEditControl,
  encodeExpireControl,
  encodeGroupMeetingControl,
  encodeMomentsControl,
  encodeP2pDirectControl,
  encodePeerOfflineControl,
  encodeProfileControl,
  encodeReactionControl,
  encodeRecallControl,
  encodeReceiptControl,
  encodeSessionNoticeControl,
  encodeTypingControl,
  parseControlMessage,
  parsePeerControl,
} from './controlMessage';
import { parseMomentPost } from './moments';

const photo: MediaDescriptor = {
  type: 'media_v1',
  cid: 'c1',
  mime: 'image/jpeg',
  size: 5,
  name: 'a',
  key: 'k',
  iv: 'v',
};
const photoJson = JSON.stringify(photo);
const candidate = { candidate: 'candidate:1', sdpMid: '0', sdpMLineIndex: 0, usernameFragment: null };
const candidateJson = JSON.stringify(candidate);
const group = 'did:quor:group:0123456789abcdef';
const meeting = {
  action: 'join',
  meetingId: 'm',
  groupId: group,
  mode: 'audio',
  hostDid: 'h',
  senderDid: 's',
  participants: ['s'],
  ts: 5,
} as const satisfies Parameters<typeof encodeGroupMeetingControl>[0];

const written: [text: string, json: string, record: ControlMessage][] = [
  [
    encodeReceiptControl(12.7, group),
    `{"k":"receipt","upTo":12.7,"gid":"${group}"}`,
    { kind: 'receipt', upTo: 12, groupId: group },
  ],
  [
    encodeDeliveredControl(12.7, [[3, 9]]),
    '{"k":"delivered","upTo":12,"m":[[3,9]]}',
    { kind: 'delivered', upTo: 12, missing: [[3, 9]] },
  ],
  [encodeTypingControl(true), '{"k":"typing","active":true}', { kind: 'typing', active: true }],
  [
    encodeReactionControl(1.5, '12345678901234567890'),
    '{"k":"react","mid":1,"e":"1234567890123456"}',
    { kind: 'react', msgId: 1, emoji: '1234567890123456' },
  ],
  [encodeExpireControl(1e6), '{"k":"expire","ttl":604800}', { kind: 'expire', ttlSec: 604_800 }],
  [encodeProfileControl('  '), '{"k":"profile","n":"QuorUser","v":1}', { kind: 'profile', nickname: 'QuorUser' }],
  [
    encodeProfileControl(' Al ', photo),
    `{"k":"profile","n":"Al","av":${photoJson},"v":1}`,
    { kind: 'profile', nickname: 'Al', avatar: photo },
  ],
  [encodeRecallControl(7), '{"k":"recall","mid":7}', { kind: 'recall', msgId: 7 }],
  [encodeRecallControl(7, 9), '{"k":"recall","mid":7,"at":9}', { kind: 'recall', msgId: 7, madeAt: 9 }],
  [
    encodeEditControl(7, 'new', 9.5),
    '{"k":"edit","mid":7,"t":"new","at":9}',
    { kind: 'edit', msgId: 7, newText: 'new', editedAt: 9 },
  ],
  [
    encodeCallLogControl({ reason: 'ended_dur', mode: 'audio', durMs: -3 }),
    '{"k":"call_log","r":"ended_dur","mode":"audio","dur":0}',
    { kind: 'call_log', reason: 'ended_dur', mode: 'audio', durMs: 0 },
  ],
  [encodeSessionNoticeControl('auto'), '{"k":"sess","v":"auto"}', { kind: 'session_notice', variant: 'auto' }],
  [
    encodeDecryptFailControl('group', true),
    '{"k":"dec_fail","s":"group","h":1}',
    { kind: 'decrypt_fail', scope: 'group', hint: true },
  ],
  [encodePeerOfflineControl(' Bo '), '{"k":"peer_off","n":"Bo"}', { kind: 'peer_offline', name: 'Bo' }],
  [
    encodeCallControl({ action: 'ice', callId: 'c', mode: 'video', sdp: '', candidate, ts: 1.5 }),
    `{"k":"call","a":"ice","cid":"c","mode":"video","ice":${candidateJson},"ts":1.5}`,
    { kind: 'call', action: 'ice', callId: 'c', mode: 'video', candidate, ts: 1 },
  ],
  [
    encodeGroupMeetingControl(meeting),
    `{"k":"group_meeting","act":"join","mid":"m","gid":"${group}","m":"audio","hd":"h","sd":"s","pts":["s"],"ts":5}`,
    { kind: 'group_meeting', ...meeting },
  ],
  [
    encodeP2pDirectControl({ action: 'ping', sessionId: 'x'.repeat(100), timestamp: 0 }),
    `{"k":"p2p_direct","act":"ping","sid":"${'x'.repeat(64)}"}`,
    { kind: 'p2p_direct', action: 'ping', sessionId: 'x'.repeat(64) },
  ],
  [
    encodeMomentsControl({ action: 'like', postId: '', liked: true, name: 'Al', at: 3 }),
    '{"k":"moments","action":"like","postId":"","liked":true,"name":"Al","at":3}',
    { kind: 'moments', action: 'like', postId: '', liked: true, name: 'Al', at: 3 },
  ],
];
test.each(written)('the signal or notice %s is written and read back', (text, json, record) => {
  expect(text).toBe(CONTROL_PREFIX + json);
  expect(parseControlMessage(text)).toEqual(record);
});

const read = (fields: object) => parseControlMessage(CONTROL_PREFIX + JSON.stringify(fields));

test('invalid optional fields of a signal are dropped', () => {
  expect(read({ k: 'receipt', upTo: 1, gid: '  ' })).toEqual({ kind: 'receipt', upTo: 1 });
  expect(read({ k: 'profile', n: 'Al', av: { ...photo, mime: '' } })).toEqual({ kind: 'profile', nickname: 'Al' });
  expect(read({ k: 'react', mid: 1 })).toEqual({ kind: 'react', msgId: 1, emoji: '' });
  expect(read({ k: 'p2p_direct', act: 'ping', sid: 'x'.repeat(100) })).toMatchObject({ sessionId: 'x'.repeat(100) });
});

test('a meeting signal with long field names is read like one with short names', () => {
  const long = { k: 'group_meeting', action: 'start', meetingId: 7, groupId: group, pts: [1, {}, 'b'], gn: { a: 1 } };
  expect(read(long)).toMatchObject({ action: 'start', meetingId: '7', mode: 'audio', participants: ['1', 'b'] });
  expect(read(long)).toHaveProperty('groupName', undefined);
  expect(read({ ...long, action: 'ice', candidate })).toMatchObject({ action: 'ice', candidate });
});

test('if a friend sends too many Moments posts or pictures, only the allowed number is read', () => {
  const post = { id: 'p', authorDid: 'a', images: Array(12).fill(photo), likes: [{ did: 'b' }, { did: ' ' }], text: 5 };
  const feed = read({ k: 'moments', action: 'sync_resp', posts: Array(25).fill(post) });
  expect(feed).toMatchObject({ posts: { length: 20, 0: { text: '', images: { length: 9 }, likes: { length: 1 } } } });
  expect(read({ k: 'moments', action: 'post', post })).toMatchObject({ post: { likes: [], visibility: 'all' } });
});

test('the list of people who may see a post is never sent', () => {
  const post = parseMomentPost({ id: 'p', authorDid: 'a' }, false)!;
  const secret = { ...post, visibleDids: ['did:quor:friend'], excludedDids: ['did:quor:boss'] };
  const sent = [
    encodeMomentsControl({ action: 'post', post: secret }),
    encodeMomentsControl({ action: 'sync_resp', posts: [secret], at: 1 }),
  ];
  expect(sent.join()).not.toContain('did:quor');
  expect(sent.map(parseControlMessage)).toMatchObject([{ post: { id: 'p' } }, { posts: [{ id: 'p' }] }]);
});

test.each([
  ['a blank post id', { k: 'moments', action: 'delete', postId: ' ' }],
  ['a text in place of true or false', { k: 'typing', active: 'true' }],
  ['a blank nickname', { k: 'profile', n: ' ' }],
  ['an unknown reason for the end of a call', { k: 'call_log', r: 'bored' }],
  ['no id for a call', { k: 'call', a: 'invite', cid: '' }],
  ['no group for a meeting', { k: 'group_meeting', act: 'join', mid: 'm' }],
  ['a very long meeting id', { k: 'group_meeting', act: 'start', mid: 'm'.repeat(501), gid: group }],
  ['a kind with the name of a built-in property', { k: 'constructor' }],
])('a signal is refused if it has %s', (_what, fields) => expect(read(fields)).toBe(null));

test('a peer cannot send notices that only this app may write, and invalid signals are never shown', () => {
  const cases = [
    'hi',
    encodeTypingControl(false),
    encodeSessionNoticeControl('peer'),
    `${CONTROL_PREFIX}{"k":"future"}`,
    `${CONTROL_PREFIX}[]`,
  ];
  expect(cases.map(parsePeerControl)).toEqual([
    null,
    { kind: 'typing', active: false },
    { kind: 'refused', name: 'sess' },
    { kind: 'refused', name: 'future' },
    { kind: 'refused', name: 'unreadable' },
  ]);
});
