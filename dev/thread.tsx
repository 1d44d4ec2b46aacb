/**
 * Shows a conversation without a gateway. Run `npm run dev` and open /dev/thread.html. Options: `?theme=light`, `?lang=en`, and `?show=`
 * with `group`, `long`, `empty` or `select`.
 */
import { createRoot } from 'react-dom/client';
import type { Did, GroupRecord } from '../src/foundation/records';
import { setLocale } from '../src/foundation/translate';
import { inGroup, LONG_MESSAGE_TEXT, MINUTE_MS, mine, NOON, withPerson } from '../src/thread/testing/everyRow';
import { createLiveThread, LiveThreadScreen } from '../src/thread/testing/LiveThread';
import { BEA, CAL, GROUP_DID, ME, message } from '../src/thread/testing/ThreadFixture';

const query = new URLSearchParams(location.search);
if (query.get('theme') === 'light') document.documentElement.dataset.theme = 'light';
if (query.has('lang')) setLocale(query.get('lang') === 'en' ? 'en' : 'zh');

/** The messages of a long conversation: as many read messages as the app keeps in a single conversation. */
const long = Array.from({ length: 1_000 }, (_, i) => {
  const text = [LONG_MESSAGE_TEXT.slice(0, (i * 37) % 190), '好的，没问题 👌', 'https://example.com/', 'On my way'][
    i % 7 ? i % 4 : 0
  ]!;
  return message(NOON - (1_000 - i) * 7 * MINUTE_MS, text || '…', i % 5 > 2 ? mine : {});
});

const show = query.get('show') ?? 'person';
const did: Did = show === 'group' ? GROUP_DID : BEA;
const thread = createLiveThread({
  contacts: [
    { did: BEA, name: 'Beatrice' },
    { did: CAL, name: '林小雨', remark: '小雨' },
    { did: GROUP_DID, name: 'Weekend 周末徒步', isGroup: true, memberDids: [ME, BEA, CAL] },
  ],
  groups: [{ id: GROUP_DID, members: [BEA, CAL], createdBy: BEA } as GroupRecord],
  conversations: show === 'empty' ? {} : { [BEA]: show === 'long' ? long : withPerson, [GROUP_DID]: inGroup },
});
const { store, services } = thread;
services.threads.openThread(did);
store.set('presenceByDid', { [BEA]: 'online' });
store.set('unreadDividerId', NOON + 3 * MINUTE_MS);
if (show === 'select') store.set('selection', { did, msgIds: new Set([withPerson[3]!.id]) });
Object.assign(globalThis, { thread });

createRoot(document.getElementById('root')!).render(<LiveThreadScreen thread={thread} />);
