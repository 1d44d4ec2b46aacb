/** One example of each kind of message and signal that apps send each other, for tests that change them at random. */
import type { Did, GroupId, MessageId } from '../../foundation/records';
import type { TestUser } from '../../messaging/testing/testUser';
import * as controls from '../../protocol/controlMessage';
import type { PeerTag } from '../../protocol/controls/controlTags';
import { encodeWirePacket, type FileManifest, type WirePacket } from '../../protocol/fileOffer';
import * as payloads from '../../protocol/groups/groupPayloads';
import { encodeRichMessage } from '../../protocol/messageEnvelope';
import type { StructuredBody } from '../../protocol/structuredBody';

/** What an example message may refer to: people, a group, a message and a post. */
export type Scene = {
  writer: TestUser;
  reader: Did;
  /** A third person, who neither writes nor reads the example message. */
  other: Did;
  group: GroupId;
  /** The id of a message that `reader` has received before. */
  msgId: MessageId;
  /** The id of a post in Moments whose author is `reader`. */
  postId: string;
};
type Example = (scene: Scene) => string | readonly string[];

const NOW = Date.now();
const chainId = 'x'.repeat(22);
const photo = { type: 'media_v1', cid: 'a'.repeat(64), mime: 'image/png', size: 5, name: 'a.png', w: 4, h: 3 } as const;
const media = { ...photo, key: 'b'.repeat(64), iv: 'c'.repeat(24) } as const;
const candidate = { candidate: 'candidate:1 1 udp 1 1.2.3.4 5 typ host', sdpMid: '0', sdpMLineIndex: 0 };
const fileId = `hv_p2p_5_${'0'.repeat(16)}`;
const manifestOf = (writer: TestUser): FileManifest => ({
  ...{ fileId, fileName: 'a', fileSize: 5, mimeType: 'text/plain', chunkSize: 65_536, totalChunks: 1 },
  ...{ fileChecksum: '0'.repeat(64), encryptionKeyHex: '0'.repeat(64) },
  ...{ senderDid: writer.did, senderNickname: writer.name, createdAt: NOW },
});

/** If a kind of message or signal has no example here or in the tables below, the compiler reports it. */
const signals: { [T in PeerTag]: Example } = {
  receipt: ({ msgId, group }) =>
    [undefined, group].map((id) =>
      controls.encodeReceiptControl(msgId, id, { missing: [[1, msgId]], unseen: [msgId] }),
    ),
  delivered: ({ msgId }) => controls.encodeDeliveredControl(msgId, [[1, msgId]]),
  gap_closed: ({ msgId, group }) =>
    [undefined, group].map((id) => controls.encodeGapClosedControl([[1, msgId]], id, msgId)),
  typing: () => controls.encodeTypingControl(true),
  react: ({ msgId, reader }) => controls.encodeReactionControl(msgId, '👍', reader),
  expire: () => controls.encodeExpireControl(30, NOW),
  profile: ({ writer }) => controls.encodeProfileControl(writer.name, media),
  recall: ({ msgId }) => controls.encodeRecallControl(msgId, NOW),
  edit: ({ msgId }) => controls.encodeEditControl(msgId, 'new'),
  call: () => [
    controls.encodeCallControl({ action: 'invite', callId: 'c1', mode: 'audio', sdp: 'v=0', ts: NOW }),
    controls.encodeCallControl({ action: 'ice', callId: 'c1', candidate }),
    controls.encodeCallControl({ action: 'renegotiate', callId: 'c1', sdp: 'v=0', renegotiateType: 'offer' }),
    controls.encodeCallControl({ action: 'hangup', callId: 'c1' }),
  ],
  group_meeting({ writer, group, reader }) {
    const me = {
      hostDid: writer.did,
      hostName: 'x',
      senderDid: writer.did,
      senderName: 'x',
      participants: [writer.did],
    };
    const meeting = { ...me, meetingId: 'meet-1', groupId: group, groupName: 'Lab', mode: 'audio' } as const;
    const signal = { targetDid: reader, sdp: 'v=0', candidate, isSharingScreen: true };
    return [
      ...(['start', 'join', 'state_sync', 'end'] as const).map((action) => ({ ...meeting, action })),
      ...(['offer', 'ice', 'screen_share'] as const).map((action) => ({ ...meeting, ...signal, action })),
    ].map(controls.encodeGroupMeetingControl);
  },
  link_over: ({ group }) => controls.encodeLinkOverControl(group, 'a'.repeat(64)),
  p2p_direct: () => controls.encodeP2pDirectControl({ action: 'offer', sessionId: 's', sdp: 'v=0', timestamp: NOW }),
  moments({ writer, reader, other, postId }) {
    const by = { authorDid: writer.did, authorName: 'x', createdAt: NOW };
    const comment = { ...by, id: 'cmt_1', text: 'c', replyToDid: reader, replyToName: 'b' };
    const likes = [{ did: other, name: 'c', createdAt: 1 }];
    const post = { ...by, id: 'mom_1', text: 't', images: [media], likes, comments: [comment], reminderDids: [reader] };
    const [shown, on] = [
      { ...post, visibility: 'all' as const },
      { postId, postAuthorDid: reader },
    ];
    return [
      controls.encodeMomentsControl({ action: 'post', post: shown }),
      controls.encodeMomentsControl({ action: 'sync_req', since: 0, at: NOW }),
      controls.encodeMomentsControl({ action: 'sync_resp', posts: [shown], at: NOW }),
      controls.encodeMomentsControl({ action: 'like', liked: true, name: 'x', at: NOW, ...on }),
      controls.encodeMomentsControl({ action: 'comment', comment, ...on }),
      controls.encodeMomentsControl({ action: 'delete', postId, at: NOW }),
      controls.encodeMomentsControl({ action: 'del_comment', commentId: 'cmt_1', at: NOW, ...on }),
      controls.encodeMomentsControl({ action: 'del_like', postId, likeAuthorDid: other, likedAt: 1, at: NOW }),
    ];
  },
};

const groupPayloads: { [T in payloads.GroupSignalTag]: Example } = {
  group_invite: ({ writer, group }) =>
    [group, 'did:quor:group:1234567890abcdef'].map((id) =>
      payloads.invitePayload(
        { ...writer.store.get().groups[0]!, id },
        { seq: 2, at: NOW, timer: { seconds: 5, setAt: 5 } },
      ),
    ),
  group_sk_dist: ({ writer, group }) =>
    payloads.senderKeyPayload({ group_id: group, sender_did: writer.did, chain_id: chainId, epoch: 1 }, { seq: 1 }),
  group_sk_request: ({ group }) =>
    [{ chainId }, { taken: [NOW] }].map((more) => payloads.skRequestPayload(group, { ...more, seq: 1 })),
  group_join: ({ writer, group }) => payloads.joinPayload(group, writer.did, 'x', 'token'),
  group_kick: ({ writer, group, reader }) => payloads.kickPayload(group, reader, 'x', writer.did, 'x'),
  group_missed: ({ group }) => {
    const texts = [encodeRichMessage({ body: 'missed', id: NOW }), controls.encodeExpireControl(30, 5)];
    return [{ texts, unsent: [NOW], gone: [NOW] }, { lostKey: chainId }].map((answer) =>
      payloads.missedPayload(group, answer),
    );
  },
};

const packets: { [T in WirePacket['type']]: Extract<WirePacket, { type: T }>['payload'] } = {
  CHUNK_REQUEST: { requestedIndices: [0] },
  CHUNK_PAYLOAD: { chunkIndex: 0, totalChunks: 1, encryptedBase64: 'aaaa', crc32: 1 },
  TRANSFER_ABORT: {},
};

const told = { senderDid: 'did:quor:a', timestamp: 1 };
const bodies: { [T in StructuredBody['type']]: (scene: Scene) => Omit<Extract<StructuredBody, { type: T }>, 'type'> } =
  {
    location_v1: () => ({ lat: 1, lon: 2, accuracyM: 5, label: 'x' }),
    card_v1: ({ other }) => ({ did: other, nickname: 'Cal' }),
    p2p_file_offer_v1: ({ writer }) => ({ manifest: manifestOf(writer) }),
    crypto_transfer_v1: ({ reader }) => ({
      ...{ ...told, txId: 'a', token: 'b', amount: 5, usdValue: 4, recipientDid: reader, note: 'n' },
      ...{ isGasless: true, status: 'completed' },
    }),
    red_packet_v1: ({ group }) => ({
      ...{ ...told, packetId: 'a', groupId: group, senderName: 'x', packetType: 'lucky', tokenSymbol: 'b' },
      ...{ totalAmount: 5, totalCount: 3, greetings: 'g' },
    }),
    red_packet_claim_v1: ({ group, other }) => ({
      ...{ ...told, packetId: 'a', groupId: group, senderName: 'x', claimerDid: other, claimerName: 'c' },
      ...{ amount: 5, tokenSymbol: 'b', isFinished: true },
    }),
    alpha_strategy_v1: () => ({
      ...{ symbol: 'a', action: 'LONG', entryPrice: '1', targetPrice: '2', stopLoss: '3', score: 5, timestamp: 1 },
      ...{ shieldReport: 's', expectedGain: '1%', maxLoss: '1%' },
    }),
  };

function messages({ reader, msgId }: Scene): string[] {
  const reply = { id: msgId, senderDid: reader, senderName: 'Bob', text: 'q' };
  const more = { expireAt: NOW + 3_600_000, mentions: [reader], forward: { senderName: 'x' }, reply };
  return [
    encodeRichMessage({ body: 'hello @Bob `x` https://a.b/c', id: NOW, ...more }),
    encodeRichMessage({ body: JSON.stringify(media), id: NOW }),
    encodeRichMessage({
      body: JSON.stringify({ ...photo, type: 'pending_media_v1', id: msgId, state: 'failed' }),
      id: NOW,
    }),
  ];
}

export function allExamples(scene: Scene): string[] {
  const said = [...Object.values(signals), ...Object.values(groupPayloads)].flatMap((example) => example(scene));
  const sent = Object.entries(packets).map(([type, payload]) =>
    encodeWirePacket({ type, fileId, senderDid: scene.writer.did, payload } as WirePacket, NOW),
  );
  const cards = Object.entries(bodies).map(([type, fields]) =>
    encodeRichMessage({ body: JSON.stringify({ type, ...fields(scene) }), id: NOW }),
  );
  return [...said, ...sent, ...cards, ...messages(scene), JSON.stringify({ kind: 'device_sync_req', ts: 1 })];
}
