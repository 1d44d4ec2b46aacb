/** Runs in a page: a conversation of 1,000 messages that can be opened and left. */
import { createRoot } from 'react-dom/client';
import type { ChatMessage } from '../../src/foundation/records';
import { createLiveThread, LiveThreadScreen } from '../../src/thread/testing/LiveThread';
import { BEA, CAL, message } from '../../src/thread/testing/ThreadFixture';
import { painted } from './painted';

const FIRST_ID = 1_767_254_400_000;
const TEXTS = [
  'On my way',
  '好的，没问题 👌',
  'See https://example.com/trails/ridge?from=station, it is about 12 km and takes us four hours with breaks.',
  'The weather should clear up around ten, but take something warm with you. 山上会很冷，别忘了带手套和热茶。',
  '😂',
];

const messages: ChatMessage[] = Array.from({ length: 1_000 }, (_, i) =>
  message(FIRST_ID + i * 90_000, TEXTS[(i * 7) % TEXTS.length]!, {
    isSelf: i % 5 > 2,
    reactions: i % 9 ? undefined : [{ emoji: '👍', dids: [BEA] }],
  }),
);

const thread = createLiveThread({
  contacts: [
    { did: BEA, name: 'Beatrice' },
    { did: CAL, name: 'Cal' },
  ],
  conversations: { [BEA]: messages },
});
const { openThread } = thread.services.threads;

let frames = 0;
function count() {
  frames++;
  requestAnimationFrame(count);
}

const page = {
  firstId: FIRST_ID,
  leave: () => openThread(CAL),
  /** At a certain message, if one is named. */
  async open(focusMsgId?: number) {
    openThread(BEA, { focusMsgId });
    await painted();
  },
  /** Since the page began. */
  frames: () => frames,
};
export type ThreadBenchPage = typeof page;
Object.assign(globalThis, { threadBench: page });
count();

openThread(CAL);
const root = document.getElementById('root');
if (root) createRoot(root).render(<LiveThreadScreen thread={thread} />);
