/**
 * Run `npm run dev` and open /dev/thread.html. `?theme=light`, `?lang=en` and `?show=group`, `long`, `empty` or `select`
 * choose what it shows. Nothing leaves the page.
 */
import { createRoot } from 'react-dom/client';
import type { ChatMessage, Did, GroupRecord } from '../src/foundation/records';
import { setLocale } from '../src/foundation/translate';
import { encodeRichMessage } from '../src/protocol/messageEnvelope';
import { encodeCardBody, encodeLocationBody } from '../src/protocol/structuredBody';
import { createLiveThread, LiveThreadScreen } from '../src/thread/testing/LiveThread';
import { BEA, CAL, GROUP, ME, message } from '../src/thread/testing/ThreadFixture';

const query = new URLSearchParams(location.search);
if (query.get('theme') === 'light') document.documentElement.dataset.theme = 'light';
if (query.has('lang')) setLocale(query.get('lang') === 'en' ? 'en' : 'zh');

const MINUTE = 60_000;
const NOON = new Date().setHours(12, 0, 0, 0);
const yesterday = NOON - 24 * 60 * MINUTE;
const mine = { isSelf: true };

const LONG = `Packing list for Saturday:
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

const person: ChatMessage[] = [
  message(yesterday, 'Are we still on for Saturday? 天气预报说会下雨 🌧️'),
  message(yesterday + MINUTE, 'The trail closes at five.'),
  message(yesterday + 5 * MINUTE, 'Yes! I checked again: it clears up around ten.', mine),
  message(yesterday + 6 * MINUTE, 'Bring the big backpack', mine),
  message(yesterday + 6.5 * MINUTE, '🎒', mine),
  message(
    NOON,
    encodeRichMessage({
      body: '太好了！那我们八点在地铁站见，我带三明治和热茶。',
      reply: {
        id: yesterday + 5 * MINUTE,
        senderDid: ME,
        senderName: 'Lin',
        text: 'Yes! I checked again: it clears up around ten.',
      },
    }),
    {
      reactions: [
        { emoji: '👍', dids: [ME] },
        { emoji: '❤️', dids: [BEA, ME] },
      ],
    },
  ),
  message(
    NOON + 3 * MINUTE,
    'The route is here: https://maps.example.org/trails/ridge?from=station&to=summit, about 12 km',
  ),
  message(NOON + 4 * MINUTE, 'https://example.com/'),
  message(NOON + 6 * MINUTE, LONG, { ...mine, status: 'delivered' }),
  message(NOON + 7 * MINUTE, 'Donaudampfschifffahrtsgesellschaftskapitänsmützenabzeichenverordnungsentwurfsfassung'),
  message(NOON + 8 * MINUTE, 'helo', { recalled: true, isSelf: true, recalledText: 'helo' }),
  message(NOON + 9 * MINUTE, 'hello', { ...mine, isEdited: true, editHistory: [{ text: 'helo', editedAt: NOON }] }),
  message(NOON + 11 * MINUTE, '<img src=x onerror=alert(1)> javascript:alert(1) (HTTP://EXAMPLE.com/a).'),
  message(NOON + 12 * MINUTE, 'Try `npm start`:\n```\nnpm ci\nnpm start\n```'),
  message(NOON + 13 * MINUTE, encodeLocationBody({ lat: 46.5, lon: 11.3, label: 'Bus stop' })),
  message(NOON + 14 * MINUTE, encodeRichMessage({ body: 'See you there', forward: { senderName: '小雨' } }), mine),
  message(NOON + 15 * MINUTE, 'This one goes soon', { ...mine, status: 'sent', expireAt: Date.now() + 75_000 }),
  message(NOON + 15.5 * MINUTE, 'Not gone yet', { ...mine, status: 'failed' }),
  message(NOON + 17 * MINUTE, '😂❤️'),
  message(NOON + 18 * MINUTE, 'ok', { ...mine, status: 'sending' }),
];

const group: ChatMessage[] = [
  message(yesterday, '大家周六有空吗？'),
  message(yesterday + MINUTE, 'I am in!', { senderDid: CAL }),
  message(yesterday + 2 * MINUTE, '@Beatrice where do we meet? @所有人 please answer', { senderDid: CAL }),
  message(yesterday + 3 * MINUTE, '@Lin can you drive?', { senderDid: CAL }),
  message(yesterday + 5 * MINUTE, 'Sure, four seats', { ...mine, readByDids: [BEA, CAL] }),
  message(NOON, encodeCardBody({ did: CAL, nickname: '林小雨' }), { senderDid: BEA }),
  message(NOON + MINUTE, '', { senderDid: CAL, recalled: true }),
  message(NOON + 2 * MINUTE, 'Great 👍🏽', { ...mine, readByDids: [] }),
];

/** As many as a conversation keeps. */
const long = Array.from({ length: 1_000 }, (_, i) => {
  const text = [LONG.slice(0, (i * 37) % 190), '好的，没问题 👌', 'https://example.com/', 'On my way'][
    i % 7 ? i % 4 : 0
  ]!;
  return message(NOON - (1_000 - i) * 7 * MINUTE, text || '…', i % 5 > 2 ? mine : {});
});

const show = query.get('show') ?? 'person';
const did: Did = show === 'group' ? GROUP : BEA;
const thread = createLiveThread({
  contacts: [
    { did: BEA, name: 'Beatrice' },
    { did: CAL, name: '林小雨', remark: '小雨' },
    { did: GROUP, name: 'Weekend 周末徒步', isGroup: true, memberDids: [ME, BEA, CAL] },
  ],
  groups: [{ id: GROUP, members: [BEA, CAL], createdBy: BEA } as GroupRecord],
  conversations: show === 'empty' ? {} : { [BEA]: show === 'long' ? long : person, [GROUP]: group },
});
const { store, services } = thread;
services.threads.openThread(did);
store.set('presenceByDid', { [BEA]: 'online' });
store.set('unreadDividerId', NOON + 3 * MINUTE);
if (show === 'select') store.set('selection', { did, msgIds: new Set([person[3]!.id]) });
Object.assign(globalThis, { thread });

createRoot(document.getElementById('root')!).render(<LiveThreadScreen thread={thread} />);
