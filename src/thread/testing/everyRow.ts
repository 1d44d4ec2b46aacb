/** A row of every kind that a conversation may show, to look at and to check. */
import type { ChatMessage } from '../../foundation/records';
import { serializeMediaDescriptor } from '../../protocol/media';
import { encodeRichMessage } from '../../protocol/messageEnvelope';
import { encodeCardBody, encodeLocationBody } from '../../protocol/structuredBody';
import { BEA, CAL, ME, message } from './ThreadFixture';

export const MINUTE = 60_000;
export const NOON = new Date().setHours(12, 0, 0, 0);
const yesterday = NOON - 24 * 60 * MINUTE;
export const mine = { isSelf: true };

export const LONG = `Packing list for Saturday:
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

/** The same from either side: own bubbles have colours of their own. */
const both = (at: number, text: string, more: Partial<ChatMessage> = {}): ChatMessage[] => [
  message(at, text, more),
  message(at + 1_000, text, { ...more, ...mine }),
];
const ASKED = { id: yesterday + 5 * MINUTE, senderDid: ME, senderName: 'Lin', text: 'It clears up around ten.' };
const LIKED = [
  { emoji: '👍', dids: [ME] },
  { emoji: '❤️', dids: [BEA, ME] },
  { emoji: '🎉', dids: [BEA, CAL] },
];

/** Nobody can fetch it. */
const media = (name: string, mime: string, size: number) =>
  serializeMediaDescriptor({
    type: 'media_v1',
    cid: 'c0',
    mime,
    size,
    name,
    key: 'a1'.repeat(32),
    iv: 'b2'.repeat(12),
  });

export const withPerson: ChatMessage[] = [
  message(yesterday, 'Are we still on for Saturday? 天气预报说会下雨 🌧️'),
  message(yesterday + MINUTE, 'The trail closes at five.'),
  message(yesterday + 5 * MINUTE, 'Yes! I checked again: it clears up around ten.', mine),
  message(yesterday + 6 * MINUTE, 'Bring the big backpack', mine),
  message(yesterday + 6.5 * MINUTE, '🎒', mine),
  ...both(NOON, encodeRichMessage({ body: '太好了！那我们八点在地铁站见，我带三明治和热茶。', reply: ASKED }), {
    reactions: LIKED,
  }),
  ...both(
    NOON + 3 * MINUTE,
    'The route is here: https://maps.example.org/trails/ridge?from=station&to=summit, about 12 km',
  ),
  message(NOON + 4 * MINUTE, 'https://example.com/'),
  message(NOON + 6 * MINUTE, LONG, { ...mine, status: 'delivered' }),
  message(NOON + 7 * MINUTE, 'Donaudampfschifffahrtsgesellschaftskapitänsmützenabzeichenverordnungsentwurfsfassung'),
  message(NOON + 8 * MINUTE, 'helo', { recalled: true, isSelf: true, recalledText: 'helo' }),
  ...both(NOON + 9 * MINUTE, 'hello', { isEdited: true, editHistory: [{ text: 'helo', editedAt: NOON }] }),
  ...both(NOON + 10 * MINUTE, 'مرحبا، هل سنلتقي يوم السبت؟ Saturday!'),
  message(NOON + 11 * MINUTE, '<img src=x onerror=alert(1)> javascript:alert(1) (HTTP://EXAMPLE.com/a).'),
  ...both(NOON + 12 * MINUTE, 'Try `npm start`:\n```\nnpm ci\nnpm start\n```'),
  message(NOON + 13 * MINUTE, encodeLocationBody({ lat: 46.5, lon: 11.3, label: 'Bus stop' })),
  ...both(NOON + 13.2 * MINUTE, media('Packing list.pdf', 'application/pdf', 48_000)),
  ...both(NOON + 13.4 * MINUTE, media('voice.webm', 'audio/webm', 30_000)),
  ...both(NOON + 13.6 * MINUTE, media('ridge.jpg', 'image/jpeg', 200_000)),
  ...both(NOON + 14 * MINUTE, encodeRichMessage({ body: 'See you there', forward: { senderName: '小雨' } })),
  ...both(NOON + 15 * MINUTE, 'This one goes soon', { expireAt: Date.now() + 20 * MINUTE }),
  message(NOON + 15.5 * MINUTE, 'Not gone yet', { ...mine, status: 'failed' }),
  message(NOON + 16 * MINUTE, '[…]', { canResetSession: true }),
  message(NOON + 17 * MINUTE, '😂❤️'),
  message(NOON + 18 * MINUTE, 'ok', { ...mine, status: 'sending' }),
];

export const inGroup: ChatMessage[] = [
  message(yesterday, '大家周六有空吗？'),
  message(yesterday + MINUTE, 'I am in!', { senderDid: CAL }),
  ...both(yesterday + 2 * MINUTE, '@Beatrice where do we meet? @所有人 please answer', { senderDid: CAL }),
  ...both(yesterday + 3 * MINUTE, '@Lin can you drive?', { senderDid: CAL }),
  message(yesterday + 5 * MINUTE, 'Sure, four seats', { ...mine, readByDids: [BEA, CAL] }),
  message(NOON, encodeCardBody({ did: CAL, nickname: '林小雨' }), { senderDid: BEA }),
  message(NOON + MINUTE, '', { senderDid: CAL, recalled: true }),
  message(NOON + 2 * MINUTE, 'Great 👍🏽', { ...mine, readByDids: [] }),
];
