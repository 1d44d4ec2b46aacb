/** The letters of a stranger that cost their reader most, of every kind that a free account can send and as long as gateways take them. */
import { randomBytes, randomHex, toBase64Url } from '../../foundation/bytes';
import type { Did } from '../../foundation/records';
import type { RelayEnvelope } from '../../gateway/wire';
import {
  encodeCallControl,
  encodeEditControl,
  encodeExpireControl,
  encodeReactionControl,
  encodeReceiptControl,
} from '../../protocol/controlMessage';
import { senderKeyPayload } from '../../protocol/groups/groupPayloads';
import { ENVELOPE_PREFIX } from '../../protocol/messageEnvelope';
import { buildFriendRequestEnvelope } from '../contacts/friendRequests';
import type { TestUser } from './testUser';

const LONG = 'x'.repeat(3_000);
/** Each of them is one more name to read. */
const MENTIONS = Array.from({ length: 700 }, (_, i) => String(i));
const groupOf = (i: number) => `did:quor:group:${i.toString(16).padStart(16, '0')}`;

export async function createDearLetters({ did, services }: TestUser, reader: Did) {
  const { crypto } = services.session!;
  const now = Date.now();
  const say = (text: string) => crypto.encrypt(reader, text);
  const message = (fields: object) => say(ENVELOPE_PREFIX + JSON.stringify(fields));
  const first = await say('hi');
  const again = (fields: object) => ({ ...first, id: toBase64Url(randomBytes(16)), ...fields });

  const kinds: Record<string, (i: number) => object | Promise<object>> = {
    'skips much of a chain': () => again({ h: { ...(first.h as object), n: 25_000 } }),
    'cannot be read': () => again({ ct: 'A'.repeat(LONG.length) }),
    'bears the id of many others': (i) => message({ b: `${i}`, i: now, x: now + 86_400_000, m: MENTIONS }),
    'is a long text': (i) => message({ b: LONG, i: now + i }),
    'begins a new session': () => crypto.resetSession(reader, LONG),
    'brings the key to a group': async (i) => say(senderKeyPayload(await crypto.groupSenderDistribution(groupOf(i)))),
    'invites to a group': () =>
      say(
        JSON.stringify({ kind: 'group_invite', groupId: groupOf(1), groupName: LONG, members: [reader, did], seq: 5 }),
      ),
    'is for a group': (i) => {
      const named = { group_id: groupOf(i), sender_did: did, id: randomHex(16) };
      const sk = { ...named, chain_id: randomHex(16), epoch: 1, n: 0, ct: LONG, signature: '' };
      return { type: 'GROUP_FANOUT', ...named, sk, seq: i };
    },
    'has an object for the name of a key': (i) => {
      const named = { group_id: groupOf(i), sender_did: did, id: randomHex(16) };
      const sk = { ...named, chain_id: { toString: 1, valueOf: 1 }, epoch: 1, n: 0, ct: LONG, signature: '' };
      return { type: 'GROUP_FANOUT', ...named, sk, seq: i };
    },
    'names a group as every object names its maker': (i) => say(encodeReceiptControl(now + i, 'constructor')),
    'was written before time began': (i) => say(encodeExpireControl(30 + i, 7).replace('"at":7', '"at":-1e300')),
    'likes what is not there': (i) => say(encodeReactionControl(now + i, '👍', reader)),
    'has read what nobody wrote': (i) => say(encodeReceiptControl(now + i, groupOf(i))),
    'changes an earlier text': (i) => say(encodeEditControl(now + i - 10, LONG, now + i)),
    rings: (i) => say(encodeCallControl({ action: 'invite', callId: `${i}`, mode: 'video', sdp: LONG, ts: now + i })),
    'asks to be friends': () =>
      buildFriendRequestEnvelope({
        ...{ action: 'req', senderDid: did, recipientDid: reader, quorId: randomHex(8) },
        ...{ nickname: LONG, avatarEmoji: LONG },
      }),
    'sets the timer': (i) => say(encodeExpireControl(30 + i, now + i)),
  };
  const all = Object.values(kinds);

  return {
    kinds: all.length,
    /** Resolves once the gateway has them. */
    async send(count: number): Promise<void> {
      const { gateway } = services.session!;
      for (let i = 0; i < count; i++) {
        const letter = { ...(await all[i % all.length]!(i)), notify: i % 2 === 0 } as RelayEnvelope;
        const sent =
          letter.type === 'GROUP_FANOUT' ? gateway.deliverFanout([reader], letter) : gateway.deliverEnvelope(letter);
        if (i % 50 === 0 || i === count - 1) await sent;
      }
    },
  };
}
