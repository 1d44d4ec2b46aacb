/** The messages and signals by which a stranger can keep a device busy for the longest time, one of each kind. */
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

const LONG_MESSAGE_TEXT = 'x'.repeat(3_000);
/** A long list of mentioned people. The reader's app has to look up each of their names. */
const IDS_OF_MANY_MENTIONED_PEOPLE = Array.from({ length: 700 }, (_, i) => String(i));
const groupOf = (i: number) => `did:quor:group:${i.toString(16).padStart(16, '0')}`;

export async function createExpensiveMessages({ did, services }: TestUser, reader: Did) {
  const { crypto } = services.session!;
  const now = Date.now();
  const say = (text: string) => crypto.encrypt(reader, text);
  const message = (fields: object) => say(ENVELOPE_PREFIX + JSON.stringify(fields));
  const first = await say('hi');
  const again = (fields: object) => ({ ...first, id: toBase64Url(randomBytes(16)), ...fields });

  const kinds: Record<string, (i: number) => object | Promise<object>> = {
    'message key far ahead in the chain': () => again({ h: { ...(first.h as object), n: 25_000 } }),
    'undecryptable message': () => again({ ct: 'A'.repeat(LONG_MESSAGE_TEXT.length) }),
    'many messages with the same id': (i) =>
      message({ b: `${i}`, i: now, x: now + 86_400_000, m: IDS_OF_MANY_MENTIONED_PEOPLE }),
    'long message': (i) => message({ b: LONG_MESSAGE_TEXT, i: now + i }),
    'new session': () => crypto.resetSession(reader, LONG_MESSAGE_TEXT),
    'sender key of a group': async (i) => say(senderKeyPayload(await crypto.groupSenderDistribution(groupOf(i)))),
    'invitation to a group': () =>
      say(
        JSON.stringify({
          kind: 'group_invite',
          groupId: groupOf(1),
          groupName: LONG_MESSAGE_TEXT,
          members: [reader, did],
          seq: 5,
        }),
      ),
    'message of an unknown group': (i) => {
      const named = { group_id: groupOf(i), sender_did: did, id: randomHex(16) };
      const sk = { ...named, chain_id: randomHex(16), epoch: 1, n: 0, ct: LONG_MESSAGE_TEXT, signature: '' };
      return { type: 'GROUP_FANOUT', ...named, sk, seq: i };
    },
    'object as the id of a key': (i) => {
      const named = { group_id: groupOf(i), sender_did: did, id: randomHex(16) };
      const sk = {
        ...named,
        chain_id: { toString: 1, valueOf: 1 },
        epoch: 1,
        n: 0,
        ct: LONG_MESSAGE_TEXT,
        signature: '',
      };
      return { type: 'GROUP_FANOUT', ...named, sk, seq: i };
    },
    'receipt for the group "constructor"': (i) => say(encodeReceiptControl(now + i, 'constructor')),
    'timer with an impossible date': (i) => say(encodeExpireControl(30 + i, 7).replace('"at":7', '"at":-1e300')),
    'reaction to a missing message': (i) => say(encodeReactionControl(now + i, '👍', reader)),
    'receipt for an unknown group': (i) => say(encodeReceiptControl(now + i, groupOf(i))),
    'edit of an earlier message': (i) => say(encodeEditControl(now + i - 10, LONG_MESSAGE_TEXT, now + i)),
    call: (i) =>
      say(encodeCallControl({ action: 'invite', callId: `${i}`, mode: 'video', sdp: LONG_MESSAGE_TEXT, ts: now + i })),
    'friend request': () =>
      buildFriendRequestEnvelope({
        ...{ action: 'req', senderDid: did, recipientDid: reader, quorId: randomHex(8) },
        ...{ nickname: LONG_MESSAGE_TEXT, avatarEmoji: LONG_MESSAGE_TEXT },
      }),
    'disappearing timer': (i) => say(encodeExpireControl(30 + i, now + i)),
  };
  const all = Object.values(kinds);

  return {
    kinds: all.length,
    /** Sends these messages to the reader. Resolves when the gateway has accepted them. */
    async send(count: number): Promise<void> {
      const { gateway } = services.session!;
      for (let i = 0; i < count; i++) {
        const envelope = { ...(await all[i % all.length]!(i)), notify: i % 2 === 0 } as RelayEnvelope;
        const sent =
          envelope.type === 'GROUP_FANOUT'
            ? gateway.sendFanoutAndWait([reader], envelope)
            : gateway.sendEnvelopeAndWait(envelope);
        if (i % 50 === 0 || i === count - 1) await sent;
      }
    },
  };
}
