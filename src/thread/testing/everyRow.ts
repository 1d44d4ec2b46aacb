/** Example conversations with every kind of message, for tests and development pages. */
import type { ChatMessage, MediaDescriptor } from '../../foundation/records';
import { serializeMediaDescriptor, serializePendingMedia } from '../../protocol/media';
import { encodeRichMessage } from '../../protocol/messageEnvelope';
import { encodeCardBody, encodeLocationBody } from '../../protocol/structuredBody';
import { BEA, CAL, ME, message } from './ThreadFixture';

export const MINUTE_MS = 60_000;
export const NOON = new Date().setHours(12, 0, 0, 0);
const yesterday = NOON - 24 * 60 * MINUTE_MS;
export const mine = { isSelf: true };

export const LONG_MESSAGE_TEXT = `Packing list for Saturday:
1. water, 2 litres each
2. 雨衣 and a dry bag
3. headlamp + spare batteries
4. sunscreen 🧴
5. sandwiches
6. nuts, chocolate
7. the big thermos
8. first-aid kit
9. map (paper!)
10. power bank
11. gloves
12. warm hat
13. toilet paper
14. plastic bags
15. a little cash
16. ID cards
17. camera
18. sitting mat
19. walking poles
20. good mood`;

/** Returns a message twice: once from another person, and once from the user, whose bubbles have another colour. */
const both = (at: number, text: string, more: Partial<ChatMessage> = {}): ChatMessage[] => [
  message(at, text, more),
  message(at + 1_000, text, { ...more, ...mine }),
];
const QUOTE_OF_OWN_MESSAGE = {
  id: yesterday + 5 * MINUTE_MS,
  senderDid: ME,
  senderName: 'Lin',
  text: 'It clears up around ten.',
};
const QUOTE_OF_MISSING_MESSAGE = { id: 1, senderDid: BEA, senderName: 'Beatrice', text: 'Nobody has this any more' };
const THREE_REACTIONS = [
  { emoji: '👍', dids: [ME] },
  { emoji: '❤️', dids: [BEA, ME] },
  { emoji: '🎉', dids: [BEA, CAL] },
];

const file = (name: string, mime: string, more: Partial<MediaDescriptor> = {}): MediaDescriptor => ({
  ...{ type: 'media_v1', cid: name, mime, name, size: 40_000, key: '0', iv: '0' },
  ...more,
});
/** Tests put the content of the photo and the voice note into the media cache. The other files in these conversations have no content. */
export const PHOTO_ATTACHMENT = file('trail.jpg', 'image/jpeg', { w: 960, h: 1_280 });
export const VOICE_NOTE_ATTACHMENT = file('voice-1.wav', 'audio/wav');
const twoChunks = { cids: ['a', 'b'], ivs: ['0', '0'] };
const failedUpload = {
  id: 1,
  mime: 'application/pdf',
  size: 9e6,
  name: 'route.pdf',
  error: 'Your room for files is used up',
};

export const MONEY_TRANSFER_MESSAGE = JSON.stringify({
  ...{ type: 'crypto_transfer_v1', txId: '1', token: 'USDT', amount: 5_000, note: 'For the tickets' },
});
export const RED_PACKET_MESSAGE = JSON.stringify({
  ...{ type: 'red_packet_v1', packetId: 'p', tokenSymbol: 'USDT', totalAmount: 88.8, totalCount: 5 },
  ...{ packetType: 'lucky', greetings: '恭喜发财，大吉大利' },
});
const withCards: ChatMessage[] = [
  encodeLocationBody({ lat: 31.2304, lon: 121.4737, accuracyM: 12.6, label: 'Current location' }),
  encodeCardBody({ did: `did:quor:${'e5'.repeat(16)}`, nickname: '王大明' }),
  encodeCardBody({ did: CAL, nickname: '林小雨' }),
  MONEY_TRANSFER_MESSAGE,
  RED_PACKET_MESSAGE,
].flatMap((card, i) => both(NOON + (40 + i) * MINUTE_MS, card));

const withFiles: ChatMessage[] = [
  PHOTO_ATTACHMENT,
  VOICE_NOTE_ATTACHMENT,
  file('gone.jpg', 'image/jpeg'),
  file('large.jpg', 'image/jpeg', twoChunks),
  file('song.mp3', 'audio/mpeg', twoChunks),
  file('route.pdf', 'application/pdf'),
].flatMap((media, i) => both(NOON + (20 + i) * MINUTE_MS, serializeMediaDescriptor(media)));

export const withPerson: ChatMessage[] = [
  message(yesterday, 'Are we still on for Saturday? 天气预报说会下雨 🌧️'),
  message(yesterday + MINUTE_MS, 'The trail closes at five.'),
  message(yesterday + 5 * MINUTE_MS, 'Yes! I checked again: it clears up around ten.', mine),
  message(yesterday + 6 * MINUTE_MS, 'Bring the big backpack', mine),
  message(yesterday + 6.5 * MINUTE_MS, '🎒', mine),
  ...both(
    NOON,
    encodeRichMessage({ body: '太好了！那我们八点在地铁站见，我带三明治和热茶。', reply: QUOTE_OF_OWN_MESSAGE }),
    {
      reactions: THREE_REACTIONS,
    },
  ),
  ...both(NOON + 2 * MINUTE_MS, encodeRichMessage({ body: 'I remember', reply: QUOTE_OF_MISSING_MESSAGE }), {
    cameLater: true,
  }),
  ...both(
    NOON + 3 * MINUTE_MS,
    'The route is here: https://maps.example.org/trails/ridge?from=station&to=summit, about 12 km',
  ),
  message(NOON + 4 * MINUTE_MS, 'https://example.com/'),
  message(NOON + 6 * MINUTE_MS, LONG_MESSAGE_TEXT, { ...mine, status: 'delivered' }),
  message(NOON + 7 * MINUTE_MS, 'Donaudampfschifffahrtsgesellschaftskapitänsmützenabzeichenverordnungsentwurfsfassung'),
  message(NOON + 8 * MINUTE_MS, 'helo', { recalled: true, isSelf: true, recalledText: 'helo' }),
  ...both(NOON + 9 * MINUTE_MS, 'hello', {
    isEdited: true,
    editHistory: [{ text: 'helo', editedAt: NOON, until: NOON + 1 }],
  }),
  ...both(NOON + 10 * MINUTE_MS, 'مرحبا، هل سنلتقي يوم السبت؟ Saturday!'),
  message(NOON + 11 * MINUTE_MS, '<img src=x onerror=alert(1)> javascript:alert(1) (HTTP://EXAMPLE.com/a).'),
  ...both(NOON + 12 * MINUTE_MS, 'Try `npm start`:\n```\nnpm ci\nnpm start\n```'),
  message(NOON + 13 * MINUTE_MS, encodeLocationBody({ lat: 46.5, lon: 11.3, label: 'Bus stop' })),
  ...both(NOON + 14 * MINUTE_MS, encodeRichMessage({ body: 'See you there', forward: { senderName: '小雨' } })),
  ...both(NOON + 15 * MINUTE_MS, 'This one goes soon', { expireAt: Date.now() + 20 * MINUTE_MS }),
  message(NOON + 15.5 * MINUTE_MS, 'Not gone yet', { ...mine, status: 'failed' }),
  message(NOON + 16 * MINUTE_MS, '[…]', { canResetSession: true }),
  message(NOON + 17 * MINUTE_MS, '😂❤️'),
  message(NOON + 18 * MINUTE_MS, 'ok', { ...mine, status: 'sending' }),
  ...withFiles,
  message(
    NOON + 30 * MINUTE_MS,
    serializePendingMedia({ type: 'pending_media_v1', state: 'failed', ...failedUpload }),
    {
      ...mine,
      status: 'failed',
    },
  ),
  ...withCards,
];

export const inGroup: ChatMessage[] = [
  message(yesterday, '大家周六有空吗？'),
  message(yesterday + MINUTE_MS, 'I am in!', { senderDid: CAL }),
  ...both(yesterday + 2 * MINUTE_MS, '@Beatrice where do we meet? @所有人 please answer', { senderDid: CAL }),
  ...both(yesterday + 3 * MINUTE_MS, '@Lin can you drive?', { senderDid: CAL }),
  message(yesterday + 5 * MINUTE_MS, 'Sure, four seats', { ...mine, readByDids: [BEA, CAL] }),
  message(NOON, encodeCardBody({ did: CAL, nickname: '林小雨' }), { senderDid: BEA }),
  message(NOON + MINUTE_MS, '', { senderDid: CAL, recalled: true }),
  message(NOON + 2 * MINUTE_MS, 'Great 👍🏽', { ...mine, readByDids: [] }),
];
